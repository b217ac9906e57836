/*
 * Checks the functions that resize arrays, from plain blocks of numbers to arrays of strings
 * looked up in a type map and arrays behind objects. The plain ones take the wanted sizes from the
 * head of another block, so the tests build small blocks of size words. Common to them are a few
 * demands: new elements are cleared or filled, and a refused or failed call leaves the array as it
 * was. Whether an array without elements keeps its block differs between the functions.
 */
#include "data/arrays/ArrayResize.h"
#include "core/memory/AutoDeletor.h"
#include "data/SomeMap.h"
#include "support/DebugLines.h"
#include "support/FailingMemory.h"
#include "support/LeakCheck.h"
#include "support/Texts.h"
#include "types/kinds/ArrayObject.h"
#include "types/kinds/containers/DeclaredSize.h"
#include "types/kinds/containers/TDArray.h"
#include "types/kinds/containers/TDArrayInterface.h"
#include "types/kinds/numbers/TDBasicNumeric.h"
#include "types/kinds/texts/TDString.h"

namespace {
using Sizes = std::vector<int32_t>;

// A handle variable whose data begin with these words.
struct Block : AutoDSHandle<UHandle> {
    Block() = default;
    // The extra bytes behind the words are zero.
    explicit Block(const Sizes& words, uint32_t extra = 0) : AutoDeletor(DSNewHClr(4 * words.size() + extra))
    {
        std::copy(words.begin(), words.end(), Words());
    }
    // Reads the address from the handle each time, as a resize may move the block.
    int32_t* Words() { return reinterpret_cast<int32_t*>(*Get()); }
    uint32_t Size() { return DSGetHandleSize(Get()); }
};
}

TEST(RoundUpArrayEltNum, LeavesRoomForMoreSmallElementsThanLargeOnes)
{
    // The step of rounding shrinks as elements grow: 32 at 8 bytes, 8 at 9 bytes, 4 at 200 and 1
    // at 5000. A count that is already a multiple, such as 32, stays.
    const struct { uint32_t count; int32_t eltSize; uint32_t rounded; } cases[] = {
        {0, 1, 0}, {1, 8, 32}, {1, 9, 8}, {1, 200, 4}, {1, 5000, 1}, {33, 1, 64}, {32, 1, 32},
    };
    for (const auto& c : cases)
        EXPECT_EQ(RoundUpArrayEltNum(c.count, c.eltSize), c.rounded) << c.count << " of " << c.eltSize;
    DebugLines lines;
    // Rounding this up to a multiple of 32 would wrap to 0. The count comes back unrounded
    // instead, with a report.
    EXPECT_EQ(RoundUpArrayEltNum(UINT32_MAX, 1), UINT32_MAX);
    EXPECT_EQ(lines.Take(), (std::vector<DebugLine>{{2, "Algorithm Error in RoundUpArrayEltNum, rounded=0"}}));
}

TEST(FlatVectorResize, GrowsByOneAThousandTimes)
{
    Block array;
    for (int32_t n = 1; n <= 1000; n++) {
        Block size({n});
        ASSERT_EQ(FlatVectorResize(4, 4, array.Slot(), size), kNoErr);
        ASSERT_EQ(array.Words()[0], n);
        // Word 0 is the size, so the newest element, number n - 1, is word n.
        ASSERT_EQ(array.Words()[n], 0);
        array.Words()[n] = n;
    }
    for (int32_t n = 1; n <= 1000; n++)
        ASSERT_EQ(array.Words()[n], n);
}

TEST(FlatVectorResize, ClearsEachNewElement)
{
    for (const uint32_t eltSize : {1u, 2u, 4u, 8u, 12u}) {
        SCOPED_TRACE(eltSize);
        Block array, size({1});
        ASSERT_EQ(FlatVectorResize(eltSize, 8, array.Slot(), size), kNoErr);
        for (int32_t n = 2; n < 100; n++) {
            std::fill(*array.Get() + 8, *array.Get() + array.Size(), 'x');  // as if a program had written behind the last element
            size.Words()[0] = n;
            // From 1 to 2 elements the rounded block needn't grow, so cleared memory from an
            // allocation doesn't help: the function itself has to clear the new element.
            ASSERT_EQ(FlatVectorResize(eltSize, 8, array.Slot(), size), kNoErr);
            const std::string before(size_t(n - 1) * eltSize, 'x'), all(*array.Get() + 8, *array.Get() + 8 + uint32_t(n) * eltSize);
            ASSERT_EQ(all, before + std::string(eltSize, '\0'));
            ASSERT_EQ(array.Words()[0], n);
            ASSERT_EQ(array.Size(), 8 + RoundUpArrayEltNum(uint32_t(n), int32_t(eltSize)) * eltSize);
        }
    }
}

TEST(LStrHandleResize, ClearsEachNewCharacter)
{
    LText text;
    ASSERT_EQ(LStrHandleResize(&text.h, 1), kNoErr);
    for (int32_t n = 2; n < 100; n++) {
        // Fills the spare room as well, up to the end of the block behind the length.
        std::fill((*text.h)->str, (*text.h)->str + DSGetHandleSize(text.h) - kLStrHeader, 'x');
        ASSERT_EQ(LStrHandleResize(&text.h, n), kNoErr);
        ASSERT_EQ(text.Str(), std::string(size_t(n - 1), 'x') + '\0');
        ASSERT_EQ(DSGetHandleSize(text.h), kLStrHeader + RoundUpArrayEltNum(uint32_t(n), 1));
    }
}

TEST(FlatVectorResize, ClearsWhatIsCutOffAndFreesEmptyArrays)
{
    LText text;
    ASSERT_EQ(LStrHandleResize(&text.h, 0), kNoErr);
    EXPECT_EQ(text.h, nullptr);
    ASSERT_EQ(LStrHandleResize(&text.h, 5), kNoErr);
    memcpy((*text.h)->str, "abcde", 5);
    ASSERT_EQ(LStrHandleResize(&text.h, 3), kNoErr);
    // Three characters are rounded up to 32, plus 4 bytes for the length.
    EXPECT_EQ(DSGetHandleSize(text.h), 36u);
    // The d and e that were cut off must be gone too, not only hidden by the shorter length.
    EXPECT_EQ(std::string((*text.h)->str, (*text.h)->str + 32), "abc" + std::string(29, 0));
    // Neither refusal may touch the text, which is still "abc" below.
    EXPECT_EQ(LStrHandleResize(&text.h, 0x40000000), kMemErr);
    EXPECT_EQ(LStrHandleResize(&text.h, -1), kMemErr);
    EXPECT_EQ(text.Str(), "abc");
    ASSERT_EQ(LStrHandleResize(&text.h, 0), kNoErr);
    EXPECT_EQ(text.h, nullptr);
}

TEST(FlatVectorResize, RefusesImpossibleSizesForAnEmptyBlock)
{
    // Taken as unsigned, -1 and -31 pass the top of 32 bits when rounded up to a multiple of 32,
    // and -32 is such a multiple already. None of them may be mistaken for a size that fits.
    for (const int32_t size : {-1, -31, -32, -33, INT32_MIN}) {
        SCOPED_TRACE(size);
        LText text;
        // A block with only a length exists here, so the call can't fail merely for want of one.
        text.h = reinterpret_cast<LStrHandle>(DSNewHClr(kLStrHeader));
        EXPECT_EQ(LStrHandleResize(&text.h, size), kMemErr);
        EXPECT_EQ(text.Str(), "");
        for (const uint32_t eltSize : {2u, 4u, 8u}) {
            Block array({0, 0}), wanted({size});
            EXPECT_EQ(FlatVectorResize(eltSize, 8, array.Slot(), wanted), kMemErr);
            EXPECT_EQ(array.Words()[0], 0);
        }
    }
}

TEST(FlatVectorResize2, TakesTheShorterSource)
{
    // The sources consist of a size alone, which is enough as their elements aren't read.
    Block a({3}), b({2}), array;
    ASSERT_EQ(FlatVectorResize2(8, 8, array.Slot(), a, b), kNoErr);
    EXPECT_EQ(array.Words()[0], 2);
    // A missing source counts as an empty one, so the shorter length is 0 and the array is freed.
    ASSERT_EQ(FlatVectorResize2(8, 8, array.Slot(), a, nullptr), kNoErr);
    EXPECT_FALSE(array);
}

TEST(FlatArrayResize, KeepsSizesAndElements)
{
    // A matrix with one size of 0 keeps its block, because the other size would be lost with it.
    // Only when both are 0 does the block go.
    const struct { Sizes from, to; bool kept; } cases[] = {
        {{3, 2}, {2, 3}, true}, {{3, 2}, {0, 5}, true}, {{3, 2}, {0, 0}, false}, {{0, 5}, {1, 2}, true},
    };
    for (const auto& c : cases) {
        Block from(c.from), to(c.to), array;
        ASSERT_EQ(FlatArrayResize(1, 8, 2, array.Slot(), from), kNoErr);
        ASSERT_EQ(FlatArrayResize(1, 8, 2, array.Slot(), to), kNoErr);
        ASSERT_EQ(bool(array), c.kept);
        if (c.kept) {
            EXPECT_EQ(Sizes(array.Words(), array.Words() + 2), c.to);
        }
    }
    // The product of these sizes is 2 to the power of 32, which would be 0 in 32 bits and must not
    // pass as an empty array.
    Block tooMany({0x10000, 0x10000}), array({1, 1}, 4);
    EXPECT_EQ(FlatArrayResize(4, 8, 2, array.Slot(), tooMany), kMemErr);
    EXPECT_EQ(array.Words()[0], 1);
}

TEST(FlatArrayResize2, TakesTheSmallerSizes)
{
    Block a({3, 4}), b({2, 7}), array;
    ASSERT_EQ(FlatArrayResize2(2, 8, 2, array.Slot(), a, b), kNoErr);
    // The smaller size is chosen for each dimension separately, so {2, 4} matches neither source.
    EXPECT_EQ(Sizes(array.Words(), array.Words() + 2), (Sizes{2, 4}));
    // Unlike in FlatVectorResize2, a missing source is ignored here and the other one decides.
    // Only without both is the array freed.
    ASSERT_EQ(FlatArrayResize2(2, 8, 2, array.Slot(), nullptr, b), kNoErr);
    EXPECT_EQ(Sizes(array.Words(), array.Words() + 2), (Sizes{2, 7}));
    ASSERT_EQ(FlatArrayResize2(2, 8, 2, array.Slot(), nullptr, nullptr), kNoErr);
    EXPECT_FALSE(array);
}

TEST(FlatHandleResize, KeepsTheElementsOfSeveralDimensions)
{
    Block array({2, 3, 1, 2, 3, 4, 5, 6});
    ASSERT_EQ(FlatHandleResize(4, 8, array.Slot(), 8, 0), kNoErr);
    // The function is given a number of elements and leaves the sizes in front of them alone: 2
    // and 3 remain while six elements become eight. Adjusting them is up to the caller.
    EXPECT_EQ(Sizes(array.Words(), array.Words() + 10), (Sizes{2, 3, 1, 2, 3, 4, 5, 6, 0, 0}));
    ASSERT_EQ(FlatHandleResize(4, 8, array.Slot(), 4, 0), kNoErr);
    EXPECT_EQ(Sizes(array.Words(), array.Words() + 8), (Sizes{2, 3, 1, 2, 3, 4, 0, 0}));
    ASSERT_EQ(FlatHandleResize(4, 8, array.Slot(), 0, 0), kNoErr);
    EXPECT_FALSE(array);
    ASSERT_EQ(FlatHandleResize(4, 0, array.Slot(), 3, 0), kNoErr);
    EXPECT_EQ(array.Size(), 12u);
    // The last argument decides what happens without elements: 1 keeps a block of 0 bytes, where 0
    // freed it above.
    ASSERT_EQ(FlatHandleResize(4, 0, array.Slot(), 0, 1), kNoErr);
    EXPECT_EQ(array.Size(), 0u);
}

TEST(NumericArrayResize, AlignsTheFirstElement)
{
    // The sizes are for two elements. The first part is the space before them, 4 bytes per
    // dimension, padded to 8 for one dimension of doubles or complex numbers. Three dimensions
    // take 12 bytes, which suits 2-byte numbers without padding.
    const struct { int32_t typeCode, dimensions; uint32_t size; } cases[] = {
        {kTCFloat64, 1, 8 + 16}, {kTCInt32, 1, 4 + 8}, {kTCInt16, 3, 12 + 4}, {kTCComplex128, 1, 8 + 32}, {kTCEnumUInt16, 1, 4 + 4},
    };
    for (const auto& c : cases) {
        Block array;
        ASSERT_EQ(NumericArrayResize(TDTypeCode(c.typeCode), c.dimensions, array.Slot(), 2), kNoErr);
        EXPECT_EQ(array.Size(), c.size);
        EXPECT_EQ(NumericArrayResize(TDTypeCode(c.typeCode), c.dimensions, array.Slot(), 0x40000000), kMemErr);
        ASSERT_EQ(NumericArrayResize(TDTypeCode(c.typeCode), c.dimensions, array.Slot(), 0), kNoErr);
        // Resizing to 0 elements keeps the block with its sizes.
        EXPECT_TRUE(array);
    }
}

TEST(NumericArrayResize, RefusesWhatIsNoNumberAndDamagedSizes)
{
    DebugLines lines;
    Block array({-1}, 8);
    for (const int32_t code : {0, 15, 16, 31, 0x21})
        EXPECT_EQ(NumericArrayResize(TDTypeCode(code), 1, array.Slot(), 1), kArgErr) << code;
    EXPECT_EQ(NumericArrayResize(kTCInt8, 0, array.Slot(), 1), kArgErr);
    // The stored size was -1 all along, yet nothing was reported. An unsuitable type code or
    // number of dimensions is refused before the stored sizes are looked at.
    EXPECT_TRUE(lines.Take().empty());
    EXPECT_EQ(NumericArrayResize(kTCInt8, 1, array.Slot(), 1), kArgErr);
    EXPECT_EQ(lines.Take(), (std::vector<DebugLine>{{3, "SetArraySizeFromTDR: array too large? nstrt=0"}}));
}

namespace {
// Gives the tests a map with two string types. The one of exactly 3 characters matters most, as
// its new elements need memory of their own.
class ArrayResizeDSTMTest : public testing::Test {
protected:
    AlignedTypes m_types;
    // 0: strings of any length; 1: strings of exactly 3 characters
    SomeMap m_map{GetStringTD(), TDRString(nullptr, FixedSize(3))};

    // Flattens the array by its type, so the strings appear as digits rather than as handles.
    std::string Digits(UHandle array, int32_t index, int32_t dimensions = 1)
    {
        return FlatData(TDRArray(dimensions, m_map.GetTME(index).GetTD()), &array, 1);
    }
    // Releases the strings along with the array. Disposing of the block alone would leave them
    // behind.
    void Dispose(UHandle* array, int32_t index) { TDRArray(1, m_map.GetTME(index).GetTD()).DeflateDatum(array, true); }
};
}

TEST_F(ArrayResizeDSTMTest, FillsNewElementsAndReleasesThoseCutOff)
{
    UHandle array = nullptr;
    Block two({2}), one({1});
    ASSERT_EQ(VectorResizeRT(&m_map, 1, &array, two), kNoErr);
    // New elements of the fixed type aren't empty: each has length 3 and three zero characters.
    EXPECT_EQ(Digits(array, 1), Compact("00000002" "00000003" "000000" "00000003" "000000"));
    ASSERT_EQ(ArrayResizeDSTM(&m_map, 1, 1, &array, one), kNoErr);
    EXPECT_EQ(Digits(array, 1), Compact("00000001" "00000003" "000000"));
    // This function makes room and fills the new elements but leaves the size to its caller. The
    // test therefore writes the 3 itself, so that Dispose also reaches the added strings.
    ASSERT_EQ(SetArraySzAndInflateNewEltDSTM(&m_map, 1, 1, &array, 3), kNoErr);
    *reinterpret_cast<int32_t*>(*array) = 3;
    EXPECT_EQ(Digits(array, 1).substr(0, 8), "00000003");
    Dispose(&array, 1);
}

TEST_F(ArrayResizeDSTMTest, KeepsTheSizesOfAnEmptyMatrix)
{
    Block array, sizes({0, 5}), tooMany({0x10000, 0x10000});
    ASSERT_EQ(ArrayResizeDSTM(&m_map, 0, 2, array.Slot(), sizes), kNoErr);
    EXPECT_EQ(Digits(array, 0, 2), "0000000000000005");
    EXPECT_EQ(ArrayResizeDSTM(&m_map, 0, 2, array.Slot(), tooMany), kMemErr);
    EXPECT_EQ(Digits(array, 0, 2), "0000000000000005");
}

TEST_F(ArrayResizeDSTMTest, ChangesNothingWithoutMemory)
{
    const LeakCheck leaks(0);
    // One element without a string, 4 + 4 bytes. With three elements the block has 4 + 12 = 16.
    Block array({1, 0});
    ForEachFailingAllocation([&] {
        const MgErr err = SetArraySzAndInflateNewEltDSTM(&m_map, 1, 1, array.Slot(), 3);
        EXPECT_EQ(err, array.Size() == 16 ? kNoErr : kMemErr);
        // A failure may come after some strings were made. The block must then still have its old
        // size, and the leak check finds strings that weren't released.
        EXPECT_EQ(array.Size(), err ? 8u : 16u);
        return !err;
    });
    array.Words()[0] = 3;
    Dispose(array.Slot(), 1);
}

TEST_F(ArrayResizeDSTMTest, ResizesTheArrayBehindAnObject)
{
    DebugLines lines;
    Block two({2});
    ArrayObject from, to;
    // Only lent to the object: two still owns the block and frees it.
    from.array = two;
    IUnknown* target = &to;
    ASSERT_EQ(ArrayInterfaceResizeDSTM(&m_map, 0, 1, &target, &from), kNoErr);
    EXPECT_EQ(Digits(to.array, 0), "000000020000000000000000");
    from.hasArray = false;
    // The source must offer an array, and a refusal is reported.
    EXPECT_EQ(ArrayInterfaceResizeDSTM(&m_map, 0, 1, &target, &from), kFailureErr);
    EXPECT_EQ(lines.Take(), (std::vector<DebugLine>{{2, "ArrayResize : We can currently only handle CJQArray interface types"}}));
    ASSERT_EQ(ArrayInterfaceResizeDSTM(&m_map, 0, 1, &target, nullptr), kNoErr);
    // No source means no elements, so the target is emptied.
    EXPECT_EQ(Digits(to.array, 0), "00000000");
    // Both objects live on the stack, so references taken by the calls must have been given back.
    EXPECT_EQ(from.references + to.references, 0);
    // No strings are left inside, so disposing of the block is enough.
    DSDisposeHandle(to.array);
}
