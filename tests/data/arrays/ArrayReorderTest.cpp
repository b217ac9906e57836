/*
 * Checks in-place rotation, reversal and transposition, and the exchange of a single element. The
 * larger tests fill a buffer with recognisable elements, keep a copy, run the operation and
 * compare the result with places worked out by a simple formula.
 */
#include "data/arrays/ArrayReorder.h"
#include "core/memory/AutoDeletor.h"
#include "support/DebugLines.h"
#include <algorithm>
#include <gtest/gtest.h>
#include <vector>

// Makes numbered elements of `size` bytes, `stride` bytes apart.
static std::vector<uint8_t> Elements(int32_t count, int32_t size, int32_t stride)
{
    // The gaps between elements keep 0xEE, so a write outside an element shows up when whole
    // buffers are compared.
    std::vector<uint8_t> bytes(count * stride, 0xEE);
    // Byte k of element n is n + k. With a size of 4, element 2 holds 2, 3, 4, 5.
    for (int32_t i = 0; i < count * size; i++)
        bytes[i / size * stride + i % size] = i / size + i % size;
    return bytes;
}

// The second modulo is needed because % keeps the sign in C++: a shift of -9 among 8 takes place 0
// to -1 and then to 7. The count must not be 0.
static int32_t After(int32_t shift, int32_t count, int32_t place) { return ((place + shift) % count + count) % count; }

TEST(RotateArray, MovesEveryElementByTheShift)
{
    // Shifts go up to 9 and counts to 8, so turns of more than a full round occur in both
    // directions.
    for (const int32_t size : {1, 2, 4, 8, 12, 400})
        for (const int32_t stride : {size, size + 4})
            for (int32_t count = 0; count <= 8; count++)
                for (int32_t shift = -9; shift <= 9; shift++) {
                    const std::vector<uint8_t> old = Elements(count, size, stride);
                    std::vector<uint8_t> now = old, expected = old;
                    for (int32_t i = 0; i < count; i++)
                        std::copy_n(&old[i * stride], size, &expected[After(shift, count, i) * stride]);
                    const SubArray view{now.data(), {{count, stride}}};
                    RotateSubArray(shift, &view, size);
                    ASSERT_EQ(now, expected) << count << " of " << size << " by " << shift;
                }
}

TEST(ReverseArray, TurnsElementsOfAnySize)
{
    for (const int32_t size : {1, 2, 3, 4, 8, 12, 16})
        for (int32_t count = 0; count <= 5; count++) {
            const std::vector<uint8_t> old = Elements(count, size, size);
            std::vector<uint8_t> now = old;
            ReverseArray(count, now.data(), size);
            for (int32_t i = 0; i < count; i++)
                ASSERT_TRUE(std::equal(&old[i * size], &old[i * size] + size, &now[(count - 1 - i) * size])) << count << " of " << size;
        }
    DebugLines reports;
    uint8_t byte = 0;
    // With a size of 0 nothing can be moved, and the call must return after its report.
    ReverseArray(2, &byte, 0);
    EXPECT_EQ(reports.Take(), (std::vector<DebugLine>{{2, "ReverseArray: esz=0?"}}));
}

TEST(TransposeArray, ExchangesRowsAndColumns)
{
    for (const int32_t size : {1, 2, 3, 4, 8, 16})
        for (const auto& [rows, columns] : {std::pair(1, 5), std::pair(2, 3), std::pair(19, 19), std::pair(20, 17), std::pair(0, 4)}) {
            const AutoDSHandle<UHandle> array(DSNewHClr(8 + rows * columns * size));
            auto* sizes = reinterpret_cast<int32_t*>(*array);
            sizes[0] = rows;
            sizes[1] = columns;
            const std::vector<uint8_t> old = Elements(rows * columns, size, size);
            std::copy(old.begin(), old.end(), *array + 8);
            ASSERT_EQ(TransposeArray(array, size), kNoErr);
            // Fetched again through the handle, so the check doesn't rely on the block staying
            // where it was.
            sizes = reinterpret_cast<int32_t*>(*array);
            ASSERT_EQ(sizes[0], columns);
            ASSERT_EQ(sizes[1], rows);
            // Element i is in row i / columns and column i % columns, and the new rows are as long
            // as the old columns. In a 2 by 3 matrix element 1 moves to 1 * 2 + 0 = 2.
            for (int32_t i = 0; i < rows * columns; i++)
                ASSERT_TRUE(std::equal(&old[i * size], &old[i * size] + size, *array + 8 + (i % columns * rows + i / columns) * size)) << size;
        }
    EXPECT_EQ(TransposeArray(nullptr, 4), kNoErr);
}

TEST(TransposeMatrix, ConjugatesComplexNumbers)
{
    AutoDSHandle<UHandle> matrix(DSNewHClr(8 + 32));
    reinterpret_cast<int32_t*>(*matrix)[0] = 1;
    reinterpret_cast<int32_t*>(*matrix)[1] = 2;
    // Two complex numbers, real part first. Turning one row into one column keeps their order, so
    // only the signs of the imaginary parts change.
    const double from[] = {1, 2, 3, -1}, to[] = {1, -2, 3, 1};
    MoveBlock(from, *matrix + 8, sizeof from);
    ASSERT_EQ(RTTransposeMatrix_Complex(matrix.Slot()), kNoErr);
    EXPECT_EQ(reinterpret_cast<int32_t*>(*matrix)[0], 2);
    EXPECT_EQ(BlockCmp(*matrix + 8, to, sizeof to), 0);
}

TEST(VectorSwapReplaceElt, SwapsOnlyWhatIsThere)
{
    int32_t numbers[] = {1, 2, 3}, value = 7, index = 1;
    VectorSwapReplaceElt(numbers, 4, 4, 3, &index, &value);
    EXPECT_EQ(numbers[1], 7);
    EXPECT_EQ(value, 2);
    // The variable isn't const because the function sets an index outside the array to -1. The
    // value must stay as it was.
    for (int32_t outside : {-1, 3}) {
        VectorSwapReplaceElt(numbers, 4, 4, 3, &outside, &value);
        EXPECT_EQ(outside, -1);
        EXPECT_EQ(value, 2);
    }
}
