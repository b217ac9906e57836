/*
 * Tests arrays from the description of their type to the bytes of their data. ArrayOf builds types
 * whose dimensions have any size, an upper limit or a fixed size, and these three kinds run
 * through the tests, because they decide how much memory an array has, what stays after a release
 * and which elements a read keeps. Many tests go through a table: TestDatum makes a datum from hex
 * digits, an operation works on it, and the resulting digits, sizes or errors are compared. Later
 * tests add large input, old booleans and failing allocations.
 */
#include "types/kinds/containers/TDArray.h"
#include "core/JQExcept.h"
#include "support/DebugLines.h"
#include "support/FailingMemory.h"
#include "types/core/descriptors/TDCompare.h"
#include "types/core/saved/TDFlatten.h"
#include "types/core/variants/TDJQVariant.h"
#include "types/core/descriptors/TDUtilities.h"
#include "types/kinds/containers/ArrayData.h"
#include "types/kinds/containers/TDBlock.h"
#include "types/kinds/numbers/TDBasicNumeric.h"
#include "types/kinds/numbers/TDBoolean.h"
#include "types/kinds/containers/TDCluster.h"
#include "types/kinds/texts/TDString.h"
#include "types/kinds/containers/TDSubArray.h"
#include "types/kinds/numbers/TDVoid.h"
#include "types/kinds/TestDatum.h"

// Each entry of sizes declares one dimension: kAny for any size, n for at most n elements,
// FixedSize(n) for exactly n.
static TDRArray ArrayOf(const std::vector<int32_t>& sizes, const TDR& element)
{
    TDWArray td(sizes.size(), element);
    for (uint32_t i = 0; i < sizes.size(); i++)
        EXPECT_EQ(td.SetDimSize(i, sizes[i]), kNoErr);
    return TDRArray(td);
}

static constexpr int32_t kAny = kVariableSize;
static constexpr const JqVariant* kNoVariant = nullptr;

TEST(TDArray, IsSavedWithItsDeclaredSizes)
{
    const AlignedTypes types;
    const TDR td = ArrayOf({3, FixedSize(5)}, GetiB());
    EXPECT_EQ(FlatRecord(td), Compact("0005 0001 00  0010 0040 0002 00000003 80000005 0000"));
    // A record with 0 dimensions reads as an array with one, whereas 0041, which is 65 dimensions,
    // is refused. So is the last record, whose element has index 7 although only two types are
    // there.
    const struct {
        const char* records;
        TDR td;
    } cases[] = {
        {"00000002 0005 0001 00  0010 0040 0002 00000003 80000005 0000  0001 0001", td},
        {"00000002 0005 0001 00  0008 0040 0000 0000  0001 0001", TDRArray(1, GetiB())},
        {"00000002 0005 0001 00  0008 0040 0041 0000  0001 0001", TDR()},
        {"00000002 0005 0001 00  000C 0040 0001 FFFFFFFF 0007  0001 0001", TDR()},
    };
    for (const auto& c : cases) {
        DebugLines lines;
        TDR read;
        EXPECT_EQ(UnFlattenOneType(JQDataOptions(kThisVersion), FlatHandle(c.records).h, &read, nullptr) == kNoErr, c.td.IsValid()) << c.records;
        EXPECT_EQ(read, c.td);
    }
}

TEST(TDArray, EqualContentIsOneObject)
{
    const AlignedTypes types;
    EXPECT_EQ(ArrayOf({3, 5}, GetiB()), ArrayOf({3, 5}, GetiB()));
    EXPECT_NE(ArrayOf({3, 5}, GetiB()), ArrayOf({5, 3}, GetiB()));
    EXPECT_NE(ArrayOf({3, 5}, GetiB()).GetTDImpPtr()->GetHashValue(), ArrayOf({5, 3}, GetiB()).GetTDImpPtr()->GetHashValue());
    EXPECT_NE(ArrayOf({3}, GetiB()), ArrayOf({3}, GetiW()));
    EXPECT_EQ(TDR(ArrayOf({3, 5}, GetiB()).CloneOrCheckOut()), ArrayOf({3, 5}, GetiB()));
    // Fewer dimensions sort first; with equally many, the smaller size does.
    EXPECT_LT(ArrayOf({3}, GetiB()).CompareForSorting(ArrayOf({3, 3}, GetiB())), 0);
    EXPECT_LT(ArrayOf({3, 3}, GetiB()).CompareForSorting(ArrayOf({3, 4}, GetiB())), 0);

    // Converts between an array and a view of the same shape.
    TDWArray column(1, GetiB(), "x");
    // The setter returns the former value: 0 the first time, 1 the second.
    EXPECT_EQ(column.SetColumnVector(true), 0);
    EXPECT_EQ(column.SetColumnVector(true), 1);
    const TDRSubArray view{TDRArrayBase(column)};
    EXPECT_TRUE(view.IsSubArrayOnly() && view.IsColumnVector());
    // The way from array to view and back has to end at the same shared object as the original,
    // with the column flag kept.
    EXPECT_EQ(TDRArray(static_cast<const TDRArrayBase&>(view)).GetTDImpPtr()->CheckIn(), column.CheckIn().GetTDImpPtr());
    EXPECT_FALSE(TDRArray(TDRArrayBase()));
}

TEST(TDArray, ComparesSizesAndElements)
{
    const AlignedTypes types;
    const TDR any = TDRArray(1, GetfD()), numbers = TDRArray(1, GetiL());
    // kDiffSmaller is added if the size on the left is less than the one on the right: 3 against 5
    // sets it, 5 against 3 doesn't. An array whose element type equals the other operand gets
    // kDiffElementMatch, unless the flags exclude it.
    const struct {
        TDR a, b;
        int32_t flags;
        uint32_t result;
    } cases[] = {
        {any, TDRArray(2, GetfD()), 0, kDiffDims},
        {any, ArrayOf({FixedSize(4)}, GetfD()), 0, kDiffSizes},
        {any, ArrayOf({FixedSize(4)}, GetfD()), kCmpAnySizes, 0},
        {ArrayOf({FixedSize(3)}, GetfD()), ArrayOf({FixedSize(5)}, GetfD()), 0, kDiffSizes | kDiffSmaller},
        {ArrayOf({FixedSize(3)}, GetfD()), ArrayOf({FixedSize(5)}, GetfD()), kCmpNoSmallerSizes, kDiffSizes},
        {ArrayOf({5}, GetfD()), ArrayOf({3}, GetfD()), 0, kDiffSizes},
        {ArrayOf({3}, GetfD()), ArrayOf({5}, GetfD()), 0, kDiffSizes | kDiffSmaller},
        {any, GetStringTD(), 0, kDiffType},
        {any, TDRSubArray(1, GetfD()), 0, kDiffSizes},
        {TDRArray(1, numbers), numbers, 0, kDiffType | kDiffElementMatch},
        {TDRArray(1, numbers), numbers, kCmpNoElementMatch, kDiffType},
        {any, TDRCluster(TDWCluster(nullptr) << GetfD() << GetfD()), kCmpStandIns, kDiffConvert},
        {any, TDRCluster(TDWCluster(nullptr) << GetfD()), 0, kDiffType},
    };
    for (const auto& c : cases)
        EXPECT_EQ(c.a.CmpTD(c.b, c.flags), c.result) << &c - cases;
}

// Comparing each level with each other one would take for ever.
TEST(TDArray, ComparesArraysOfAnyDepth)
{
    const auto nested = [](TDR td, int32_t levels) {
        while (levels--)
            td = TDRArray(1, td);
        return td;
    };
    for (const int32_t flags : {0, int32_t(kCmpConvertible | kCmpStandIns)}) {
        // Both pairs have different types at the core and the deeper array on the left, so 90
        // against 50 levels must give the same answer as 3 against 2.
        const uint32_t difference = nested(GetiL(), 3).CmpTD(nested(GetStringTD(), 2), flags);
        EXPECT_TRUE(difference & kDiffType);
        EXPECT_EQ(nested(GetiL(), 90).CmpTD(nested(GetStringTD(), 50), flags), difference);
    }
    EXPECT_TRUE(nested(GetiL(), 3).CmpTD(nested(GetiL(), 2), 0) & kDiffElementMatch);
}

TEST(ArrayData, CountsElements)
{
    // Without dimensions there is one element, as the product of nothing is 1. A 0 makes the count
    // 0 even beside -1. Counts above 0x3FFFFFFF overflow, so 1 << 30 is already too large. Packed
    // booleans start a new 16-bit word in each row: 3 rows of 17 take 3 * 2 = 6 words.
    struct {
        std::vector<int32_t> sizes;
        int32_t count, overflow, words;
    } cases[] = {
        {{}, 1, 0, 1},       {{0, 70000}, 0, 0, 0},  {{65536, 32768}, 0, 1, 65536 * 2048}, {{3, 17}, 51, 0, 6},
        {{-1}, 0, 1, 0},     {{-1, 0}, 0, 0, 0},     {{1 << 30}, 0, 1, 1 << 26},           {{0x3FFFFFFF}, 0x3FFFFFFF, 0, 1 << 26},
        {{1 << 15, 1 << 14, 0}, 0, 0, 0},
    };
    for (const auto& c : cases) {
        // Starts at neither 0 nor 1, so that a call which forgets to write it is noticed.
        int32_t overflow = 5;
        EXPECT_EQ(NArrayElts(c.sizes.size(), c.sizes.data(), &overflow), c.count);
        EXPECT_EQ(overflow, c.overflow);
        EXPECT_EQ(NPackedBoolWords(c.sizes.size(), c.sizes.data(), nullptr), c.words);
        std::vector<StridedDimension> dimensions;
        for (const int32_t size : c.sizes)
            dimensions.push_back({size, 4});
        EXPECT_EQ(NSubArrayElts(c.sizes.size(), dimensions.data(), &overflow), c.count);
    }
    EXPECT_EQ(AbsBitLength(0), 0);
    EXPECT_EQ(AbsBitLength(-1), 1);
    // The absolute value is 2 to the power of 31, which needs 32 bits.
    EXPECT_EQ(AbsBitLength(INT32_MIN), 32);
}

TEST(TDArray, DefaultsHaveRoomForWhatIsBoundedOrFixed)
{
    const AlignedTypes types;
    // The block starts with one size of 4 bytes for each dimension. Three doubles take 8 + 24
    // bytes because 4 bytes of padding follow the size. With a limit of 4, the room is there from
    // the start although the count is 0. A fixed dimension beside kAny still needs a block of 8
    // bytes, to store its size 3.
    const struct {
        std::vector<int32_t> declared;
        TDR element;
        int32_t size;  // size of the block, or -1 if there is none
        std::vector<int32_t> sizes;
    } cases[] = {
        {{kAny}, GetiL(), -1, {}},
        {{FixedSize(2), FixedSize(3)}, GetiL(), 8 + 24, {2, 3}},
        {{FixedSize(3)}, GetfD(), 8 + 24, {3}},
        {{4}, GetiW(), 4 + 8, {0}},
        {{kAny, FixedSize(3)}, GetiW(), 8, {0, 3}},
        {{0}, GetiW(), -1, {}},
    };
    for (const auto& c : cases) {
        const TDR td = ArrayOf(c.declared, c.element);
        TestDatum datum(td);
        // The second round checks that a reset gives the same block and sizes as a new datum.
        for (int32_t again = 0; again < 2; again++) {
            ASSERT_EQ(datum.Handle() ? int32_t(DSGetHandleSize(datum.Handle())) : -1, c.size);
            for (uint32_t i = 0; i < c.sizes.size(); i++)
                EXPECT_EQ(datum.Sizes()[i], c.sizes[i]);
            ASSERT_EQ(td.ResetToDefaultData(datum.Data()), kNoErr);
        }
    }
    TestDatum texts(ArrayOf({FixedSize(2)}, GetStringTD()), "00000002 00000001 61 00000001 62");
    ASSERT_EQ(ArrayOf({FixedSize(2)}, GetStringTD()).ResetToDefaultData(texts.Data()), kNoErr);
    EXPECT_EQ(texts.Digits(), Compact("00000002 00000000 00000000"));

    DebugLines lines;
    UHandle none = nullptr;
    EXPECT_EQ(ArrayOf({4}, GetiW()).ResetToDefaultData(&none), kArgErr);
    // 2^28 elements of 4 bytes are 2^30 bytes, which is refused; in the next line the limits
    // multiply to 2^40.
    EXPECT_EQ(ArrayOf({FixedSize(1 << 28)}, GetiL()).InflateDefData(&none, kForNewDatum, kClearsFirst), kMemErr);
    EXPECT_EQ(ArrayOf({1 << 20, 1 << 20}, GetiB()).InflateDefData(&none, kForNewDatum, kClearsFirst), kMemErr);
    EXPECT_EQ(none, nullptr);
}

TEST(TDArray, ReleasesWhatItHolds)
{
    const AlignedTypes types;
    const char* const texts = "00000002 00000002 6162 00000001 63";
    // released counts bytes: 4 + 2 for "ab", 4 + 1 for "c", and 4 + 2 * 4 for a block with two
    // handles. Without dispose, an array of any size shrinks to its 4-byte count and gives back 8.
    // A limit of 3 means a block of 4 + 3 * 4 = 16, which stays whole unless disposed of. A fixed
    // size keeps its count of 2, with empty texts.
    const struct {
        int32_t declared, dispose, released;
        const char* left;
    } cases[] = {
        {kAny, 1, 6 + 5 + 12, "00000000"},
        {kAny, 0, 6 + 5 + 8, "00000000"},
        {3, 1, 6 + 5 + 16, "00000000"},
        {3, 0, 6 + 5, "00000000"},
        {FixedSize(2), 0, 6 + 5, "00000002 00000000 00000000"},
    };
    for (const auto& c : cases) {
        const TDR td = ArrayOf({c.declared}, GetStringTD());
        TestDatum datum(td, texts);
        EXPECT_EQ(td.DeflateDatum(datum.Data(), c.dispose), c.released) << c.declared;
        EXPECT_EQ(datum.Handle() == nullptr, bool(c.dispose));
        EXPECT_EQ(datum.Digits(), Compact(c.left));
    }
    const TDR td = ArrayOf({kAny}, GetStringTD());
    TestDatum datum(td, texts);
    // The two pointers enclose the handle itself. With 1 as the last argument nothing is released;
    // with 0, the 4 bytes of the handle count as well.
    EXPECT_EQ(td.ShrinkData(datum.Data(), &datum.Handle() + 1, 1), 0);
    EXPECT_EQ(td.ShrinkData(datum.Data(), &datum.Handle() + 1, 0), 6 + 5 + 12 + 4);
    EXPECT_EQ(datum.Handle(), nullptr);
}

// Released texts are written as empty ones, even if the type fixes their length.
TEST(TDArray, ReleasedTextsAreMeasuredAsTheyAreWritten)
{
    const AlignedTypes types;
    const TDR exact = TDRString(nullptr, FixedSize(3)), row = TDRRepeatedBlock(TDWRepeatedBlock(2, exact, nullptr));
    for (const TDR& td : {TDR(ArrayOf({FixedSize(2)}, exact)), TDR(ArrayOf({FixedSize(1)}, row)), row}) {
        TestDatum datum(td);
        const size_t whole = datum.Digits().size();
        EXPECT_EQ(FlatSizeTDR(td, datum.Data(), kThisVersion), int32_t(whole / 2));
        // A fixed array that isn't disposed of keeps its elements, with released texts inside,
        // which is the state to be measured.
        td.DeflateDatum(datum.Data(), td.IsRepeatedBlock());
        EXPECT_LT(datum.Digits().size(), whole);
        EXPECT_EQ(FlatSizeTDR(td, datum.Data(), kThisVersion), int32_t(datum.Digits().size() / 2));
    }
}

TEST(ArrayData, ResizingKeepsAndReleasesElements)
{
    const AlignedTypes types;
    const TDRArray numbers(1, GetiL()), texts(1, GetStringTD());
    TestDatum datum(numbers, "00000003 00000001 00000002 00000003");
    ASSERT_EQ(numbers.SetArraySize(&datum.Handle(), 5), kNoErr);
    EXPECT_EQ(datum.Sizes()[0], 3);  // the caller has to set the size itself
    ASSERT_EQ(numbers.SetArraySize(&datum.Handle(), 3), kNoErr);
    ASSERT_EQ(Set1DArraySizeFromTDR(GetiL(), &datum.Handle(), 5), kNoErr);
    EXPECT_EQ(datum.Digits(), Compact("00000005 00000001 00000002 00000003 00000000 00000000"));
    // An existing block shrinks to its count of 4 bytes; it doesn't become null.
    ASSERT_EQ(Set1DArraySizeFromTDR(GetiL(), &datum.Handle(), 0), kNoErr);
    EXPECT_EQ(DSGetHandleSize(datum.Handle()), 4u);

    TestDatum strings(texts, "00000004 00000001 61 00000001 62 00000001 63 00000000");
    // Remembers the handle of "b", to check after the cut to one element that its memory was
    // released.
    const UHandle cut = reinterpret_cast<UHandle*>(texts.GetFirstEltPtr(strings.Handle()))[1];
    ASSERT_EQ(Set1DArraySizeFromTDR(GetStringTD(), &strings.Handle(), 1), kNoErr);
    EXPECT_EQ(DSCheckHandle(cut), kHandleErr);
    EXPECT_EQ(strings.Digits(), Compact("00000001 00000001 61"));

    // Elements with a fixed size have their room from the beginning.
    UHandle bounded = nullptr;
    const TDR pairs = TDRCluster(TDWCluster(nullptr) << GetiL() << ArrayOf({FixedSize(2)}, GetiL()));
    ASSERT_EQ(Set1DArraySizeFromTDR(pairs, &bounded, 2), kNoErr);
    EXPECT_EQ(FlatData(TDRArray(1, pairs), &bounded, 1), Compact("00000002  00000000 00000002 00000000 00000000  00000000 00000002 00000000 00000000"));
    TDRArray(1, pairs).DeflateDatum(&bounded, true);

    DebugLines lines;
    UHandle none = nullptr;
    int32_t two[] = {2};
    int32_t* count = two;
    // 0x08000000 doubles would be 2^30 bytes.
    EXPECT_EQ(SetArraySizeFromTDR(GetfD(), 1, &none, 0x08000000, 0), kMemErr);
    // The function wants the type of the element, and refuses an array type or an invalid one in
    // its place.
    EXPECT_EQ(SetArraySizeFromTDR(numbers, 1, &none, 1, 0), kArgErr);
    EXPECT_EQ(SetArraySizeFromTDR(TDR(), 1, &none, 1, 0), kArgErr);
    // No elements need no block, so the null handle stays.
    EXPECT_EQ(SetArraySizeFromTDR(GetiB(), 1, &none, 0, 0), kNoErr);
    EXPECT_EQ(none, nullptr);
    EXPECT_EQ(TDRVectorResize(GetiB(), &none, &count), kNoErr);
    EXPECT_EQ(DSGetHandleSize(none), 6u);
    DSDisposeHandle(none);
}

TEST(TDArray, Verifies)
{
    const AlignedTypes types;
    DebugLines lines;
    // Four numbers fill a block of 4 + 4 * 4 = 20 bytes. A stored count of 5 would need 24, so the
    // handle is bad; a count of 3 fits the block but not a type with FixedSize(4).
    const struct {
        int32_t declared;
        int32_t problems;
        int32_t size;  // the size that is stored for the dimension
    } cases[] = {{kAny, 0, 4}, {kAny, kArrayBadHandle, 5}, {kAny, kArrayBadHandle, -1}, {FixedSize(4), 0, 4}, {FixedSize(4), kArrayWrongCount, 3}, {4, kArrayNotBounded, 4}};
    for (const auto& c : cases) {
        const TDR td = ArrayOf({c.declared}, GetiL());
        TestDatum datum(td, "00000004 00000001 00000002 00000003 00000004");
        datum.Sizes()[0] = c.size;
        EXPECT_EQ(td.VerifyData(datum.Data(), nullptr), c.problems) << c.size;
        // Restores the true count before the datum is destroyed.
        datum.Sizes()[0] = 4;
    }
    // These zeroed pointers lie on the stack, not in a block of the memory manager, which the
    // check has to notice.
    void* notHandle[2] = {};
    void* array = notHandle;
    EXPECT_EQ(TDRArray(1, GetiL()).VerifyData(&array, nullptr), kArrayBadHandle);
}

TEST(TDArray, FlattensSizesAndElements)
{
    const AlignedTypes types;
    const TDR pair = TDRCluster(TDWCluster(nullptr) << GetiB() << GetiL());
    // The sizes of all dimensions come first, then the elements row by row. In the old version,
    // booleans are bits of 16-bit words, from the highest down: 17 of them (00000011) take two
    // words, and 2 rows of 3 take a word each, A000 for 1, 0, 1 and 4000 for 0, 1, 0.
    const struct {
        TDR td;
        const char* digits;
        uint32_t version = kThisVersion;
    } cases[] = {
        {TDRArray(2, GetiL()), "00000000 00000000"},
        {TDRArray(2, GetiL()), "00000003 00000000"},
        {TDRArray(1, GetiW()), "00000003 0001 0002 0003"},
        {TDRArray(1, GetfD()), "00000001 3FF0000000000000"},
        {TDRArray(2, pair), "00000001 00000002  01 00000002  03 00000004"},
        {TDRArray(1, GetStringTD()), "00000002 00000001 61 00000000"},
        {TDRArray(1, TDRArray(1, GetiB())), "00000002 00000001 05 00000002 0607"},
        {ArrayOf({FixedSize(3)}, GetiB()), "00000003 010203"},
        {ArrayOf({3}, GetiB()), "00000002 0102"},
        {TDRArray(1, GetBoolTD()), "00000003 010001"},
        {TDRArray(1, GetBoolTD()), "00000011 A000 8000", kLastBooleanU16Version},
        {TDRArray(2, GetBoolTD()), "00000002 00000003 A000 4000", kLastBooleanU16Version},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.digits);
        TestDatum datum(c.td);
        const std::string bytes = BytesOf(c.digits);
        // The second round passes null, which skips the data but must consume as many bytes.
        for (int32_t* data : {static_cast<int32_t*>(datum.Data()), static_cast<int32_t*>(nullptr)}) {
            MemInputBuf buffer(bytes.data(), bytes.size());
            JQDataReader reader(&buffer, c.version, nullptr, GetNonSwappingEndianizer(), 0);
            EXPECT_EQ(reader.ReadData(c.td, data, 1), int32_t(bytes.size()));
            EXPECT_EQ(reader.GetError(), kNoErr);
        }
        EXPECT_EQ(datum.Digits(c.version), Compact(c.digits));
        EXPECT_EQ(FlatSizeTDR(c.td, datum.Data(), c.version), int32_t(bytes.size()));
        EXPECT_EQ(c.td.IsFlatDataFixedSize(), TDRArray(c.td).GetDimSize(0) < kAny);
    }
    // Without data, the flat size is that of a default datum: 4 + 3 * 2 = 10 bytes for three
    // words, and just the count for an array of any size.
    EXPECT_EQ(FlatSizeTDR(ArrayOf({FixedSize(3)}, GetiW()), nullptr, kThisVersion), 10);
    EXPECT_EQ(FlatSizeTDR(ArrayOf({kAny}, GetiW()), nullptr, kThisVersion), 4);
    EXPECT_EQ(FlatSizeTDR(ArrayOf({FixedSize(2), FixedSize(17)}, GetBoolTD()), nullptr, 0x04502003), 16);  // each row takes two words
}

// Elements that don't fit are skipped, so that the next datum is found.
TEST(TDArray, BoundedAndFixedArraysTakeWhatFits)
{
    const AlignedTypes types;
    // Each dimension is cut on its own: of 3 rows with 3 bytes, a 2 by 2 array keeps 01 02 and 04
    // 05, so 03 has to be skipped between the rows. What a fixed array doesn't find in the input
    // is filled with zeros. The word A800 holds 1, 0, 1, 0, 1, and the first three stay.
    const struct {
        std::vector<int32_t> declared;
        const char *flat, *read;
        TDR element = GetiB();
        uint32_t version = kThisVersion;
    } cases[] = {
        {{3}, "00000005 0102030405", "00000003 010203"},
        {{FixedSize(4)}, "00000002 0102", "00000004 01020000"},
        {{FixedSize(2), 2}, "00000003 00000003 010203 040506 070809", "00000002 00000002 0102 0405"},
        {{3, FixedSize(2)}, "00000001 00000003 010203", "00000001 00000002 0102"},
        {{FixedSize(2)}, "00000003 00000001 61 00000001 62 00000001 63", "00000002 00000001 61 00000001 62", GetStringTD()},
        {{3}, "00000005 A800", "00000003 010001", GetBoolTD(), kLastBooleanU16Version},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.flat);
        const TDR td = ArrayOf(c.declared, c.element);
        TestDatum datum(td);
        const std::string bytes = BytesOf(c.flat);
        MemInputBuf buffer(bytes.data(), bytes.size());
        JQDataReader reader(&buffer, c.version, nullptr, GetNonSwappingEndianizer(), 0);
        EXPECT_EQ(reader.ReadData(td, datum.Data(), 1), int32_t(bytes.size()));
        EXPECT_EQ(reader.GetError(), kNoErr);
        EXPECT_EQ(datum.Digits(), Compact(c.read));
    }
    const TDR td = ArrayOf({3}, GetiB());
    // A limit of 3 promises 4 + 3 = 7 bytes. The one element in the input would fit into 6, but
    // the block is refused all the same.
    UHandle tooSmall = DSNewHClr(6);
    EXPECT_EQ(ReadFlatData(td, "00000001 01", &tooSmall, 1), kMemErr);
    DSDisposeHandle(tooSmall);

    // If the caller asks for it, the array is read with its actual size. It is still released completely.
    const TDR texts = ArrayOf({3}, GetStringTD());
    const std::string bytes = BytesOf("00000001 00000001 61");
    MemInputBuf buffer(bytes.data(), bytes.size());
    JQDataReader reader(&buffer, kThisVersion, nullptr, GetNonSwappingEndianizer(), kReadAnySize);
    UHandle any = nullptr;
    reader.ReadData(texts, &any, 1);
    EXPECT_EQ(DSGetHandleSize(any), 8u);
    EXPECT_EQ(texts.DeflateDatum(&any, true), 5 + 8);
}

// A table may have columns without rows. Its sizes are kept, too.
TEST(TDArray, KeepsItsSizesWithoutElements)
{
    const AlignedTypes types;
    // emptied is what remains after a release without disposal: fixed sizes stay, the others
    // become 0. So 0 by 2 keeps its 2 if that is fixed, and loses it if the type only sets a limit
    // of 3.
    const struct {
        std::vector<int32_t> declared;
        const char *flat, *emptied;
        int32_t problems;
    } cases[] = {
        {{FixedSize(2), FixedSize(0)}, "00000002 00000000", "00000002 00000000", kArrayIsSound},
        {{2, 0}, "00000002 00000000", "00000000 00000000", kArrayNotBounded},
        {{kVariableSize, FixedSize(2)}, "00000000 00000002", "00000000 00000002", kArrayIsSound},
        {{0, 3}, "00000000 00000002", "00000000 00000000", kArrayNotBounded},
        {{FixedSize(3), 4}, "00000003 00000000", "00000003 00000000", kArrayNotBounded | kArrayWrongCount},
    };
    DebugLines lines;
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        // The same arrays are also wrapped in another one, since the inner sizes must survive as
        // part of an element.
        const TDR td = ArrayOf(c.declared, GetStringTD()), several = TDRArray(1, td);
        const std::string flat = std::string("00000001") + c.flat;
        TestDatum read(several, flat.c_str()), copy(several), converted(several), one(td, c.flat);
        EXPECT_EQ(read.Digits(), Compact(flat.c_str()));
        EXPECT_EQ(several.CopyData(read.Data(), copy.Data(), nullptr, 0), kNoErr);
        EXPECT_EQ(copy.Digits(), read.Digits());
        EXPECT_EQ(several.CopyDataConvert(several, read.Data(), converted.Data(), 0), kNoErr);
        EXPECT_EQ(converted.Digits(), read.Digits());
        EXPECT_EQ(td.VerifyData(one.Data(), nullptr), c.problems);
        td.DeflateDatum(one.Data(), false);
        EXPECT_EQ(one.Digits(), Compact(c.emptied));
    }
}

TEST(TDArray, DamagedSizesCostNothing)
{
    const AlignedTypes types;
    // A count far beyond the input is refused, and no block is left: 00030D40 stands for 200000
    // numbers, yet 4 bytes follow. Two sizes of 00010000 multiply to 2^32, and a negative size is
    // refused even next to 0. If the input ends within the size, or just two bytes too early, the
    // error is kCorruptErr.
    const struct {
        TDR td;
        const char* flat;
        MgErr err;
    } cases[] = {
        {TDRArray(1, GetiL()), "00030D40 00000001", kFlattenedDataErr},
        {TDRArray(1, GetStringTD()), "30000000 00000000", kFlattenedDataErr},
        {TDRArray(1, TDRString(nullptr, 1000000)), "00001000 00000000", kFlattenedDataErr},
        {TDRArray(2, GetiB()), "FFFFFFFF FFFFFFFF 00", kFlattenedDataErr},
        {TDRArray(2, GetiB()), "FFFFFFFF 00000000", kFlattenedDataErr},
        {TDRArray(2, GetiB()), "00010000 00010000", kFlattenedDataErr},
        {TDRArray(1, GetiB()), "000000", kCorruptErr},
        {TDRArray(1, GetiB()), "00000004 0102", kCorruptErr},
    };
    for (const auto& c : cases) {
        TestDatum datum(c.td);
        EXPECT_EQ(ReadFlatData(c.td, c.flat, datum.Data(), 1), c.err) << c.flat;
        EXPECT_TRUE(!datum.Handle() || c.err == kCorruptErr);
        EXPECT_EQ(c.td.VerifyData(datum.Data(), nullptr), 0);
    }
}

// The data may end in the middle of an element. Each element in the array must still have all the memory that its type promises.
TEST(TDArray, DataThatEndEarlyLeaveWholeElementsOrNone)
{
    const AlignedTypes types;
    const TDR text = TDRString(nullptr, 4), exact = TDRString(nullptr, FixedSize(2));
    // Mixes members with different promises: a text with room for 4, two texts of exactly 2, up to
    // two texts with room for 4, and a variant.
    const TDR cluster = TDRCluster(TDWCluster(nullptr) << GetuB() << text << ArrayOf({FixedSize(2)}, exact) << ArrayOf({2}, text) << GetJqVariantTD());
    const std::string element = "07 00000002 6162" "00000002 00000002 6364 00000002 6566" "00000001 00000001 67" + FlatData(GetJqVariantTD(), &kNoVariant, 1);
    // The repeated block writes no count of its own, so its two elements follow the outer count
    // directly.
    const struct {
        TDR td;
        std::string flat;
    } cases[] = {
        {TDRArray(1, cluster), "00000002" + element + element},
        {TDRArray(1, TDRArray(1, cluster)), "00000002 00000001" + element + "00000001" + element},
        {ArrayOf({FixedSize(2)}, TDRArray(1, cluster)), "00000002 00000001" + element + "00000001" + element},
        {TDRArray(1, TDRRepeatedBlock(TDWRepeatedBlock(2, cluster, nullptr))), "00000001" + element + element},
    };
    for (const auto& c : cases) {
        const std::string whole = Compact(c.flat.c_str());
        // Two digits are a byte, so the input is cut after every byte, from nothing to the whole,
        // and only the whole may succeed.
        for (size_t length = 0; length <= whole.size(); length += 2) {
            SCOPED_TRACE(length);
            TestDatum datum(c.td), copy(c.td);
            EXPECT_EQ(ReadFlatData(c.td, whole.substr(0, length).c_str(), datum.Data(), 1) == kNoErr, length == whole.size());
            const std::string left = datum.Digits();
            EXPECT_EQ(FlatSizeTDR(c.td, datum.Data(), kThisVersion), int32_t(left.size() / 2));
            EXPECT_EQ(c.td.CopyData(datum.Data(), copy.Data(), nullptr, 0), kNoErr);
            EXPECT_EQ(copy.Digits(), left);
            // Reading the whole into the remains shows that their texts and arrays still have
            // their full room.
            EXPECT_EQ(ReadFlatData(c.td, whole.c_str(), datum.Data(), 1), kNoErr);
            EXPECT_EQ(datum.Digits(), whole);
        }
    }
}

// In memory, the elements are aligned, and take nearly twice as much room as in the input.
TEST(TDArray, LargeArraysNeedMoreRoomThanTheirInput)
{
    constexpr uint32_t kCount = 4500000;
    const AlignedTypes types;
    const TDR type = TDRArray(1, TDRCluster(TDWCluster(nullptr) << GetiB() << GetfD()));
    // An element takes 1 + 8 = 9 bytes here but 16 in memory, where the double is aligned to 8:
    // 40.5 MB of input become 72 MB.
    std::string flat(4 + 9 * kCount, '\0');
    // These bytes are kCount in hex, 4500000, and must change along with it.
    flat.replace(0, 4, BytesOf("0044AA20"));
    TestDatum datum(type);
    MemInputBuf buffer(flat.data(), flat.size());
    JQDataReader reader(&buffer, kThisVersion, nullptr, GetNonSwappingEndianizer(), 0);
    reader.ReadData(type, datum.Data(), 1);
    EXPECT_EQ(reader.GetError(), kNoErr);
    EXPECT_EQ(datum.Sizes()[0], int32_t(kCount));
}

TEST(TDArray, NothingTakesNoBytes)
{
    const AlignedTypes types;
    const TDR td = TDRArray(1, GetVoidTD());
    TestDatum datum(td);
    // The same count is refused for texts in DamagedSizesCostNothing. Here it is right, because an
    // element without data asks nothing of the input.
    EXPECT_EQ(ReadFlatData(td, "30000000", datum.Data(), 1), kNoErr);
    EXPECT_EQ(FlatData(td, datum.Data(), 1), "30000000");
}

TEST(TDArray, CopiesAreDeep)
{
    const AlignedTypes types;
    const TDR pair = TDRCluster(TDWCluster(nullptr) << GetStringTD() << GetiB());
    // The former content has more elements, fewer or as many, so the copy has to release or add
    // some before it matches the source.
    const struct {
        TDR td;
        const char *source, *former;
    } cases[] = {
        {TDRArray(2, GetfS()), "00000001 00000002 3F800000 40000000", "00000000 00000000"},
        {TDRArray(2, GetfS()), "00000000 00000002", "00000001 00000001 3F800000"},
        {TDRArray(1, GetStringTD()), "00000002 00000001 61 00000001 62", "00000003 00000001 7A 00000001 7A 00000001 7A"},
        {TDRArray(1, pair), "00000001 00000001 61 05", "00000000"},
        {TDRArray(1, pair), "00000000", "00000001 00000001 61 05"},
        {ArrayOf({3}, GetiB()), "00000002 0102", "00000003 070809"},
        {ArrayOf({FixedSize(2)}, GetStringTD()), "00000002 00000001 61 00000000", "00000002 00000001 62 00000001 63"},
    };
    for (const auto& c : cases) {
        TestDatum source(c.td, c.source), copy(c.td, c.former);
        EXPECT_EQ(c.td.CopyData(source.Data(), copy.Data(), nullptr, 0), kNoErr);
        EXPECT_EQ(copy.Digits(), source.Digits());
        // Source and copy must not share a block. If the copy has none, the address of copy stands
        // in, so that two null handles don't count as shared.
        EXPECT_NE(copy.Handle() ? copy.Handle() : UHandle(&copy), source.Handle());
        ASSERT_EQ(c.td.ResetToDefaultData(source.Data()), kNoErr);
        EXPECT_EQ(copy.Digits(), Compact(c.source));
    }
    const TDR fixed = ArrayOf({FixedSize(4)}, GetiB());
    TestDatum source(fixed);
    UHandle tooSmall = DSNewHClr(6);
    // The fixed array needs 4 + 4 = 8 bytes, so a block of 6 is refused both as destination and as
    // source.
    EXPECT_EQ(fixed.CopyData(source.Data(), &tooSmall, nullptr, 0), kMemErr);
    EXPECT_EQ(fixed.CopyData(&tooSmall, source.Data(), nullptr, 0), kMemErr);
    DSDisposeHandle(tooSmall);
}

TEST(TDArray, CopiesOfOldBooleansArePacked)
{
    const AlignedTypes types;
    const TDR booleans = TDRArray(2, GetBoolTD());
    const TDR old(CloneWithOtherBooleans(*booleans.GetTDImpPtr())->CheckIn());
    TestDatum source(booleans, "00000002 00000003 010001 000100"), back(booleans);
    UHandle packed = nullptr;
    ASSERT_EQ(booleans.CopyData(source.Data(), &packed, nullptr, kCopyToBooleanU16), kNoErr);
    EXPECT_EQ(DigitsOf(*packed, DSGetHandleSize(packed)), Compact("00000002 00000003 A000 4000"));
    EXPECT_EQ(old.VerifyData(&packed, nullptr), 0);
    // With the type of the packed form as the source, the same flag unpacks: A000 4000 become
    // 010001 000100 again.
    ASSERT_EQ(old.CopyData(&packed, back.Data(), nullptr, kCopyToBooleanU16), kNoErr);
    EXPECT_EQ(back.Digits(), source.Digits());
    // The handle is cleared too, because the next copy takes packed as its destination again.
    DSDisposeHandleAndClear(&packed);

    // In a cluster, each boolean takes a word of its own.
    const TDR records = TDRArray(1, TDRCluster(TDWCluster(nullptr) << GetiB() << GetBoolTD()));
    TestDatum record(records, "00000002 0501 0600");
    ASSERT_EQ(records.CopyData(record.Data(), &packed, nullptr, kCopyToBooleanU16), kNoErr);
    // A byte of padding follows 05, so that the word for the boolean is aligned; true is 8000.
    EXPECT_EQ(DigitsOf(*packed, DSGetHandleSize(packed)), Compact("00000002 0500 8000 0600 0000"));
    DSDisposeHandle(packed);
}

TEST(TDArray, SurvivesFailingAllocations)
{
    const AlignedTypes types;
    const TDR td = TDRArray(1, TDRCluster(TDWCluster(nullptr) << GetStringTD() << ArrayOf({FixedSize(2)}, GetStringTD())));
    const char* const flat = "00000002  00000001 61 00000002 00000001 62 00000000  00000000 00000002 00000000 00000001 63";
    TestDatum source(td, flat);
    DebugLines lines;
    ForEachFailingAllocation([&] {
        UHandle copy = nullptr, read = nullptr;
        MgErr err = CodeOf([&] { return td.CopyData(source.Data(), &copy, nullptr, 0); });
        if (!err)
            err = CodeOf([&] { return ReadFlatData(td, flat, &read, 1); });
        // Both may be incomplete or still null at this point, and must be releasable in each of
        // these states.
        td.DeflateDatum(&copy, true);
        td.DeflateDatum(&read, true);
        return err == kNoErr;
    });
}
