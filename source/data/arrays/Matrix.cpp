#include "data/arrays/Matrix.h"
#include "core/memory/AutoDeletor.h"
#include "data/arrays/ArrayResize.h"
#include "types/core/descriptors/TDTypeCode.h"
#include <algorithm>
#include <limits>

constexpr double kNaN = std::numeric_limits<double>::quiet_NaN();
template <class T> constexpr TDTypeCode kCodeOf = kTCFloat64;
template <> constexpr TDTypeCode kCodeOf<ComplexF64> = kTCComplex128;
template <class T> constexpr T kNotANumber = kNaN;
template <> constexpr ComplexF64 kNotANumber<ComplexF64> = {kNaN, kNaN};

template <class T> static T ValueAt(const T* address) { return address ? *address : T{}; }
static int64_t IndexAt(OrNull<const int32_t*> address, int64_t missing = 0) { return address ? *address : missing; }

namespace {
// A matrix as it lies in memory. Vectors are read as one row.
template <class T> struct Cells {
    explicit Cells(OrNull<UHandle> matrix, bool isVector = false)
    {
        if (!matrix)
            return;
        const auto* const sizes = reinterpret_cast<int32_t*>(*matrix);
        rows = isVector ? 1 : sizes[0];
        columns = sizes[isVector ? 0 : 1];
        first = reinterpret_cast<T*>(*matrix + 8);
    }
    bool Has(int64_t row, int64_t column) const { return row >= 0 && column >= 0 && row < rows && column < columns; }
    T& At(int64_t row, int64_t column) const { return first[row * columns + column]; }
    T Read(int64_t row, int64_t column) const { return Has(row, column) ? At(row, column) : kNotANumber<T>; }
    int64_t DiagonalFrom(int64_t row, int64_t column) const { return std::max<int64_t>(std::min(rows - row, columns - column), 0); }

    int64_t rows = 0, columns = 0;
    T* first = nullptr;
};

// A source that remains readable while the target changes, even if both are the same matrix.
class Source {
public:
    Source(OrNull<UHandle> source, UHandle target) : m_handle(source)
    {
        if (source && source == target && !(m_err = DSHandToHand(&m_handle)))
            m_copy.Reset(m_handle);
    }
    MgErr Error() const { return m_err; }
    operator UHandle() const { return m_handle; }

private:
    UHandle m_handle;
    MgErr m_err = kNoErr;
    AutoDSHandle<UHandle> m_copy;
};
}

template <class T> static MgErr Empty(UHandle* matrix, MgErr err = kNoErr)
{
    if (const MgErr resizing = NumericArrayResize(kCodeOf<T>, 2, matrix, 0))
        return err ? err : resizing;
    ClearMem(**matrix, 8);
    return err;
}

// Makes a new matrix whose cells are the results of cell(row, column).
template <class T, class Cell> static MgErr Produce(UHandle* matrix, int64_t rows, int64_t columns, Cell cell)
{
    UHandle made = nullptr;
    if (rows > INT32_MAX || columns > INT32_MAX || rows * columns > INT32_MAX)
        return Empty<T>(matrix, kMemErr);
    if (const MgErr err = NumericArrayResize(kCodeOf<T>, 2, &made, rows * columns))
        return Empty<T>(matrix, err);
    reinterpret_cast<int32_t*>(*made)[0] = rows;
    reinterpret_cast<int32_t*>(*made)[1] = columns;
    const Cells<T> cells(made);
    for (int64_t r = 0; r < rows; r++)
        for (int64_t c = 0; c < columns; c++)
            cells.At(r, c) = cell(r, c);
    return DSDisposeHandle(std::exchange(*matrix, made));
}

template <class T> static MgErr SetExtent(UHandle* matrix, int64_t rows, int64_t columns)
{
    const Cells<T> old(*matrix);
    if (old.rows == rows && old.columns == columns)
        return kNoErr;
    return Produce<T>(matrix, rows, columns, [=](int64_t r, int64_t c) { return old.Has(r, c) ? old.At(r, c) : T{}; });
}

template <class T> static MgErr GrowTo(UHandle* matrix, int64_t rows, int64_t columns)
{
    const Cells<T> old(*matrix);
    return SetExtent<T>(matrix, std::max(old.rows, rows), std::max(old.columns, columns));
}

template <class T> static MgErr Resize(OrNull<UHandle*> matrix, const int32_t* rowCount, const int32_t* columnCount)
{
    if (!matrix)
        return kNoErr;
    const Cells<T> old(*matrix);
    const int64_t rows = IndexAt(rowCount, old.rows), columns = IndexAt(columnCount, old.columns);
    return rows < 0 || columns < 0 ? Empty<T>(matrix) : SetExtent<T>(matrix, rows, columns);
}

// Parts

namespace {
struct Range {
    template <class T> Range(const Cells<T>& of, OrNull<const int32_t*> firstRow, const int32_t* lastRow, OrNull<const int32_t*> firstColumn,
                             const int32_t* lastColumn)
        : top(IndexAt(firstRow)), bottom(IndexAt(lastRow, std::max<int64_t>(of.rows - 1, 0))), left(IndexAt(firstColumn)),
          right(IndexAt(lastColumn, std::max<int64_t>(of.columns - 1, 0)))
    {
    }
    bool IsEmpty() const { return bottom < top || right < left; }
    Range FromZero() const
    {
        Range range = *this;
        range.top = std::max<int64_t>(top, 0);
        range.left = std::max<int64_t>(left, 0);
        return range;
    }
    int64_t top, bottom, left, right;
};
}

template <class T> static MgErr GetPart(OrNull<UHandle> matrix, const int32_t* firstRow, const int32_t* lastRow, const int32_t* firstColumn,
                                        const int32_t* lastColumn, UHandle* out)
{
    const Cells<T> from(matrix);
    const Range range(from, firstRow, lastRow, firstColumn, lastColumn);
    if (!matrix || range.IsEmpty())
        return Empty<T>(out);
    const auto cell = [&](int64_t r, int64_t c) { return from.Read(range.top + r, range.left + c); };
    const bool hasCells = from.rows && from.columns;
    return Produce<T>(out, hasCells ? range.bottom - range.top + 1 : from.rows, hasCells ? range.right - range.left + 1 : from.columns, cell);
}

template <class T, class Cell> static MgErr SetPart(UHandle* matrix, const Range& range, Cell cell)
{
    if (range.IsEmpty() || range.bottom < 0 || range.right < 0)
        return kNoErr;
    if (const MgErr err = GrowTo<T>(matrix, range.bottom + 1, range.right + 1))
        return err;
    const Cells<T> cells(*matrix);
    for (int64_t r = std::max<int64_t>(range.top, 0); r <= range.bottom; r++)
        for (int64_t c = std::max<int64_t>(range.left, 0); c <= range.right; c++)
            cells.At(r, c) = cell(r - range.top, c - range.left);
    return kNoErr;
}

// Diagonals

static bool FindStart(OrNull<const int32_t*> row, OrNull<const int32_t*> column, int64_t* r, int64_t* c)
{
    *r = IndexAt(row);
    *c = IndexAt(column);
    if (*r >= 0 && *c >= 0)
        return true;
    std::swap(*r, *c);
    *r = std::abs(*r);
    *c = std::abs(*c);
    return !row || !column;
}

template <class T> static MgErr GetDiagonal(UHandle matrix, OrNull<const int32_t*> row, OrNull<const int32_t*> column, UHandle* out)
{
    const Cells<T> from(matrix);
    int64_t r, c;
    const int64_t count = FindStart(row, column, &r, &c) ? from.DiagonalFrom(r, c) : 0;
    return count ? Produce<T>(out, count, 1, [=](int64_t i, int64_t) { return from.At(r + i, c + i); }) : Empty<T>(out);
}

template <class T, class Value> static MgErr SetDiagonal(OrNull<UHandle*> matrix, OrNull<const int32_t*> row, OrNull<const int32_t*> column,
                                                         int64_t count, Value value)
{
    if (!matrix || count < 1)
        return kNoErr;
    int64_t r, c;
    if (!FindStart(row, column, &r, &c))
        return Empty<T>(matrix);
    if (count > Cells<T>(*matrix).DiagonalFrom(r, c))
        if (const MgErr err = GrowTo<T>(matrix, r + count, c + count))
            return err;
    const Cells<T> cells(*matrix);
    for (int64_t i = 0; i < count; i++)
        cells.At(r + i, c + i) = value(i);
    return kNoErr;
}

template <class T> static MgErr SetDiagonalScalar(OrNull<UHandle*> matrix, const int32_t* row, const int32_t* column, const T* value)
{
    int64_t r, c;
    const int64_t count = matrix && FindStart(row, column, &r, &c) ? Cells<T>(*matrix).DiagonalFrom(r, c) : 0;
    return SetDiagonal<T>(matrix, row, column, std::max<int64_t>(count, 1), [=](int64_t) { return ValueAt(value); });
}

template <class T> static MgErr SetDiagonalFrom(OrNull<UHandle*> matrix, const int32_t* row, const int32_t* column, OrNull<UHandle> from,
                                                bool isVector)
{
    const Source source(from, matrix ? *matrix : nullptr);
    if (source.Error())
        return source.Error();
    const Cells<T> cells(source, isVector);
    const bool isRow = cells.rows == 1;
    const int64_t count = std::min(cells.rows, cells.columns) < 1 ? 0 : isRow ? cells.columns : cells.rows;
    return SetDiagonal<T>(matrix, row, column, count, [=](int64_t i) { return isRow ? cells.At(0, i) : cells.At(i, 0); });
}

// Chosen rows and columns

namespace {
// The indices along one axis.
class Axis {
public:
    Axis(OrNull<UHandle> indices, OrNull<const int32_t*> index, int64_t size)
        : isWhole(index && *index == kMatrixElementsUnwiredIndex), count(isWhole ? size : index ? 1 : 0), m_indices(index)
    {
        if (!index && indices) {
            count = *reinterpret_cast<int32_t*>(*indices);
            m_indices = reinterpret_cast<int32_t*>(*indices) + 1;
        }
    }
    int64_t operator[](int64_t i) const { return isWhole ? i : m_indices[i]; }
    int64_t NeededSize() const { return isWhole || !count ? 0 : int64_t(*std::max_element(m_indices, m_indices + count)) + 1; }

    bool isWhole;
    int64_t count;

private:
    const int32_t* m_indices;
};

struct Selection {
    template <class T> Selection(const Cells<T>& of, UHandle rowIndices, const int32_t* row, UHandle columnIndices, const int32_t* column)
        : rows(rowIndices, row, of.rows), columns(columnIndices, column, of.columns)
    {
        if (rows.isWhole && columns.isWhole)
            columns.count = std::min<int64_t>(columns.count, 1);
    }
    bool IsEmpty() const { return rows.count < 1 || columns.count < 1; }
    Axis rows, columns;
};
}

template <class T> static MgErr GetSelected(UHandle matrix, UHandle rows, const int32_t* row, UHandle columns, const int32_t* column, UHandle* out)
{
    const Cells<T> from(matrix);
    const Selection chosen(from, rows, row, columns, column);
    if (chosen.IsEmpty())
        return kNoErr;
    return Produce<T>(out, chosen.rows.count, chosen.columns.count,
                      [&](int64_t r, int64_t c) { return from.Read(chosen.rows[r], chosen.columns[c]); });
}

template <class T, class Cell> static MgErr SetSelected(UHandle* matrix, const Selection& chosen, Cell cell)
{
    if (chosen.IsEmpty())
        return kNoErr;
    if (const MgErr err = GrowTo<T>(matrix, chosen.rows.NeededSize(), chosen.columns.NeededSize()))
        return err;
    const Cells<T> cells(*matrix);
    for (int64_t r = 0; r < chosen.rows.count; r++)
        for (int64_t c = 0; c < chosen.columns.count; c++)
            if (cells.Has(chosen.rows[r], chosen.columns[c]))
                cells.At(chosen.rows[r], chosen.columns[c]) = cell(r, c);
    return kNoErr;
}

static bool IsWired(OrNull<const int32_t*> index) { return index && *index != kMatrixElementsUnwiredIndex; }

template <class T> static MgErr SetSelectedFrom(OrNull<UHandle*> matrix, OrNull<UHandle> rows, const int32_t* row, OrNull<UHandle> columns,
                                                const int32_t* column, OrNull<UHandle> from)
{
    if (!matrix)
        return kNoErr;
    const Source source(from, *matrix);
    if (source.Error())
        return source.Error();
    const Cells<T> cells(source), target(*matrix);
    const auto cell = [=](int64_t r, int64_t c) { return cells.Read(r, c); };
    if (rows || columns || !IsWired(row) || !IsWired(column))
        return SetSelected<T>(matrix, Selection(target, rows, row, columns, column), cell);
    Range range(cells, row, nullptr, column, nullptr);
    range.bottom = range.top + cells.rows - 1;
    range.right = range.left + cells.columns - 1;
    if (const MgErr err = GrowTo<T>(matrix, range.bottom + 1, range.right + 1))  // the matrix grows even if the source has no cells
        return err;
    return SetPart<T>(matrix, range, cell);
}

// Building

template <class T, class Cell> static MgErr Append(UHandle* matrix, int64_t rows, int64_t columns, bool asRow, Cell cell)
{
    const Cells<T> old(*matrix);
    const int64_t top = asRow ? old.rows : 0, left = asRow ? 0 : old.columns;
    return Produce<T>(matrix, std::max(old.rows, top + rows), std::max(old.columns, left + columns), [&](int64_t r, int64_t c) {
        const bool isNew = r >= top && c >= left && r - top < rows && c - left < columns;
        return isNew ? cell(r - top, c - left) : old.Has(r, c) ? old.At(r, c) : T{};
    });
}

template <class T> static T As(T value) { return value; }
template <class T> static T As(double value) requires(!std::is_same_v<T, double>) { return {value, 0}; }

template <class T, class From> static MgErr AppendFrom(OrNull<UHandle*> matrix, OrNull<UHandle> from, bool isVector, bool asRow)
{
    const Cells<From> cells(from, isVector);
    if (!matrix || !from || (isVector ? cells.columns < 1 : cells.rows <= 0 && cells.columns <= 0))
        return kNoErr;
    if (isVector && !asRow)
        return Append<T>(matrix, cells.columns, 1, false, [=](int64_t r, int64_t) { return As<T>(cells.At(0, r)); });
    return Append<T>(matrix, cells.rows, cells.columns, asRow, [=](int64_t r, int64_t c) { return As<T>(cells.At(r, c)); });
}

template <class T, class From> static MgErr AppendValue(OrNull<UHandle*> matrix, const From* value, bool asRow)
{
    return matrix ? Append<T>(matrix, 1, 1, asRow, [=](int64_t, int64_t) { return As<T>(ValueAt(value)); }) : kNoErr;
}

// The routines

using Index = const int32_t*;
#define MATRIX_ROUTINES(Kind, T)                                                                                                                                    \
    MgErr RTResizeMatrix_##Kind(UHandle* m, Index rows, Index columns) { return Resize<T>(m, rows, columns); }                                                      \
    MgErr RTGetMatrixElement_##Kind(UHandle m, int32_t row, int32_t column, T* value)                                                                               \
    {                                                                                                                                                               \
        if (value)                                                                                                                                                  \
            *value = Cells<T>(m).Read(row, column);                                                                                                                 \
        return kNoErr;                                                                                                                                              \
    }                                                                                                                                                               \
    MgErr RTSetMatrixElement_##Kind(UHandle* m, UHandle rows, Index row, UHandle columns, Index column, const T* value)                                             \
    {                                                                                                                                                               \
        const auto cell = [=](int64_t, int64_t) { return ValueAt(value); };                                                                                         \
        return m ? SetSelected<T>(m, Selection(Cells<T>(*m), rows, row, columns, column), cell) : kNoErr;                                                           \
    }                                                                                                                                                               \
    MgErr RTGetMatrixElements_##Kind(UHandle m, UHandle rows, Index row, UHandle columns, Index column, UHandle* out)                                               \
    {                                                                                                                                                               \
        return GetSelected<T>(m, rows, row, columns, column, out);                                                                                                  \
    }                                                                                                                                                               \
    MgErr RTSetMatrixElements_##Kind(UHandle* m, UHandle rows, Index row, UHandle columns, Index column, UHandle from)                                              \
    {                                                                                                                                                               \
        return SetSelectedFrom<T>(m, rows, row, columns, column, from);                                                                                             \
    }                                                                                                                                                               \
    MgErr RTGetSubmatrix_##Kind(UHandle m, Index top, Index bottom, Index left, Index right, UHandle* out) { return GetPart<T>(m, top, bottom, left, right, out); } \
    MgErr RTSetSubmatrix_##Kind(UHandle* m, Index top, Index bottom, Index left, Index right, UHandle from)                                                         \
    {                                                                                                                                                               \
        const Source source(from, m ? *m : nullptr);                                                                                                                \
        if (!m || source.Error())                                                                                                                                   \
            return source.Error();                                                                                                                                  \
        const Cells<T> cells(source);                                                                                                                               \
        return SetPart<T>(m, Range(Cells<T>(*m), top, bottom, left, right).FromZero(), [=](int64_t r, int64_t c) { return cells.Read(r, c); });                     \
    }                                                                                                                                                               \
    MgErr RTSetSubmatrixScalar_##Kind(UHandle* m, Index top, Index bottom, Index left, Index right, const T* value)                                                 \
    {                                                                                                                                                               \
        const auto cell = [=](int64_t, int64_t) { return ValueAt(value); };                                                                                         \
        return m ? SetPart<T>(m, Range(Cells<T>(*m), top, bottom, left, right), cell) : kNoErr;                                                                     \
    }                                                                                                                                                               \
    MgErr RTGetMatrixDiagonal_##Kind(UHandle m, Index row, Index column, UHandle* out) { return GetDiagonal<T>(m, row, column, out); }                              \
    MgErr RTSetMatrixDiagonal_##Kind(UHandle* m, Index row, Index column, UHandle from) { return SetDiagonalFrom<T>(m, row, column, from, false); }                 \
    MgErr RTSetMatrixDiagonalVector_##Kind(UHandle* m, Index row, Index column, UHandle from) { return SetDiagonalFrom<T>(m, row, column, from, true); }            \
    MgErr RTSetMatrixDiagonalScalar_##Kind(UHandle* m, Index row, Index column, const T* value) { return SetDiagonalScalar<T>(m, row, column, value); }
MATRIX_ROUTINES(Real, double)
MATRIX_ROUTINES(Complex, ComplexF64)

#define MATRIX_BUILDERS(Kind, T, From)                                                                                                    \
    MgErr RTBuildMatrixAppendElem_##Kind(UHandle* m, const From* value, int32_t asRow) { return AppendValue<T>(m, value, asRow); }        \
    MgErr RTBuildMatrixAppendVector_##Kind(UHandle* m, UHandle from, int32_t asRow) { return AppendFrom<T, From>(m, from, true, asRow); } \
    MgErr RTBuildMatrixAppendMatrix_##Kind(UHandle* m, UHandle from, int32_t asRow) { return AppendFrom<T, From>(m, from, false, asRow); }
MATRIX_BUILDERS(Real, double, double)
MATRIX_BUILDERS(Complex, ComplexF64, ComplexF64)
MATRIX_BUILDERS(ComplexReal, ComplexF64, double)
