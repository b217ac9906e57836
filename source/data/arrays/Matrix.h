// Matrices of compiled code: arrays with two dimensions, of float64 or complex numbers. Null is an empty matrix.
//
// Inputs passed by address may be null: a value is then 0; the default of an index depends on the function. Ranges
// include their ends. Writing outside a matrix enlarges it and fills the gap with zeros; reading outside gives NaN.
// If memory is exhausted or the sizes are too large, the result is kMemErr and the matrix becomes 0 by 0.
#pragma once
#include "core/Types.h"

struct ComplexF64 { double real, imaginary; };

constexpr int32_t kMatrixElementsUnwiredIndex = -1;  // used as an index: selects the whole row or column

// A null count keeps the current size; a negative count empties the matrix. For a negative row or column, a diagonal
// starts at (0, -row) or (-column, 0); if both are given, the result is empty.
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

// Append after the last row if asRow is set, otherwise after the last column.
#define DECLARE_MATRIX_BUILDERS(Kind, T)                                                           \
    MgErr RTBuildMatrixAppendElem_##Kind(UHandle* matrix, OrNull<const T*> value, Bool32 asRow);   \
    MgErr RTBuildMatrixAppendVector_##Kind(UHandle* matrix, OrNull<UHandle> vector, Bool32 asRow); \
    MgErr RTBuildMatrixAppendMatrix_##Kind(UHandle* matrix, OrNull<UHandle> from, Bool32 asRow);
DECLARE_MATRIX_BUILDERS(Real, double)
DECLARE_MATRIX_BUILDERS(Complex, ComplexF64)
DECLARE_MATRIX_BUILDERS(ComplexReal, double)  // appends real numbers to a complex matrix
#undef DECLARE_MATRIX_BUILDERS
