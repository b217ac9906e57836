/*
 * Checks the types for variants and for the IDispatch and IUnknown interfaces: their records can
 * be saved and read back, while the content of a variant is not carried along. All of them share
 * one type code, and the last word of the record tells the kinds apart.
 */
#include "types/kinds/containers/TDExtData.h"
#include "support/DebugLines.h"
#include "types/kinds/TestDatum.h"
#include "types/kinds/containers/TDCluster.h"
#include "types/kinds/numbers/TDBasicNumeric.h"

TEST(TDExtData, TypesTravelAndVariantsAreEmpty)
{
    const AlignedTypes types;
    const TDR variant = TDWOleVariant().CheckIn(), dispatch = TDWIDispatch().CheckIn();
    EXPECT_EQ(FlatRecord(variant), "000600840001");
    EXPECT_EQ(FlatRecord(dispatch), "000600840002");

    const TDR record = (TDWCluster("c") << variant << TDWUInt8("n")).CheckIn();
    TestDatum datum(record);
    EXPECT_EQ(datum.Digits(), std::string(32, '0') + "00");
    uint32_t from = 5, to = 7;
    // Copying a variant clears the destination and doesn't transfer the 5.
    EXPECT_EQ(variant.CopyData(&from, &to, nullptr, 0), kNoErr);
    EXPECT_EQ(to, 0u);
    EXPECT_EQ(ReadFlatData(variant, std::string(32, '0').c_str(), &to, 1), kMemErr);
}

TEST(TDExtData, ComparesByKind)
{
    const AlignedTypes types;
    DebugLines lines;
    const TDR variant = TDWOleVariant().CheckIn(), dispatch = TDWIDispatch().CheckIn(), unknown = TDWIUnknown().CheckIn();
    EXPECT_EQ(variant.CmpTD(TDWOleVariant().CheckIn(), 0), 0u);
    EXPECT_EQ(GetiL().CmpTD(variant, kCmpConvertible), kDiffConvert);
    EXPECT_EQ(variant.CmpTD(GetiL(), 0), kDiffType);
    EXPECT_TRUE(lines.Take().empty());
    // A result of 0 doesn't mean equal here. The comparison only logs that it can't decide, while
    // operator== does tell the two kinds apart.
    EXPECT_EQ(dispatch.CmpTD(unknown, 0), 0u);
    EXPECT_EQ(lines.Take(), (std::vector<DebugLine>{{2, "Can't compare IUnknown or IDispatch types."}}));
    EXPECT_FALSE(dispatch == unknown);
    EXPECT_TRUE(ReadRecord(FlatRecord(unknown)) == unknown);
    // The kind 4 is unknown, so no type comes back.
    EXPECT_FALSE(ReadRecord("000600840004"));
}
