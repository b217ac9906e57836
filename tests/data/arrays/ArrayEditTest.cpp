/*
 * Checks filling, reshaping, inserting into and deleting from arrays that live in handles. A block
 * starts with one 4-byte size per dimension, followed by the elements, at an aligned offset. The
 * fixture's map supplies the types that the functions look up by index, and TestDatum builds a
 * block from hex digits and turns it back into digits for the comparison. Besides the results, the
 * tests watch the handles themselves: which blocks are kept, resized or freed, and whether the
 * texts inside them are released.
 */
#include "data/arrays/ArrayEdit.h"
#include "core/memory/AutoDeletor.h"
#include "core/memory/HandleMasters.h"
#include "data/SomeMap.h"
#include "support/DebugLines.h"
#include "support/FailingMemory.h"
#include "support/LeakCheck.h"
#include "types/kinds/containers/TDArray.h"
#include "types/kinds/containers/TDCluster.h"
#include "types/kinds/numbers/TDBasicNumeric.h"
#include "types/kinds/texts/TDString.h"

namespace {
using Sizes = std::vector<int32_t>;

class ArrayEditTest : public testing::Test {
protected:
    // Declared before the map, so it is constructed first and destroyed last.
    AlignedTypes m_types;
    // Each enumerator is the index of a type in m_map, so the two lists must keep the same order.
    // kFixedBytes, for example, is 8 and names the ninth type, a row of exactly 4 bytes.
    enum { kByte, kNumber, kText, kRecord, kFixedText, kBytes, kByteRows, kTexts, kFixedBytes, kFixedRows, kFixedColumns };
    SomeMap m_map{GetuB(), GetiL(), GetStringTD(), TDRCluster(TDWCluster(nullptr) << GetiL() << GetiL() << GetiL()),
                  TDRString(nullptr, FixedSize(1)), TDRArray(1, GetuB()), TDRArray(2, GetuB()), TDRArray(1, GetStringTD()), BytesOf({FixedSize(4)}),
                  BytesOf({FixedSize(3), kVariableSize}), BytesOf({kVariableSize, FixedSize(4)})};

    // Builds a byte array type with one declared size per dimension. It is static because the
    // initializer of m_map calls it while the fixture is still under construction.
    static TDR BytesOf(const Sizes& declared)
    {
        TDWArray array(declared.size(), GetuB());
        for (uint32_t i = 0; i < declared.size(); i++)
            EXPECT_EQ(array.SetDimSize(i, declared[i]), kNoErr);
        return array.CheckIn();
    }
    TDR Array(int32_t element, int32_t dimensions) { return TDRArray(dimensions, m_map.GetTME(element).GetTD()); }
};
}

TEST_F(ArrayEditTest, InitArrayRepeatsTheValue)
{
    struct Record { int32_t a, b, c; } value{1, 2, 3};
    // The counts run from a single element to 5000, which makes 60,000 bytes of 12-byte records.
    for (const int32_t count : {1, 2, 1000, 5000}) {
        TestDatum records(Array(kRecord, 1));
        Sizes sizes{count};
        ASSERT_EQ(InitArray(&m_map, kRecord, &value, &records.Handle(), 1, sizes.data()), kNoErr);
        // Records need an alignment of only 4, so the first one follows the single size without
        // padding.
        const auto* all = reinterpret_cast<Record*>(records.Sizes() + 1);
        for (int32_t i = 0; i < count; i++)
            ASSERT_EQ(BlockCmp(&all[i], &value, sizeof value), 0) << i;
    }
    TestDatum texts(Array(kText, 2)), text(GetStringTD(), "0000000141");
    Sizes sizes{1, 2};
    ASSERT_EQ(InitArray(&m_map, kText, text.Data(), &texts.Handle(), 2, sizes.data()), kNoErr);
    // In digits a text is its length followed by its characters, so 00000001 41 is "A". After the
    // sizes 1 and 2 come two such texts.
    EXPECT_EQ(texts.Digits(), Compact("00000001" "00000002" "0000000141" "0000000141"));
}

TEST_F(ArrayEditTest, InitArrayKeepsSizesWithoutElements)
{
    TestDatum matrix(Array(kByte, 2));
    const uint8_t value = 7;
    Sizes sizes{-1, 4};
    ASSERT_EQ(InitArray(&m_map, kByte, &value, &matrix.Handle(), 2, sizes.data()), kNoErr);
    // A negative size counts as 0 and is corrected in the caller's own array too. The 4 survives
    // although there are no elements.
    EXPECT_EQ(sizes, (Sizes{0, 4}));
    EXPECT_EQ(matrix.Digits(), "0000000000000004");
    sizes = {3, 4};
    // With a negative number of dimensions no value is needed. Only the length is compared here,
    // two digits for each of the 8 bytes of sizes and 12 bytes of elements, as the content isn't
    // part of what this test demands.
    ASSERT_EQ(InitArray(&m_map, kByte, nullptr, &matrix.Handle(), -2, sizes.data()), kNoErr);
    EXPECT_EQ(matrix.Digits().size(), 2u * (8 + 12));
    // 0x8000 * 0x8000 is 0x40000000 elements, which an int32_t could still hold. Both forms refuse
    // it nevertheless, and the matrix keeps its former sizes.
    sizes = {0x8000, 0x8000};
    for (const int32_t dimensions : {2, -2})
        EXPECT_EQ(InitArray(&m_map, kByte, &value, &matrix.Handle(), dimensions, sizes.data()), kMemErr);
    EXPECT_EQ(matrix.Sizes()[1], 4);
    sizes = {0, 0};
    ASSERT_EQ(InitArray(&m_map, kByte, nullptr, &matrix.Handle(), -2, sizes.data()), kNoErr);
    // When all sizes are 0 the block goes away, unlike the one with sizes 0 and 4 above.
    EXPECT_FALSE(matrix.Handle());
}

TEST_F(ArrayEditTest, ReshapesIntoAnotherArrayAndInPlace)
{
    const char six[] = "00000006" "00000001" "00000002" "00000003" "00000004" "00000005" "00000006";
    const char texts[] = "00000003" "0000000141" "0000000142" "0000000143";
    // Elements are taken in storage order, whatever the shapes: six numbers cut to 2 by 2 leave 1,
    // 2, 3, 4. Missing ones are filled with the default of their type, which is 0 for a number, an
    // empty text for kText and a text of one zero character for kFixedText.
    const struct {
        const char* name;
        int32_t element;
        const char* from;
        Sizes sizes;
        const char* to;
    } cases[] = {
        {"cut", kNumber, six, {2, 2}, "00000002" "00000002" "00000001" "00000002" "00000003" "00000004"},
        {"longer", kNumber, six, {1, 8}, "00000001" "00000008" "00000001" "00000002" "00000003" "00000004" "00000005" "00000006" "00000000" "00000000"},
        {"one row", kNumber, six, {6}, six},
        {"empty", kNumber, six, {0, 3}, "00000000" "00000000"},
        {"fewer texts", kText, texts, {1, 2}, "00000001" "00000002" "0000000141" "0000000142"},
        {"more texts", kText, texts, {2, 2}, "00000002" "00000002" "0000000141" "0000000142" "0000000143" "00000000"},
        {"fixed texts", kFixedText, texts, {2, 2}, "00000002" "00000002" "0000000141" "0000000142" "0000000143" "0000000100"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        const int32_t dimensions = c.sizes.size();
        // The target types have the new number of dimensions, because Digits reads a block by the
        // type of its datum.
        TestDatum from(Array(c.element, 1), c.from), to(Array(c.element, dimensions)), inPlace(Array(c.element, dimensions));
        Sizes sizes = c.sizes;
        for (int32_t i = 0; i < 2; i++)  // the second call writes over the result of the first
            ASSERT_EQ(ReshapeArray(&m_map, c.element, &from.Handle(), &to.Handle(), 1, dimensions, sizes.data()), kNoErr);
        EXPECT_EQ(to.Digits(), Compact(c.to));
        // The source must come through both calls unchanged, as it is a copy that was asked for.
        EXPECT_EQ(from.Digits(), Compact(c.from));
        // Puts the block into the datum with the new dimensions. Left in from, the reshaped block
        // would be read as if it had one dimension.
        std::swap(inPlace.Handle(), from.Handle());
        ASSERT_EQ(ReshapeArray(&m_map, c.element, &inPlace.Handle(), &inPlace.Handle(), 1, dimensions, sizes.data()), kNoErr);
        EXPECT_EQ(inPlace.Digits(), Compact(c.to));
    }
}

// Reshapes in place and into another array, to more elements and to fewer. Each text stays once, and texts that are cut off are released.
TEST_F(ArrayEditTest, AThousandReshapesOfTextsLeaveNoneBehind)
{
    const auto countHandles = [] {
        // The predicate counts and then answers false, so the search accepts no handle and goes on
        // to the next.
        uint32_t count = 0;
        (void)FindHandle([&](UHandle) { return ++count, false; });
        return count;
    };
    // Handles that exist already are part of the base, so the checks below see only what this test
    // adds.
    const uint32_t handles = countHandles();
    {
        TestDatum texts(Array(kText, 1), "00000003" "0000000141" "0000000142" "0000000143"), others(Array(kText, 1));
        const uint32_t perArray = 1;
        for (int32_t i = 0; i < 1000; i++) {
            // The sizes go 3, 4, 5, 6, 7 and start again, so the three texts fit each time.
            // Elements behind them are empty and own no handle, which is why the expected count
            // doesn't depend on the size.
            Sizes sizes{3 + i % 5};
            // Each third round, beginning with the first, writes to the other array, and the
            // rounds between reshape in place.
            ASSERT_EQ(ReshapeArray(&m_map, kText, &texts.Handle(), i % 3 ? &texts.Handle() : &others.Handle(), 1, 1, sizes.data()), kNoErr);
            // A filled array accounts for four handles, its own block and three texts. More would
            // mean that texts replaced in others were left behind.
            const uint32_t inOthers = others.Handle() ? perArray + 3 : 0;
            ASSERT_EQ(countHandles(), handles + perArray + 3 + inOthers) << "after " << i + 1;
        }
        // The last round that writes here is i = 999, with 7 elements. Skipping the 8 digits of
        // the size leaves three texts of 10 digits each to compare.
        EXPECT_EQ(others.Digits().substr(8, 30), "000000014100000001420000000143");
    }
    // Both arrays are gone at this point, so the count must be back at its base.
    EXPECT_EQ(countHandles(), handles);
}

TEST_F(ArrayEditTest, ReshapingWithoutMemoryChangesNothing)
{
    TestDatum texts(Array(kFixedText, 1), "00000002" "0000000141" "0000000142"), to(Array(kFixedText, 1), "00000001" "0000000143");
    Sizes sizes{4};
    ForEachFailingAllocation([&] {
        const MgErr err = ReshapeArray(&m_map, kFixedText, &texts.Handle(), &to.Handle(), 1, 1, sizes.data());
        // The target lives on from one attempt to the next. A failed attempt must therefore leave
        // its single element in place, or the following one would start from a damaged array.
        EXPECT_EQ(to.Sizes()[0], err ? 1 : 4);
        // True tells the helper that this attempt got all the memory it needed.
        return !err;
    });
    EXPECT_EQ(to.Digits(), Compact("00000004" "0000000141" "0000000142" "0000000100" "0000000100"));
}

TEST_F(ArrayEditTest, ReshapesViews)
{
    DebugLines reports;
    TestDatum matrix(Array(kByte, 2), "00000003" "00000003" "010203040506070809"), row(Array(kByte, 1));
    // Describes the matrix column by column without copying it. Each dimension is a count and a
    // stride in bytes: the outer one moves 1 byte to the next column, the inner one 3 bytes to the
    // next row. The elements are thus read as 1, 4, 7, 2, 5, 8, 3, 6, 9. The data begin at byte 8,
    // behind two sizes.
    struct { uint8_t* data; StridedDimension dimensions[2]; } columns{*matrix.Handle() + 8, {{3, 1}, {3, 3}}};
    const auto* view = reinterpret_cast<SubArray*>(&columns);
    Sizes sizes{9};
    ASSERT_EQ(ReshapeSubArray(&m_map, kByte, view, &row.Handle(), 2, 1, sizes.data()), kNoErr);
    EXPECT_EQ(row.Digits(), Compact("00000009" "010407020508030609"));
    sizes = {2, 2};
    // Here the view points into the very block that receives the result. Writing 1, 4, 7, 2
    // directly would overwrite the 2 with the 4 before it was read.
    ASSERT_EQ(ReshapeSubArray(&m_map, kByte, view, &matrix.Handle(), 2, 2, sizes.data()), kNoErr);
    EXPECT_EQ(matrix.Digits(), Compact("00000002" "00000002" "01040702"));
    sizes = {0, 3};
    // With no elements wanted, a view without data is acceptable and nothing is reported. The
    // block keeps the 3 of its second size. A missing view, below, is an error and leaves one
    // line.
    columns.data = nullptr;
    ASSERT_EQ(ReshapeSubArray(&m_map, kByte, view, &matrix.Handle(), 2, 2, sizes.data()), kNoErr);
    EXPECT_EQ(matrix.Digits(), "0000000000000003");
    EXPECT_TRUE(reports.Take().empty());
    EXPECT_EQ(ReshapeSubArray(&m_map, kByte, nullptr, &matrix.Handle(), 2, 2, sizes.data()), kArgErr);
    EXPECT_EQ(reports.Take().size(), 1u);
}

TEST_F(ArrayEditTest, InsertsZeros)
{
    const char matrix[] = "00000003" "00000002" "010203040506";
    // An index equal to the size appends, and one beyond it is refused, as is a count of 0.
    // 0x20000000 more rows of 2 bytes would need over 0x40000000 bytes, and 3 + 0x7FFFFFFF no
    // longer fits the 32-bit size. After a refusal the array must be as it was.
    const struct {
        const char* name;
        const char* from;
        int32_t dimension, index, count;
        MgErr err;
        const char* to;
    } cases[] = {
        {"rows", matrix, 0, 1, 2, kNoErr, "00000005" "00000002" "01020000000003040506"},
        {"rows at the end", matrix, 0, 3, 1, kNoErr, "00000004" "00000002" "0102030405060000"},
        {"a column", matrix, 1, 1, 1, kNoErr, "00000003" "00000003" "010002030004050006"},
        {"beyond the end", matrix, 0, 4, 1, kArgErr, matrix},
        {"nothing", matrix, 0, 1, 0, kArgErr, matrix},
        {"too much", matrix, 0, 1, 0x20000000, kMemErr, matrix},
        {"more than a size holds", matrix, 0, 1, 0x7FFFFFFF, kMemErr, matrix},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        TestDatum array(Array(kByte, 2), c.from);
        // The numbers after the handle are the dimensions, the size of an element and the offset
        // of the first one, 8 bytes behind two sizes.
        EXPECT_EQ(InsertIntoArray(&array.Handle(), 2, 1, 8, c.dimension, c.index, c.count), c.err);
        EXPECT_EQ(array.Digits(), Compact(c.to));
    }
    TestDatum none(Array(kByte, 1));
    // An array without a block has size 0, so index 1 lies beyond its end, while index 0 creates
    // the block.
    EXPECT_EQ(InsertIntoArray(&none.Handle(), 1, 1, 4, 0, 1, 2), kArgErr);
    EXPECT_EQ(InsertIntoArray(&none.Handle(), 1, 1, 4, 0, 0, 2), kNoErr);
    EXPECT_EQ(none.Digits(), "000000020000");
}

// The array grows beyond the size from which data have a larger alignment than their numbers need.
TEST_F(ArrayEditTest, InsertsNumberByNumberBehindTheOthers)
{
    // The compiler pads the count to 8 bytes, which matches the offset passed to InsertIntoArray.
    struct Doubles { int32_t count; double items[1]; };
    // 131,071 numbers take 8 + 8 * 131,071 = 1,048,576 bytes, so the array passes that size with
    // the next one and still grows for some thousands of steps.
    constexpr int32_t kNumbers = 140'000;
#ifdef __SANITIZE_ADDRESS__  // its heap has no pages
    constexpr uint32_t kLargeAlignment = 16;
#else
    constexpr uint32_t kLargeAlignment = 4096;
#endif
    AutoDSHandle<Doubles**> array;
    for (int32_t i = 0; i < kNumbers; i++) {
        ASSERT_EQ(InsertIntoArray(reinterpret_cast<UHandle*>(array.Slot()), 1, 8, 8, 0, i, 1), kNoErr);
        Doubles* const now = *array.Get();
        // 127 numbers make exactly 1024 bytes and still get an alignment of 8; the 128th moves the
        // array to 16.
        const uint32_t size = 8 + 8 * (i + 1), alignment = size <= 1024 ? 8 : size <= 1'048'576 ? 16 : kLargeAlignment;
        ASSERT_TRUE(now->count == i + 1 && now->items[i] == 0 && reinterpret_cast<uintptr_t>(now->items) % alignment == 0) << i;
        ASSERT_EQ(DSGetHandleSize(array), size);
        // Values other than 0 show later whether each number survived the moves of the block.
        now->items[i] = i + 1;
    }
    const UHandle handle = reinterpret_cast<UHandle>(array.Get());
    for (int32_t i = 0; i < kNumbers; i++)
        ASSERT_EQ((*array.Get())->items[i], i + 1);
    // The array holds kNumbers elements, so kNumbers itself would still append, but one more is
    // out of range.
    EXPECT_EQ(InsertIntoArray(reinterpret_cast<UHandle*>(array.Slot()), 1, 8, 8, 0, kNumbers + 1, 1), kArgErr);
    EXPECT_EQ(InsertIntoArray(reinterpret_cast<UHandle*>(array.Slot()), 1, 8, 8, 0, 1, 1), kNoErr);
    // The block may move, but the handle that others hold must stay the same.
    EXPECT_EQ(reinterpret_cast<UHandle>(array.Get()), handle);
    const double* const items = (*array.Get())->items;
    EXPECT_EQ(std::vector<double>(items, items + 3), (std::vector<double>{1, 0, 2}));
    // The insertion at index 1 pushed the last number from kNumbers - 1 to kNumbers.
    EXPECT_EQ(items[kNumbers], kNumbers);
}

TEST_F(ArrayEditTest, InsertsNothingButZerosIntoMemoryThatWasUsedBefore)
{
    // The list is repeated so that the second half can receive memory which the first half left
    // full of 0xFF.
    for (const int32_t size : {1, 4, 8, 12, 1, 4, 8, 12}) {
        AutoDSHandle<UHandle> array;
        for (int32_t i = 0; i < 2000; i++) {
            ASSERT_EQ(InsertIntoArray(array.Slot(), 1, size, 8, 0, i, 1), kNoErr);
            uint8_t* const element = *array.Get() + 8 + i * size;
            ASSERT_EQ(std::count(element, element + size, 0), size) << i;
            std::fill_n(element, size, 0xFF);
        }
    }
}

TEST_F(ArrayEditTest, DeletesSlices)
{
    const char five[] = "00000005" "0102030405", matrix[] = "00000003" "00000004" "0102030405060708090A0B0C";
    // A range is clipped to the array: index -1 with length 3 covers -1, 0 and 1, so two elements
    // go. A range wholly outside deletes nothing and is no error. If the deleted part has one
    // dimension less than the array, it can hold only a single slice, so a length of 2 is refused.
    const struct {
        const char* name;
        const char* from;
        int32_t dimensions, deletedDimensions, dimension, index, length;
        MgErr err;
        const char *left, *deleted;
    } cases[] = {
        {"before the start", five, 1, 1, 0, -1, 3, kNoErr, "00000003" "030405", "00000002" "0102"},
        {"beyond the end", five, 1, 1, 0, 4, 5, kNoErr, "00000004" "01020304", "00000001" "05"},
        {"nothing there", five, 1, 1, 0, 5, 1, kNoErr, five, "00000000"},
        {"everything", five, 1, 1, 0, 0, 5, kNoErr, "00000000", five},
        {"column", matrix, 2, 1, 1, 1, 1, kNoErr, "00000003" "00000003" "010304050708090B0C", "00000003" "02060A"},
        {"rows", matrix, 2, 2, 0, 1, 2, kNoErr, "00000001" "00000004" "01020304", "00000002" "00000004" "05060708090A0B0C"},
        {"too many for one", matrix, 2, 1, 1, 1, 2, kArgErr, matrix, "00000000"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        TestDatum array(Array(kByte, c.dimensions), c.from), deleted(Array(kByte, c.deletedDimensions));
        // Source and target are the same handle, so the array is edited in place. The two numbers
        // of dimensions share one argument, the array's in the upper 16 bits: a matrix that gives
        // up a row passes 0x20001. Each offset is 4 bytes per size.
        EXPECT_EQ(DeleteFromArray(&array.Handle(), -1, &array.Handle(), c.dimensions << 16 | c.deletedDimensions, 1, 4 * c.dimensions, c.dimension,
                                  c.index, c.length, 4 * c.deletedDimensions, &deleted.Handle(), &m_map, -1),
                  c.err);
        EXPECT_EQ(array.Digits(), Compact(c.left));
        EXPECT_EQ(deleted.Digits(), Compact(c.deleted));
    }
}

TEST_F(ArrayEditTest, DeletesOneElementOrReleasesIt)
{
    TestDatum texts(Array(kText, 1), "00000003" "0000000141" "0000000142" "0000000143"), one(GetStringTD());
    const auto remove = [&](int32_t index, int32_t length, void* to) {
        // 0x10000 means one dimension for the array and none for the deleted part, so the
        // destination receives a bare element instead of an array.
        return DeleteFromArray(&texts.Handle(), kTexts, &texts.Handle(), 0x10000, 4, 4, 0, index, length, 0, to, &m_map, kTexts);
    };
    // A bare element needs a length of 1, and the refusal must leave the destination empty.
    EXPECT_EQ(remove(0, 0, one.Data()), kArgErr);
    EXPECT_FALSE(one.Handle());
    EXPECT_EQ(remove(1, 1, one.Data()), kNoErr);
    EXPECT_EQ(one.Digits(), "0000000142");
    EXPECT_EQ(remove(0, 1, nullptr), kNoErr);
    EXPECT_EQ(texts.Digits(), Compact("00000001" "0000000143"));
    // Removing the last element frees the block. The call after it then fails, while the deletion
    // of a slice outside an array succeeds.
    EXPECT_EQ(remove(0, 1, nullptr), kNoErr);
    EXPECT_FALSE(texts.Handle());
    EXPECT_EQ(remove(0, 1, nullptr), kArgErr);
}

TEST_F(ArrayEditTest, DeletingSeveralReleasesThemAll)
{
    // Declared first, so it is destroyed last, when texts has released what remained.
    const LeakCheck leaks(0);
    TestDatum texts(Array(kText, 1), "00000003" "0000000141" "0000000142" "0000000143");
    EXPECT_EQ(DeleteFromArray(&texts.Handle(), kTexts, &texts.Handle(), 0x10001, 4, 4, 0, 0, 2, 0, nullptr, &m_map, kTexts), kNoErr);
    EXPECT_EQ(texts.Digits(), Compact("00000001" "0000000143"));
}

TEST_F(ArrayEditTest, DeletingLeavesAFixedArrayItsBlock)
{
    TestDatum array(m_map.GetTME(kFixedBytes).GetTD(), "00000004" "01020304");
    EXPECT_EQ(DeleteFromArray(&array.Handle(), -1, &array.Handle(), 0x10001, 1, 4, 0, 1, 2, 0, nullptr, &m_map, kFixedBytes), kNoErr);
    // The type fixes the size at 4, so the size isn't lowered. The 4 moves up behind the 1, and
    // the two places that become free are zeroed.
    EXPECT_EQ(array.Digits(), Compact("00000004" "01040000"));
    // The type index can't be looked up without a map.
    EXPECT_EQ(DeleteFromArray(&array.Handle(), -1, &array.Handle(), 0x10001, 1, 4, 0, 1, 2, 0, nullptr, nullptr, kFixedBytes), kArgErr);
}

// The deleted part goes into an array without a block yet. The type is bounded, so the new block has room for the largest number.
TEST_F(ArrayEditTest, DeletesIntoABoundedArray)
{
    UHandle deleted = nullptr;
    // The second round finds the block of the first, made when one byte was deleted, and needs
    // room for three in it.
    for (const int32_t length : {1, 3}) {
        TestDatum array(m_map.GetTME(kFixedBytes).GetTD(), "00000004" "01020304");
        ASSERT_EQ(DeleteFromArray(&array.Handle(), -1, &array.Handle(), 0x10001, 1, 4, 0, 0, length, 4, &deleted, &m_map, kFixedBytes), kNoErr) << length;
        ASSERT_TRUE(deleted);
        EXPECT_EQ(reinterpret_cast<int32_t*>(*deleted)[0], length);
        // The bytes are numbered from 1, so the last one deleted equals the length.
        EXPECT_EQ((*deleted)[4 + length - 1], length);
    }
    DSDisposeHandle(deleted);
}

TEST_F(ArrayEditTest, ABoundedArrayOfDeletedElementsHoldsNothingElse)
{
    constexpr uint32_t kBlock = 4 + 4;
    const UHandle former = DSNewHandle(kBlock);  // the new block gets the memory of this one, which is full of other bytes
    std::fill_n(*former, kBlock, 0xEE);
    DSDisposeHandle(former);
    TestDatum array(m_map.GetTME(kFixedBytes).GetTD(), "00000004" "01020304");
    UHandle deleted = nullptr;
    ASSERT_EQ(DeleteFromArray(&array.Handle(), -1, &array.Handle(), 0x10001, 1, 4, 0, 0, 1, 4, &deleted, &m_map, kFixedBytes), kNoErr);
    ASSERT_EQ(DSGetHandleSize(deleted), kBlock);
    // One element lies at byte 4, which leaves bytes 5 to 7 of the 8 as padding.
    EXPECT_EQ(std::count(*deleted + 5, *deleted + kBlock, 0), 3) << "the padding of the deleted part isn't zero, and would be released as data";
    DSDisposeHandle(deleted);
}

// The type may fix only some of the sizes. The block always has room for what the sizes say.
TEST_F(ArrayEditTest, DeletingLeavesASizeThatTheTypeFixes)
{
    const char* const matrix = "00000003" "00000004" "010203040506070809101112";
    // If the size along the deleted dimension is fixed it stays, and zeros take the free places.
    // For rows these are at the end of the block. For columns each row closes up by itself, so 01
    // 02 03 04 becomes 01 03 04 00. Along the other dimension the size shrinks as usual.
    const struct { int32_t entry, dimension; const char* left; } cases[] = {
        {kFixedRows, 0, "00000003" "00000004" "010203040910111200000000"},
        {kFixedRows, 1, "00000003" "00000003" "010304050708091112"},
        {kFixedColumns, 0, "00000002" "00000004" "0102030409101112"},
        {kFixedColumns, 1, "00000003" "00000004" "010304000507080009111200"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.left);
        TestDatum array(m_map.GetTME(c.entry).GetTD(), matrix);
        EXPECT_EQ(DeleteFromArray(&array.Handle(), -1, &array.Handle(), 0x20002, 1, 8, c.dimension, 1, 1, 0, nullptr, &m_map, c.entry), kNoErr);
        EXPECT_EQ(array.Digits(), Compact(c.left));
        // Two digits stand for one byte, so the block must be exactly as large as its sizes
        // demand.
        EXPECT_EQ(DSGetHandleSize(array.Handle()), Compact(c.left).size() / 2);
    }
}

TEST_F(ArrayEditTest, CountsDeclaredElements)
{
    // One variable size makes the whole count variable, -1. The product is marked as fixed if both
    // sizes are, and is a plain 12 if only one of them is. 0x10000 * 0x10000 is 2 to the power of
    // 32 and can't be counted, which INT32_MIN reports.
    const struct { Sizes declared; int32_t count; } cases[] = {
        {{-1}, -1}, {{3, -1}, -1}, {{3, 4}, 12}, {{FixedSize(3), FixedSize(4)}, FixedSize(12)}, {{FixedSize(3), 4}, 12},
        {{0x10000, 0x10000}, INT32_MIN}, {{FixedSize(0)}, 0},
    };
    for (const auto& c : cases) {
        TDWArray array(c.declared.size(), GetuB());
        for (uint32_t i = 0; i < c.declared.size(); i++)
            ASSERT_EQ(array.SetDimSize(i, c.declared[i]), kNoErr);
        EXPECT_EQ(GetFixedArrayEltCount(array.View()), c.count);
    }
}
