/*
 * Checks views of array elements and the conversions between arrays and views. A view is a record
 * with the address of its first element and a size and a stride in bytes for each dimension, and
 * it owns none of the elements. The tests lay such records over arrays held by a TestDatum, which
 * has to outlive them, and compare the flat data as hexadecimal digits. Variable arrays take over
 * the sizes of their source, while fixed sizes are cut or filled up.
 */
#include "types/kinds/containers/TDSubArray.h"
#include "support/DebugLines.h"
#include "types/kinds/containers/ArrayData.h"
#include "types/kinds/numbers/TDBasicNumeric.h"
#include "types/kinds/numbers/TDBoolean.h"
#include "types/kinds/texts/TDString.h"
#include "types/kinds/TestDatum.h"
#include "types/kinds/TestTarget.h"
#include <algorithm>

struct View {
    void* data;
    std::vector<StridedDimension> dims;
};

// Returns the record of a view in the form that compiled code makes.
static std::vector<uint32_t> Record(const View& view)
{
    std::vector<uint32_t> record = {uint32_t(uintptr_t(view.data))};
    for (const StridedDimension& dimension : view.dims)
        record.insert(record.end(), {uint32_t(dimension.size), uint32_t(dimension.stride)});
    return record;
}

TEST(TDSubArray, IsWrittenLikeAnArray)
{
    const AlignedTypes types;
    const TDRArray words(2, GetiW()), texts(1, GetStringTD()), booleans(2, GetBoolTD());
    TestDatum word(words, "00000003 00000004  0001 0002 0003 0004  0005 0006 0007 0008  0009 000A 000B 000C");
    TestDatum text(texts, "00000003 00000001 61 00000001 62 00000001 63");
    TestDatum boolean(booleans, "00000002 00000003 010101 000100");
    const auto first = [](const TDRArray& td, TestDatum& datum) { return static_cast<uint8_t*>(td.GetFirstEltPtr(datum.Handle())); };
    // The words have 2 bytes and the rows 4 of them, so the next row is 8 bytes further on. The
    // column starts at byte 2 and picks 0002, 0006 and 000A. A view without an address is written
    // as empty. So is the one with 65536 * 65536 elements, as their number doesn't fit into 32
    // bits, and it leaves a message. The old booleans are packed by row: 1 1 becomes C000 and 1 0
    // becomes 8000.
    const struct {
        TDR element;
        View view;
        const char* digits;
        uint32_t version = kThisVersion;
    } cases[] = {
        {GetiW(), {first(words, word) + 2, {{3, 8}}}, "00000003 0002 0006 000A"},                             // a column
        {GetiW(), {first(words, word) + 8, {{2, 8}, {4, 2}}}, "00000002 00000004 0005 0006 0007 0008 0009 000A 000B 000C"},
        {GetiW(), {first(words, word), {{2, 8}, {2, 4}}}, "00000002 00000002 0001 0003 0005 0007"},
        {GetiW(), {nullptr, {{2, 8}}}, "00000000"},
        {GetiW(), {first(words, word), {{65536, 8}, {65536, 4}}}, "00000000 00000000"},
        {GetStringTD(), {first(texts, text) + 4, {{2, 4}}}, "00000002 00000001 62 00000001 63"},
        {GetStringTD(), {first(texts, text), {{2, 8}}}, "00000002 00000001 61 00000001 63"},
        {GetBoolTD(), {first(booleans, boolean) + 1, {{2, 3}, {2, 1}}}, "00000002 00000002 C000 8000", kLastBooleanU16Version},
    };
    for (const auto& c : cases) {
        DebugLines lines;
        const TDRSubArray td(c.view.dims.size(), c.element);
        const std::vector<uint32_t> record = Record(c.view);
        EXPECT_EQ(FlatData(td, record.data(), 1, c.version), Compact(c.digits));
        // The size is in bytes, and each byte has two digits.
        EXPECT_EQ(FlatSizeTDR(td, record.data(), c.version) * 2, int32_t(Compact(c.digits).size()));
        EXPECT_EQ(lines.Take().size(), c.view.dims[0].size == 65536 ? 1u : 0u);
        uint32_t copy[5] = {};
        // Copies the record and not the elements, so the copy refers to the same address.
        EXPECT_EQ(td.CopyData(record.data(), copy, nullptr, 0), kNoErr);
        EXPECT_TRUE(std::equal(record.begin(), record.end(), copy));
        // A view can be written but not read back, since it has no storage for elements that
        // arrive.
        EXPECT_EQ(ReadFlatData(td, c.digits, copy, 1), kArgErr);
    }
}

TEST(TDSubArray, LaysItsRecordOutForATarget)
{
    const AlignedTypes types;
    TestTarget wide{8, 0, 8}, narrow{4, 0, 4};
    const TDRSubArray td(2, GetiB());
    const struct {
        TestTarget* target;
        // With 4-byte fields the size is 4 + 2 * 8 = 20 and the second dimension starts at 4 + 8 =
        // 12. With 8-byte fields it is 8 + 2 * 16 = 40, and the second dimension starts at 8 + 16
        // = 24.
        int32_t size, alignment, sizeOffset, strideOffset;  // offsets of the second dimension's size and stride
    } cases[] = {{nullptr, 20, 4, 12, 16}, {&narrow, 20, 4, 12, 16}, {&wide, 8 + 32, 8, 24, 32}};
    for (const auto& c : cases) {
        EXPECT_EQ(td.DataSize(c.target), c.size);
        EXPECT_EQ(td.GetTDImpPtr()->GetAlignment(c.target), c.alignment);
        EXPECT_EQ(td.GetDataPtrOffset(c.target), 0);
        EXPECT_EQ(td.GetDimSizeOffset(1, c.target), c.sizeOffset);
        EXPECT_EQ(td.GetStrideOffset(1, c.target), c.strideOffset);
    }
    DebugLines lines;
    // Dimensions count from 0, so 2 is one too many. The result is 0, which is also a valid offset
    // elsewhere, and only the message tells the difference.
    EXPECT_EQ(td.GetStrideOffset(2), 0);
    EXPECT_EQ(lines.Take(), (std::vector<DebugLine>{{kDWarn, " Invalid dimension "}}));
}

// Makes an array type whose dimensions all have fixed sizes, given from the outermost to the
// innermost.
static TDRArray FixedArray(std::initializer_list<int32_t> sizes, const TDR& element)
{
    TDWArray td(sizes.size(), element);
    uint32_t i = 0;
    for (const int32_t size : sizes)
        EXPECT_EQ(td.SetDimSize(i++, FixedSize(size)), kNoErr);
    return TDRArray(td);
}

TEST(ArrayConversion, ArraysConvertElementByElement)
{
    const AlignedTypes types;
    const TDR numbers = TDRArray(1, GetiB()), table = TDRArray(2, GetiB());
    // A variable array is resized to its source, even to 0 by 2. A fixed one keeps its size: 01FF
    // becomes 0001 FFFF 0000 in three places and 0001 in one. Cutting and filling work by
    // dimension, so 1 by 3 into 2 by 2 gives 0102 and a row of zeros. The sevens show that old
    // content is overwritten. If the number of dimensions differs or the target is no array, the
    // target stays as it was.
    const struct {
        TDR from, to;
        const char *source, *former, *result;
        MgErr err = kNoErr;
    } cases[] = {
        {numbers, TDRArray(1, GetfS()), "00000002 01FF", "00000001 00000000", "00000002 3F800000 BF800000"},
        {numbers, numbers, "00000002 01FF", "00000000", "00000002 01FF"},
        {numbers, numbers, "00000000", "00000002 01FF", "00000000"},
        {table, TDRArray(2, GetiW()), "00000000 00000002", "00000001 00000001 0009", "00000000 00000002"},
        {numbers, FixedArray({3}, GetiW()), "00000002 01FF", "00000003 0007 0007 0007", "00000003 0001 FFFF 0000"},
        {numbers, FixedArray({1}, GetiW()), "00000002 01FF", "00000001 0007", "00000001 0001"},
        {numbers, FixedArray({2}, GetiB()), "00000000", "00000002 0707", "00000002 0000"},
        {table, FixedArray({2, 2}, GetiB()), "00000001 00000003 010203", "00000002 00000002 07070707", "00000002 00000002 01020000"},
        {TDRArray(1, GetStringTD()), FixedArray({2}, GetStringTD()), "00000001 00000001 61", "00000002 00000000 00000001 62", "00000002 00000001 61 00000000"},
        {numbers, table, "00000002 01FF", "00000001 00000001 07", "00000001 00000001 07", kArgErr},
        {numbers, GetiB(), "00000002 01FF", "07", "07", kArgErr},
    };
    for (const auto& c : cases) {
        DebugLines lines;
        TestDatum from(c.from, c.source), to(c.to, c.former);
        EXPECT_EQ(c.from.CopyDataConvert(c.to, from.Data(), to.Data(), 0), c.err) << c.result;
        EXPECT_EQ(to.Digits(), Compact(c.result));
        EXPECT_EQ(lines.Take().size(), c.err ? 1u : 0u);
    }
}

TEST(ArrayConversion, ViewsShareElements)
{
    const AlignedTypes types;
    const TDRArray table(2, GetiB());
    const TDRSubArray viewTD(2, GetiB());
    TestDatum datum(table, "00000002 00000003 010203 040506");
    uint32_t view[5], again[5];
    ASSERT_EQ(table.CopyDataConvert(viewTD, datum.Data(), view, 0), kNoErr);
    EXPECT_EQ(FlatData(viewTD, view, 1), datum.Digits());
    // The view points into the array itself, so it is valid only as long as the array's elements
    // stay where they are.
    EXPECT_EQ(view[0], uint32_t(uintptr_t(table.GetFirstEltPtr(datum.Handle()))));
    ASSERT_EQ(viewTD.CopyDataConvert(viewTD, view, again, 0), kNoErr);
    EXPECT_TRUE(std::equal(view, view + 5, again));

    DebugLines lines;
    TDWSubArray larger(viewTD.CloneOrCheckOut());
    // A view can't be filled up like an array, because there is no element behind the third column
    // that it could refer to. Asking for 4 columns is therefore an error.
    ASSERT_EQ(larger.SetDimSize(1, FixedSize(4)), kNoErr);
    EXPECT_EQ(table.CopyDataConvert(larger.View(), datum.Data(), view, 0), kArgErr);
    EXPECT_EQ(lines.Take(), (std::vector<DebugLine>{{kDWarn, "CopyArrayToSubArray dim=4 dimsrc=3"}}));
    // Fewer columns are possible. The view keeps the row stride of 3 bytes, so it shows 01 02 and
    // 04 05 and passes over 03 and 06.
    ASSERT_EQ(larger.SetDimSize(1, 2), kNoErr);
    EXPECT_EQ(table.CopyDataConvert(larger.View(), datum.Data(), view, 0), kNoErr);
    EXPECT_EQ(FlatData(viewTD, view, 1), Compact("00000002 00000002 0102 0405"));
    // The elements would need a conversion, but a view can only refer to them as they are.
    EXPECT_EQ(table.CopyDataConvert(TDRSubArray(2, GetfD()), datum.Data(), view, 0), kArgErr);

    // An array without a handle is a valid empty one and gives a view with no address and no
    // sizes.
    UHandle none = nullptr;
    EXPECT_EQ(table.CopyDataConvert(viewTD, &none, view, 0), kNoErr);
    EXPECT_EQ(std::count(view, view + 5, 0u), 5);
}

// The view may refer to a part of the very array that it is copied to.
TEST(ArrayConversion, AViewMayLookAtItsDestination)
{
    const AlignedTypes types;
    const TDRArray texts(1, GetStringTD());
    const TDRSubArray viewTD(1, GetStringTD());
    // The steps are in bytes, 4 for each string handle. The last case runs backwards: element 0
    // comes from place 2 and element 1 from place 1, so place 0 is overwritten while the source
    // still lies in the same array.
    for (const auto& [first, stride, result] : {std::tuple(1, 4, "00000002 00000001 62 00000001 63"), std::tuple(0, 8, "00000002 00000001 61 00000001 63"),
                                                std::tuple(2, -4, "00000002 00000001 63 00000001 62")}) {
        TestDatum datum(texts, "00000003 00000001 61 00000001 62 00000001 63");
        const UHandle handle = datum.Handle();
        const std::vector<uint32_t> view = Record({static_cast<uint8_t*>(texts.GetFirstEltPtr(handle)) + 4 * first, {{2, stride}}});
        EXPECT_EQ(viewTD.CopyDataConvert(texts, view.data(), datum.Data(), 0), kNoErr);
        EXPECT_EQ(datum.Digits(), Compact(result));
        // The array is changed in its own handle, so that others who hold the handle still find
        // it.
        EXPECT_EQ(datum.Handle(), handle);
    }
}

TEST(ArrayConversion, FixedSizesAreFilledFromEitherKind)
{
    const AlignedTypes types;
    const TDRArray table(2, GetiW()), doubles(2, GetfS());
    // The sizes of the destination stay, also when they are 0. From 2 by 2 into 1 by 3, the first
    // row gives 1 2 and a zero, and the second row is dropped.
    const struct {
        TDRArray td;
        const char *source, *former, *result;
    } cases[] = {
        {table, "00000002 00000003 0001 0002 0003 0004 0005 0006", "00000003 00000003 0007 0007 0007 0007 0007 0007 0007 0007 0007",
         "00000003 00000003 0001 0002 0003 0004 0005 0006 0000 0000 0000"},
        {table, "00000002 00000002 0001 0002 0003 0004", "00000001 00000003 0007 0007 0007", "00000001 00000003 0001 0002 0000"},
        {doubles, "00000001 00000002 0001 0002", "00000001 00000002 00000000 00000000", "00000001 00000002 3F800000 40000000"},
        {table, "00000000 00000000", "00000001 00000002 0007 0007", "00000001 00000002 0000 0000"},
        {table, "00000001 00000001 0001", "00000000 00000000", "00000000 00000000"},
    };
    for (const auto& c : cases) {
        TestDatum source(table, c.source), array(c.td, c.former), elements(c.td, c.former);
        // The types are passed with the destination first, but the data with the source first.
        EXPECT_EQ(CopyFixedSizeArrayData(c.td, table, source.Data(), array.Data()), kNoErr);
        EXPECT_EQ(array.Digits(), Compact(c.result));

        // Does the same with views of both arrays.
        const TDRSubArray fromTD(2, GetiW()), toTD(2, c.td.GetEltTD());
        uint32_t from[5], to[5];
        ASSERT_EQ(table.CopyDataConvert(fromTD, source.Data(), from, 0), kNoErr);
        ASSERT_EQ(c.td.CopyDataConvert(toTD, elements.Data(), to, 0), kNoErr);
        EXPECT_EQ(CopyFixedSizeArrayData(toTD, fromTD, from, to), kNoErr);
        // The result is read from the array, as the copy through the view has written into its
        // elements.
        EXPECT_EQ(elements.Digits(), Compact(c.result));
    }
    TestDatum datum(table);
    // Both arrays need the same number of dimensions, and the source data must not be null.
    EXPECT_EQ(CopyFixedSizeArrayData(TDRArray(1, GetiW()), table, datum.Data(), datum.Data()), kArgErr);
    EXPECT_EQ(CopyFixedSizeArrayData(table, table, nullptr, datum.Data()), kArgErr);
}

TEST(ArrayData, ReachesElements)
{
    const AlignedTypes types;
    const TDRArray td(2, GetfD());
    TestDatum datum(td, "00000002 00000003 0000000000000000 3FF0000000000000 4000000000000000 4008000000000000 4010000000000000 4014000000000000");
    const int32_t indices[] = {1, 2};
    // A row has 3 numbers of 8 bytes. The element at 1, 2 is therefore 24 + 2 * 8 = 40 bytes
    // behind the first one, where the 5 is stored.
    EXPECT_EQ(GetDimStride(td, *datum.Handle(), 0), 24);
    EXPECT_EQ(GetEltOffset(td, datum.Handle(), indices), 40);
    EXPECT_EQ(*reinterpret_cast<double*>(GetEltPtr(td, datum.Handle(), indices)), 5);
    const std::vector<uint32_t> view = Record({td.GetFirstEltPtr(datum.Handle()), {{2, 24}, {3, 8}}});
    const auto* const record = reinterpret_cast<const SubArray*>(view.data());
    EXPECT_EQ(GetSubArrayEltPtr(record, indices, 2), GetEltPtr(td, datum.Handle(), indices));
    EXPECT_TRUE(IsContiguousSubArray(record->dimensions, 2, 8));
    // With both dimensions the rows of 3 * 8 bytes join without gaps. Taken alone, the first
    // dimension steps 24 bytes for elements of 8.
    EXPECT_FALSE(IsContiguousSubArray(record->dimensions, 1, 8));
}
