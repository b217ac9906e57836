#include "data/arrays/ArrayReorder.h"
#include "core/DebugStream.h"
#include "core/memory/AutoDeletor.h"
#include "data/arrays/ArrayResize.h"
#include <algorithm>

// Calls work(first) with a pointer to the largest integers that fit the size and the address of the elements.
template <class Work> static void InUnits(void* first, int32_t eltSize, Work work)
{
    const uintptr_t grain = reinterpret_cast<uintptr_t>(first) | eltSize;
    if (grain % 8 == 0)
        work(static_cast<uint64_t*>(first));
    else if (grain % 4 == 0)
        work(static_cast<uint32_t*>(first));
    else if (grain % 2 == 0)
        work(static_cast<uint16_t*>(first));
    else
        work(static_cast<uint8_t*>(first));
}

static bool IsEltSize(const char* routine, int32_t eltSize)
{
    if (eltSize > 0)
        return true;
    DBG_REPORT(kDWarnInternal, routine << ": esz=" << eltSize << "?");
    return false;
}

static void ReverseStrided(uint8_t* first, int32_t count, int32_t stride, int32_t eltSize)
{
    for (int32_t i = 0; i < count / 2; i++)
        SwapBlock(first + i * stride, first + (count - 1 - i) * stride, eltSize);
}

void ReverseArray(int32_t count, void* first, int32_t eltSize)
{
    if (!IsEltSize("ReverseArray", eltSize) || count < 2)
        return;
    InUnits(first, eltSize, [=](auto* units) {
        if (sizeof *units == uint32_t(eltSize))
            std::reverse(units, units + count);
        else
            ReverseStrided(static_cast<uint8_t*>(first), count, eltSize, eltSize);
    });
}

// Returns how many elements move from the end to the start; 0 if nothing changes.
static int32_t ElementsAround(int32_t shift, int32_t count)
{
    const int32_t rest = count > 1 ? shift % count : 0;
    return rest < 0 ? rest + count : rest;
}

void RotateArray(int32_t shift, int32_t count, void* first, int32_t eltSize)
{
    const int32_t around = ElementsAround(shift, count);
    if (!around || !IsEltSize("RotateArray", eltSize))
        return;
    InUnits(first, eltSize, [=](auto* units) {
        const int32_t unitsInElt = eltSize / sizeof *units;
        std::rotate(units, units + (count - around) * unitsInElt, units + count * unitsInElt);
    });
}

void RotateSubArray(int32_t shift, const SubArray* vectorView, int32_t eltSize)
{
    const auto [count, stride] = vectorView->dimensions[0];
    if (stride == eltSize)
        return RotateArray(shift, count, vectorView->dataPtr, eltSize);
    const int32_t around = ElementsAround(shift, count);
    if (!around || !IsEltSize("RotateSubArray", eltSize))
        return;
    ReverseStrided(vectorView->dataPtr, count, stride, eltSize);
    ReverseStrided(vectorView->dataPtr, around, stride, eltSize);
    ReverseStrided(vectorView->dataPtr + around * stride, count - around, stride, eltSize);
}

// Copies in squares, so that rows and columns both stay in the cache. kAboveDiagonal: only elements above the
// diagonal.
template <bool kAboveDiagonal = false, class Copy> static void ForEachInSquares(int32_t rows, int32_t columns, Copy copy)
{
    constexpr int32_t kSide = 16;
    for (int32_t top = 0; top < rows; top += kSide)
        for (int32_t left = kAboveDiagonal ? top : 0; left < columns; left += kSide)
            for (int32_t r = top; r < std::min(top + kSide, rows); r++)
                for (int32_t c = kAboveDiagonal ? std::max(left, r + 1) : left; c < std::min(left + kSide, columns); c++)
                    copy(r, c);
}

constexpr int32_t kMatrixHeader = 8;

static void TransposeSquare(uint8_t* first, int32_t side, int32_t eltSize)
{
    InUnits(first, eltSize, [=](auto* units) {
        if (sizeof *units == uint32_t(eltSize))
            ForEachInSquares<true>(side, side, [=](int32_t r, int32_t c) { std::swap(units[r * side + c], units[c * side + r]); });
        else
            ForEachInSquares<true>(side, side, [=](int32_t r, int32_t c) {
                SwapBlock(first + (r * side + c) * eltSize, first + (c * side + r) * eltSize, eltSize);
            });
    });
}

static void CopyTransposed(uint8_t* from, uint8_t* to, int32_t rows, int32_t columns, int32_t eltSize)
{
    InUnits(to, eltSize, [=](auto* units) {
        auto* const source = reinterpret_cast<decltype(units)>(from);
        if (sizeof *units == uint32_t(eltSize))
            ForEachInSquares(rows, columns, [=](int32_t r, int32_t c) { units[c * rows + r] = source[r * columns + c]; });
        else
            ForEachInSquares(rows, columns, [=](int32_t r, int32_t c) {
                MoveBlock(from + (r * columns + c) * eltSize, to + (c * rows + r) * eltSize, eltSize);
            });
    });
}

MgErr TransposeArray(OrNull<UHandle> matrix, int32_t eltSize)
{
    if (!matrix)
        return kNoErr;
    const int32_t rows = reinterpret_cast<int32_t*>(*matrix)[0], columns = reinterpret_cast<int32_t*>(*matrix)[1];
    if (rows == columns)
        return TransposeSquare(*matrix + kMatrixHeader, rows, eltSize), kNoErr;
    if (rows >= 2 && columns >= 2) {
        const AutoDSHandle<UHandle> transposed(DSNewHandle(DSGetHandleSize(matrix)));
        if (!transposed)
            return kMemErr;
        CopyTransposed(*matrix + kMatrixHeader, *transposed + kMatrixHeader, rows, columns, eltSize);
        DSSwapHandles(matrix, transposed);
    }
    reinterpret_cast<int32_t*>(*matrix)[0] = columns;
    reinterpret_cast<int32_t*>(*matrix)[1] = rows;
    return kNoErr;
}

static MgErr TransposeMatrix(OrNull<UHandle*> matrix, TDTypeCode typeCode, int32_t eltSize)
{
    if (!matrix)
        return kNoErr;
    const MgErr err = TransposeArray(*matrix, eltSize);
    if (err) {
        (void)NumericArrayResize(typeCode, 2, matrix, 0);  // the caller needs only the first error
        ClearMem(**matrix, kMatrixHeader);
    }
    return err;
}

MgErr RTTransposeMatrix_Real(OrNull<UHandle*> matrix) { return TransposeMatrix(matrix, kTCFloat64, 8); }

MgErr RTTransposeMatrix_Complex(OrNull<UHandle*> matrix)
{
    const MgErr err = TransposeMatrix(matrix, kTCComplex128, 16);
    if (err || !matrix || !*matrix)
        return err;
    const int32_t* const sizes = reinterpret_cast<int32_t*>(**matrix);
    auto* const parts = reinterpret_cast<double*>(**matrix + kMatrixHeader);
    for (int32_t i = 0; i < sizes[0] * sizes[1]; i++)
        parts[2 * i + 1] = -parts[2 * i + 1];
    return kNoErr;
}

void VectorSwapReplaceElt(void* first, int32_t eltSize, int32_t swappedSize, int32_t count, int32_t* indexInOut, void* value)
{
    if (*indexInOut < 0 || *indexInOut >= count)
        *indexInOut = -1;
    else
        SwapBlock(static_cast<uint8_t*>(first) + *indexInOut * eltSize, value, swappedSize);
}
