/*
 * Exercises clusters, whose data are fields placed one after another with padding, while their
 * flattened form has no gaps. The tests check the layout for several targets, then send data
 * through flattening, byte swapping, copying, conversion and release, comparing results as
 * hexadecimal digits. ClusterOf builds the types, and TestDatum holds data made from digits. Types
 * can nest and share fields, so layouts are checked inside other clusters as well, up to the point
 * where a size no longer fits in memory. Each test keeps an AlignedTypes alive, since the expected
 * offsets depend on it.
 */
#include "types/kinds/containers/TDCluster.h"
#include "support/DebugLines.h"
#include "types/core/descriptors/ReleaseData.h"
#include "types/core/descriptors/TDCompare.h"
#include "types/core/descriptors/TDTraverse.h"
#include "types/kinds/containers/TDArray.h"
#include "types/kinds/containers/TDBlock.h"
#include "types/kinds/numbers/TDBasicNumeric.h"
#include "types/kinds/numbers/TDBoolean.h"
#include "types/kinds/containers/TDPtr.h"
#include "types/kinds/measurement/TDMeasureData.h"
#include "types/kinds/texts/TDString.h"
#include "types/kinds/TestDatum.h"
#include "types/kinds/TestTarget.h"

// Appends the fields to a writable cluster in the given order, which decides their offsets, and
// returns the read-only form.
static TDRCluster ClusterOf(std::initializer_list<TDR> fields, const char* label = nullptr)
{
    TDWCluster td(label);
    for (const TDR& field : fields)
        td << field;
    return TDRCluster(td);
}

TEST(TDCluster, PlacesFieldsAtTheirAlignment)
{
    const AlignedTypes types;
    const TDRCluster inner = ClusterOf({GetiB(), GetiL()});
    TestTarget packed{1, 0, 4}, wide{4, 0, 8}, special{8, 1, 4};
    // A null target means the current platform. The size is rounded up to the cluster's alignment:
    // a byte, a long and a word end at 8 + 2 = 10 and take 12 bytes, but end at 7 without any
    // padding when the largest alignment is 1.
    struct {
        TDRCluster td;
        ITargetPlatformAlignment* target;
        std::vector<int32_t> offsets;
        int32_t size, alignment;
    } cases[] = {
        {ClusterOf({}), nullptr, {}, 0, 1},
        {ClusterOf({GetiB(), GetiL(), GetiW()}), nullptr, {0, 4, 8}, 12, 4},
        {ClusterOf({GetiB(), GetiL(), GetiW()}), &packed, {0, 1, 5}, 7, 1},
        {ClusterOf({GetiB(), GetfD(), GetiB()}), nullptr, {0, 8, 16}, 24, 8},
        {ClusterOf({GetiB(), GetfD(), GetiB()}), &wide, {0, 4, 12}, 16, 4},
        {ClusterOf({GetiB(), GetiB()}), &special, {0, 1}, 8, 8},
        {ClusterOf({GetiB(), inner, GetiB()}), nullptr, {0, 4, 12}, 16, 4},
    };
    for (const auto& c : cases) {
        for (uint32_t i = 0; i < c.offsets.size(); i++)
            EXPECT_EQ(c.td.GetEltOffset(i, c.target), c.offsets[i]);
        // An index just past the last field gives 0 rather than the end of the data, so it can't
        // be used to find the size.
        EXPECT_EQ(c.td.GetEltOffset(c.offsets.size(), c.target), 0);
        // The second round must agree with the first, whether the answer is computed again or was
        // kept.
        for (int32_t again = 0; again < 2; again++) {
            EXPECT_EQ(c.td.DataSize(c.target), c.size);
            EXPECT_EQ(c.td.GetTDImpPtr()->GetAlignment(c.target), c.alignment);
        }
    }
    // The inner cluster counts as well as its two fields, so together with the last byte there are
    // 4.
    EXPECT_EQ(ClusterOf({inner, GetiB()}).GetNumEltsRecursive(), 4u);
    DebugLines lines;
    EXPECT_EQ(ClusterOf({GetiB(), TDRInt32("x")}).GetEltOffsetByName("x"), 4);
    // A missing name gives 0, which is also the offset of a first field. The warning is what tells
    // the two apart, and the successful search before it reports nothing.
    EXPECT_EQ(inner.GetEltOffsetByName("x"), 0);
    EXPECT_EQ(lines.Take(), (std::vector<DebugLine>{{kDWarn, "Could not find x to get the offset!"}}));
}

// The layout changes with each change of the cluster, also of an element inside of another one.
TEST(TDCluster, WritableClustersKeepNoAnswers)
{
    const AlignedTypes types;
    TDWCluster td(nullptr);
    td << GetiB() << (TDWCluster(nullptr) << GetiB());
    EXPECT_EQ(td.View().DataSize(), 2);
    EXPECT_EQ(td.View().DataShapeOne(), 0);
    // The outer cluster has two fields, so the test for one field finds the inner cluster. It is
    // changed in place during the traversal, without telling the outer one.
    td.Traverse(
        [](TDW& visited, void*, bool& replaced) -> TDTraverseValue {
            const bool isInner = visited.IsClust() && TDWCluster(visited).GetNumElts() == 1;
            return isInner ? TDWCluster(visited).AppendEltTD(GetStringTD()) : kTDTraverseOn;
        },
        nullptr, TDWShouldRecurse_Always);
    // The sizes asked for above must not be reused. The inner cluster now starts at 4 and its text
    // handle at 8, which makes 12 bytes instead of 2.
    EXPECT_EQ(td.View().DataSize(), 12);
    EXPECT_NE(td.View().DataShapeOne(), 0);
}

TEST(TDCluster, FlattensFieldsWithoutGaps)
{
    const AlignedTypes types;
    struct {
        TDRCluster td;
        const char* digits;
    } cases[] = {
        {ClusterOf({}), ""},
        {ClusterOf({GetiL()}), "00000001"},
        {ClusterOf({GetiL(), GetuL()}), "00000001 FFFFFFFE"},
        {ClusterOf({GetiB(), GetiL(), GetiW()}), "01 00000002 0003"},
        {ClusterOf({GetStringTD(), ClusterOf({GetiB(), GetiW()}), GetStringTD()}), "00000002 6162 01 0002 00000000"},
    };
    for (const auto& c : cases) {
        // Two data follow each other, in both byte orders.
        for (const Endianizer* order : {GetNonSwappingEndianizer(), GetSwappingEndianizer()}) {
            TestDatum one(c.td, c.digits);
            const std::string flat = FlatData(c.td, one.Data(), 1, kThisVersion, order);
            // The expected digits are written in the order that doesn't swap, so the swapped form
            // is checked by reading it back instead.
            EXPECT_TRUE(order->IsSwapping() || flat == Compact(c.digits)) << flat;
            // A cluster of the type taken twice provides memory for two data in a row, at the
            // distance the readers and writers use.
            const TDR both = ClusterOf({c.td, c.td});
            TestDatum two(both);
            int32_t used = 0;
            EXPECT_EQ(ReadFlatData(c.td, (flat + flat).c_str(), two.Data(), 2, order, &used), kNoErr);
            // The text has two digits for each byte, so two data take as many bytes as one has
            // digits. For a byte, a long and a word that is 2 * 7 = 14.
            EXPECT_EQ(used, int32_t(flat.size()));
            EXPECT_EQ(FlatData(c.td, two.Data(), 2, kThisVersion, order), flat + flat);
            // Without a destination the data are skipped, but the count of bytes used must be the
            // same, so that a caller can go on behind them.
            EXPECT_EQ(ReadFlatData(c.td, (flat + flat).c_str(), nullptr, 2, order, &used), kNoErr);
            EXPECT_EQ(used, int32_t(flat.size()));
        }
        TestDatum datum(c.td, c.digits);
        JQDataWriter writer(nullptr, kThisVersion, GetNonSwappingEndianizer());
        EXPECT_EQ(c.td.FlatDataSize(&writer, datum.Data()), int32_t(BytesOf(c.digits).size()));
        // In these cases the flattened size is fixed exactly when no field holds a text.
        EXPECT_EQ(c.td.IsFlatDataFixedSize(), !c.td.DataShapeOne());
    }
    TestDatum cut(cases[3].td);
    // The long after the first byte has 3 of its 4 bytes, so reading must fail instead of filling
    // up the rest.
    EXPECT_EQ(ReadFlatData(cases[3].td, "01 000000", cut.Data(), 1), kCorruptErr);
}

// Each number is turned around by itself, whatever is next to it. Texts stay the same.
TEST(TDCluster, TurnsNumbersAroundInTheOtherOrder)
{
    const AlignedTypes types;
    TDWCluster many(nullptr);  // so many fields that the engine doesn't list their places
    std::string digits, reversed;
    // This makes 120 fields. A round takes 7 bytes when flattened but 8 in memory, because the
    // word is moved to an even offset.
    for (int32_t i = 0; i < 40; i++) {
        many << GetiB() << GetiW() << GetiL();
        digits += "01" "0203" "04050607";
        reversed += "01" "0302" "07060504";
    }
    // The complex number is turned around as two separate floats, while the time is reversed
    // across all its 16 bytes. Of a text, just the length is swapped.
    const struct {
        const char* name;
        TDRCluster td;
        std::string digits, reversed;
    } cases[] = {
        {"with a gap", ClusterOf({GetiB(), GetiL(), GetiW()}), "01" "00000203" "0004", "01" "03020000" "0400"},
        {"complex", ClusterOf({GetcS(), GetBoolTD(), ClusterOf({GetiW(), GetfD()})}), "3F800000" "40000000" "01" "0102" "3FF8000000000000",
         "0000803F" "00000040" "01" "0201" "000000000000F83F"},
        {"a time", ClusterOf({GetAbsTimeTD(), GetiW()}), "0102030405060708" "090A0B0C0D0E0F10" "0001", "100F0E0D0C0B0A09" "0807060504030201" "0100"},
        {"a text", ClusterOf({GetiL(), GetStringTD(), GetiW(), GetuW(), GetuB()}), "00000001" "00000002" "6162" "0304" "0506" "07",
         "01000000" "02000000" "6162" "0403" "0605" "07"},
        {"many", TDRCluster(many), digits, reversed},
        {"many inside", ClusterOf({GetiW(), TDRCluster(many)}), "0102" + digits, "0201" + reversed},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        const std::string digits = c.digits + c.digits, reversed = c.reversed + c.reversed;
        // Dividing by 4 gives twice the size in 8-byte words: a size of 12 gives 4 words, 32 bytes
        // for the 24 needed. The words start at zero, so text handles are null before the first
        // read.
        std::vector<uint64_t> data(c.td.DataSize() / 4 + 1), back(data.size());  // room for two data
        // The data go in unswapped and out swapped, then in swapped and out unswapped. An error in
        // one direction can't be hidden by the same error in the other.
        EXPECT_EQ(ReadFlatData(c.td, digits.c_str(), data.data(), 2), kNoErr);
        EXPECT_EQ(FlatData(c.td, data.data(), 2, kThisVersion, GetSwappingEndianizer()), reversed);
        EXPECT_EQ(ReadFlatData(c.td, reversed.c_str(), back.data(), 2, GetSwappingEndianizer()), kNoErr);
        EXPECT_EQ(FlatData(c.td, back.data(), 2), digits);
        (void)ReleaseData(c.td, data.data(), 2);
        (void)ReleaseData(c.td, back.data(), 2);
    }
}

TEST(TDCluster, CopiesAndResetsWhatFieldsHold)
{
    const AlignedTypes types;
    const TDRCluster td = ClusterOf({GetiB(), GetStringTD(), ClusterOf({GetStringTD()})});
    // The destination already holds a text and another number, so copying has to replace old
    // contents and not just fill empty fields.
    TestDatum source(td, "01 00000002 6162 00000001 63"), copy(td, "09 00000001 7A 00000000");
    ASSERT_EQ(td.CopyData(source.Data(), copy.Data(), nullptr, 0), kNoErr);
    EXPECT_EQ(copy.Digits(), source.Digits());
    EXPECT_EQ(td.VerifyData(copy.Data(), nullptr), 0);
    // Resetting the source must not change the copy, which holds texts of its own.
    ASSERT_EQ(td.ResetToDefaultData(source.Data()), kNoErr);
    EXPECT_EQ(source.Digits(), Compact("00 00000000 00000000"));
    EXPECT_EQ(copy.Digits(), Compact("01 00000002 6162 00000001 63"));
    // Each released text counts its 4-byte length too: "ab" gives 6 and "c" gives 5.
    EXPECT_EQ(td.DeflateDatum(copy.Data(), true), 6 + 5);

    DebugLines lines;
    uint8_t noHandle[16] = {};
    auto& string = *static_cast<void**>(td.GetEltDataPtr(1, copy.Data()));
    // A pointer to an ordinary array is not a valid handle, which the check must notice and report
    // together with the offset of the field.
    string = noHandle;
    EXPECT_EQ(td.VerifyData(copy.Data(), nullptr), kBadStringData);
    // The array is declared after the datum and is gone before it, so the pointer must be removed
    // before the datum ends.
    string = nullptr;
    const std::vector<DebugLine> reported = lines.Take();
    ASSERT_FALSE(reported.empty());
    // The address in the message changes from run to run, so the text is compared before and after
    // it. Offset 4 is the text's place behind the byte and its padding.
    EXPECT_TRUE(reported.back().text.starts_with("##VerifyData err 0x00000400 at type=0x0050, data=0x"));
    EXPECT_TRUE(reported.back().text.ends_with(", eltOffset=0x00000004"));
}

TEST(TDCluster, CopiesIntoTheLayoutOfTheOtherBooleans)
{
    const AlignedTypes types;
    const TDRCluster td = ClusterOf({GetBoolTD(), GetiB(), GetBoolTD()});
    TestDatum source(td, "01 07 01");
    // A 16-bit boolean moves the fields: in the source they lie at 0, 1 and 2, here at 0, 2 and 4.
    uint16_t old[3] = {1, 1, 1};  // a boolean, a byte with its padding, and a boolean
    ASSERT_EQ(td.CopyData(source.Data(), old, nullptr, kCopyToBooleanU16), kNoErr);
    EXPECT_EQ(old[0], 0x8000);
    // The other half of this word is padding, whose value isn't checked.
    EXPECT_EQ(old[1] >> 8, 7);
    EXPECT_EQ(old[2], 0x8000);
    const TDR oldTD(CloneWithOtherBooleans(*td.GetTDImpPtr())->CheckIn());
    TestDatum back(td);
    old[2] = 0;
    // The same flag works in the opposite direction when the source type has the 16-bit booleans:
    // 0x8000 becomes 1 and 0 stays 0.
    ASSERT_EQ(oldTD.CopyData(old, back.Data(), nullptr, kCopyToBooleanU16), kNoErr);
    EXPECT_EQ(back.Digits(), "010700");
}

// Null stands for a conversion that reports nothing; otherwise exactly one warning is expected.
static std::vector<DebugLine> Reported(const char* text)
{
    return text ? std::vector<DebugLine>{{kDWarn, text}} : std::vector<DebugLine>{};
}

TEST(TDCluster, ConvertsFieldByField)
{
    const AlignedTypes types;
    const TDR numbers = TDRArray(1, GetiW());
    // The former contents are there to be replaced on success or kept on failure. A cluster also
    // converts to an array of one dimension, which gets one element for each field: 1, 2.0 and 3
    // become three words. With kConvertNoArrays the number is converted but the array in the
    // destination stays empty.
    struct {
        TDR from, to;
        const char *source, *former, *result;
        int32_t flags;
        MgErr err;
        const char* report;
    } cases[] = {
        {ClusterOf({GetiB(), GetfD()}), ClusterOf({GetiL(), GetiW()}), "FF 4008000000000000", "00000000 0000", "FFFFFFFF 0003", 0, kNoErr, nullptr},
        {ClusterOf({GetiB(), numbers}), ClusterOf({GetiW(), numbers}), "05 00000001 0007", "0000 00000000", "0005 00000001 0007", 0, kNoErr, nullptr},
        {ClusterOf({GetiB(), numbers}), ClusterOf({GetiW(), numbers}), "05 00000001 0007", "0000 00000000", "0005 00000000", kConvertNoArrays, kNoErr, nullptr},
        {ClusterOf({GetiB(), GetfD(), GetiL()}), numbers, "01 4000000000000000 00000003", "00000001 0009", "00000003 0001 0002 0003", 0, kNoErr, nullptr},
        {ClusterOf({}), numbers, "", "00000001 0009", "00000000", 0, kNoErr, nullptr},
        {ClusterOf({GetiB(), GetiB(), GetiB()}), ClusterOf({GetiB(), GetiB()}), "010203", "0405", "0405", 0, kArgErr,
         "CopyDataConvert elts=2, eltsSrc=3"},
        {ClusterOf({GetiB()}), GetiB(), "01", "04", "04", 0, kArgErr, "CopyDataConvert:  destination is not a cluster!"},
        {ClusterOf({GetiB()}), TDRArray(2, GetiB()), "01", "00000000 00000000", "00000000 00000000", 0, kArgErr,
         "CopyDataConvert:  destination is not a cluster!"},
    };
    for (const auto& c : cases) {
        DebugLines lines;
        TestDatum from(c.from, c.source), to(c.to, c.former);
        EXPECT_EQ(c.from.CopyDataConvert(c.to, from.Data(), to.Data(), c.flags), c.err) << c.result;
        EXPECT_EQ(to.Digits(), Compact(c.result));
        EXPECT_EQ(lines.Take(), Reported(c.report));
    }
}

TEST(TDCluster, ComparesFields)
{
    const AlignedTypes types;
    const TDR td = ClusterOf({GetiB(), GetiL()});
    // The cluster's own label doesn't matter here. Labels of fields count when kCmpInnerLabels is
    // given, as in the next check.
    EXPECT_EQ(td.CmpTD(ClusterOf({GetiB(), GetiL()}, "x"), 0), 0u);
    EXPECT_EQ(td.CmpTD(ClusterOf({TDRInt8("x"), GetiL()}), kCmpInnerLabels), kDiffLabel);
    EXPECT_EQ(td.CmpTD(ClusterOf({GetiB()}), 0), kDiffFields);
    EXPECT_EQ(td.CmpTD(GetiB(), 0), kDiffType);
    // A difference inside a field may set further bits, so this looks at the type bit alone.
    EXPECT_TRUE(td.CmpTD(ClusterOf({GetStringTD(), GetiL()}), 0) & kDiffType);
}

TEST(TDCluster, KnowsWellKnownClusters)
{
    const AlignedTypes types;
    const TDR text = GetStringTD(), flag = GetBoolTD();
    // Packs both answers into one number: 1 if the cluster is accepted with argument 0, plus 2 if
    // accepted with argument 1. An unsigned word as second field therefore gives 2, and a signed
    // long gives 3.
    const auto isError = [&](std::initializer_list<TDR> fields) {
        return (ClusterOf(fields).IsErrorCluster(0) ? 1 : 0) + (ClusterOf(fields).IsErrorCluster(1) ? 2 : 0);
    };
    EXPECT_EQ(isError({flag, GetiL(), text}), 3);
    EXPECT_EQ(isError({flag, GetuW(), text}), 2);
    EXPECT_EQ(isError({flag, GetfD(), text}), 0);
    EXPECT_EQ(isError({flag, GetiL(), text, text}), 0);
    EXPECT_EQ(isError({GetiL(), flag, text}), 0);

    const TDR buffer = ClusterOf({GetiL(), GetiL(), GetiL(), TDRArray(1, GetfD())});
    EXPECT_TRUE(ClusterOf({buffer, GetiL(), GetiW(), GetiW(), GetuL(), buffer}).IsChartHistTD());
    // A label on one of the inner fields is enough to refuse the cluster, even though the types
    // are unchanged.
    EXPECT_FALSE(ClusterOf({buffer, GetiL(), GetiW(), TDRInt16("x"), GetuL(), buffer}).IsChartHistTD());
    EXPECT_FALSE(ClusterOf({GetiL(), GetiL(), GetiW(), GetiW(), GetuL(), buffer}).IsChartHistTD());

    const TDR head = ClusterOf({TDRUInt32("a"), TDRPtr("b"), TDRUInt32("c")}, "udf");
    // Places the labels on doubles behind the fixed head and one unlabelled double. Number, order
    // and case of the labels decide: "exd" is accepted in second place, "ext" in the last, and
    // capitals are refused.
    const auto isOpData = [&](std::initializer_list<const char*> labels) {
        TDWCluster td(nullptr);
        td << head << GetfD();
        for (const char* label : labels)
            td << TDWFloat64(label);
        return TDRCluster(td).IsFPDCOOpData();
    };
    EXPECT_TRUE(isOpData({"dfd", "txd", "old", "ext"}));
    EXPECT_TRUE(isOpData({"dfd", "exd", "txd", "old"}));
    EXPECT_FALSE(isOpData({"DFD", "txd", "old", "ext"}));
    EXPECT_FALSE(isOpData({"dfd", "txd", "old"}));

    // With no fields there is nothing that isn't numeric, so the empty cluster passes.
    EXPECT_TRUE(ClusterOf({}).IsNumericClust());
    EXPECT_FALSE(ClusterOf({GetiB(), text}).IsNumericClust());
    EXPECT_EQ(ClusterOf({}).DefinedType(1), 0);
    EXPECT_EQ(ClusterOf({GetiB()}).DefinedType(1), 1);
    EXPECT_FALSE(ClusterOf({GetiB()}).IsSemiGeneric());
    TDWInt8 generic(nullptr);
    generic.SetGenericness(true);
    // The generic number lies two clusters deep, so the search has to go through all levels.
    EXPECT_TRUE(ClusterOf({ClusterOf({generic.View()})}).IsSemiGeneric());
}

static TDR ReadTypes(const char* digits)
{
    const std::string bytes = BytesOf(digits);
    MemInputBuf buffer(bytes.data(), bytes.size());
    JQDataReader reader(&buffer, kThisVersion, nullptr, GetNonSwappingEndianizer(), 0);
    return reader.ReadTD();
}

TEST(TDCluster, NoneIsLargerThanMemory)
{
    const AlignedTypes types;
    TDWCluster td(nullptr);
    // The sum is 4 + 2 * 0x7FFFFFF0 + 4 = 0xFFFFFFE8, which would be negative as a signed 32-bit
    // size. Checking in must give an empty type.
    td << GetiL() << TDWBlock(0x7FFFFFF0, nullptr) << TDWBlock(0x7FFFFFF0, nullptr) << GetiL();
    EXPECT_FALSE(td.CheckIn());
    EXPECT_EQ(td.View().DataSize(), 0);
    int32_t untouched[4] = {1, 2, 3, 4};
    // As the size counts as 0, the reset succeeds without writing to the much smaller memory given
    // here.
    EXPECT_EQ(td.View().ResetToDefaultData(untouched), kNoErr);
    EXPECT_EQ(untouched[0], 1);
    // The same type is read from a record.
    EXPECT_FALSE(ReadTypes("00000002" "0008" "0060" "7FFFFFF0" "000A" "0050" "0002" "0000" "0000" "0001" "0001"));
    // Two blocks of 0x00FFFFF0 bytes make about 32 MB, so the same record with a smaller size is
    // accepted.
    EXPECT_TRUE(ReadTypes("00000002" "0008" "0060" "00FFFFF0" "000A" "0050" "0002" "0000" "0000" "0001" "0001"));
}

// Each level contains the level below it twice.
TEST(TDCluster, SharedFieldsCostNoMemoryForEachPlace)
{
    const AlignedTypes types;
    TDR td = ClusterOf({GetiB(), GetiL(), GetStringTD()});
    std::string digits = "01" "00000002" "00000001" "78";
    // Eight doublings give 256 places for the first cluster: 2560 bytes when flattened and 3072 in
    // memory. The digits double along with the type.
    for (int32_t level = 0; level < 8; level++) {
        td = ClusterOf({td, td});
        digits += digits;
    }
    TestDatum datum(td, digits.c_str());
    TestDatum copy(td);
    EXPECT_EQ(td.CopyData(datum.Data(), copy.Data(), nullptr, 0), kNoErr);
    EXPECT_EQ(copy.Digits(), digits);
    // From here on just the type grows, and no datum of it is made. Both fields are the same
    // descriptor, so each level adds one cluster however many places it has.
    for (int32_t level = 8; level < 27; level++)
        td = ClusterOf({td, td});
    // 12 * 2^27 is 1610612736 and still fits in a signed 32-bit size. One more doubling exceeds
    // 2147483647, so the next cluster must be empty.
    EXPECT_EQ(td.DataSize(), 12 << 27);
    EXPECT_FALSE(TDR(ClusterOf({td, td})));
}
