// Matrices of compiled code: arrays of two dimensions, of float64 numbers or of complex ones. Null is an empty matrix.
//
// Inputs by address may be missing: then a value is 0, and an index as the routine says. Ranges include their ends. What
// is written outside a matrix makes it larger, with zeros around it; what is read outside is not a number. Without
// memory, and where sizes grow too large, the result is kMemErr and the matrix 0 by 0.
#pragma once
#include "core/Types.h"

struct ComplexF64 { double real, imaginary; };

constexpr int32_t kMatrixElementsUnwiredIndex = -1;  // as an index: the whole row or column

// A missing count stays as it is; a negative one empties the matrix. Diagonals start at (0, -row) or (-column, 0) for a
// negative index; with both given, the result is empty.
#define DECLARE_MATRIX_ROUTINES(Kind, T)                                                                                                \
    MgErr RTResizeMatrix_##Kind(UHandle* matrix, OrNull<const int32_t*> rows, OrNull<const int32_t*> columns);                          \
    MgErr RTGetMatrixElement_##Kind(OrNull<UHandle> matrix, int32_t row, int32_t column, T* value);                                     \
    MgErr RTSetMatrixElement_##Kind(UHandle* matrix, OrNull<UHandle> rows, OrNull<const int32_t*> row, OrNull<UHandle> columns,         \
                                    OrNull<const int32_t*> column, OrNull<const T*> value);                                             \
    MgErr RTGetMatrixElements_##Kind(OrNull<UHandle> matrix, OrNull<UHandle> rows, OrNull<const int32_t*> row, OrNull<UHandle> columns, \
                                     OrNull<const int32_t*> column, UHandle* out);                                                      \
    MgErr RTSetMatrixElements_##Kind(UHandle* matrix, OrNull<UHandle> rows, OrNull<const int32_t*> row, OrNull<UHandle> columns,        \
                                     OrNull<const int32_t*> column, OrNull<UHandle> from);                                              \
    MgErr RTGetSubmatrix_##Kind(OrNull<UHandle> matrix, OrNull<const int32_t*> firstRow, OrNull<const int32_t*> lastRow,                \
                                OrNull<const int32_t*> firstColumn, OrNull<const int32_t*> lastColumn, UHandle* out);                   \
    MgErr RTSetSubmatrix_##Kind(UHandle* matrix, OrNull<const int32_t*> firstRow, OrNull<const int32_t*> lastRow,                       \
                                OrNull<const int32_t*> firstColumn, OrNull<const int32_t*> lastColumn, OrNull<UHandle> from);           \
    MgErr RTSetSubmatrixScalar_##Kind(UHandle* matrix, OrNull<const int32_t*> firstRow, OrNull<const int32_t*> lastRow,                 \
                                      OrNull<const int32_t*> firstColumn, OrNull<const int32_t*> lastColumn, OrNull<const T*> value);   \
    MgErr RTGetMatrixDiagonal_##Kind(OrNull<UHandle> matrix, OrNull<const int32_t*> row, OrNull<const int32_t*> column, UHandle* out);  \
    MgErr RTSetMatrixDiagonal_##Kind(UHandle* matrix, OrNull<const int32_t*> row, OrNull<const int32_t*> column, OrNull<UHandle> from); \
    MgErr RTSetMatrixDiagonalVector_##Kind(UHandle* matrix, OrNull<const int32_t*> row, OrNull<const int32_t*> column,                  \
                                           OrNull<UHandle> vector);                                                                     \
    MgErr RTSetMatrixDiagonalScalar_##Kind(UHandle* matrix, OrNull<const int32_t*> row, OrNull<const int32_t*> column,                  \
                                           OrNull<const T*> value);
DECLARE_MATRIX_ROUTINES(Real, double)
DECLARE_MATRIX_ROUTINES(Complex, ComplexF64)
#undef DECLARE_MATRIX_ROUTINES

// Behind the last row, or else behind the last column.
#define DECLARE_MATRIX_BUILDERS(Kind, T)                                                           \
    MgErr RTBuildMatrixAppendElem_##Kind(UHandle* matrix, OrNull<const T*> value, Bool32 asRow);   \
    MgErr RTBuildMatrixAppendVector_##Kind(UHandle* matrix, OrNull<UHandle> vector, Bool32 asRow); \
    MgErr RTBuildMatrixAppendMatrix_##Kind(UHandle* matrix, OrNull<UHandle> from, Bool32 asRow);
DECLARE_MATRIX_BUILDERS(Real, double)
DECLARE_MATRIX_BUILDERS(Complex, ComplexF64)
DECLARE_MATRIX_BUILDERS(ComplexReal, double)  // real numbers to a complex matrix
#undef DECLARE_MATRIX_BUILDERS
