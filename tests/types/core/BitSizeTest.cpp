/*
 * Checks how many bits the data of a type takes without padding, and that the platform of the
 * compiler gives numbers and records the sizes they have in memory. The first test runs a table of
 * types through BitAccurateDataSize. Types whose data has no fixed size are expected to give 0.
 */
#include "types/core/BitSize.h"
#include "support/DebugLines.h"
#include "types/core/TargetPlatform.h"
#include "types/kinds/TestDatum.h"
#include "types/kinds/containers/TDArray.h"
#include "types/kinds/containers/TDBlock.h"
#include "types/kinds/containers/TDCluster.h"
#include "types/kinds/containers/TDFunction.h"
#include "types/kinds/numbers/TDBasicNumeric.h"
#include "types/kinds/numbers/TDBoolean.h"
#include "types/kinds/numbers/TDFixedPoint.h"
#include "types/kinds/texts/TDString.h"

static TDR ArrayOf(const TDR& element, int32_t size)
{
    TDWArray array(1, element);
    EXPECT_EQ(array.SetDimSize(0, size), kNoErr);
    return array.CheckIn();
}

TEST(BitAccurateDataSize, CountsBits)
{
    const AlignedTypes types;
    TDWFixedPoint fixed;
    // The 20 bits of this encoding and one more for the overflow status make the 21 that the table
    // expects.
    fixed.SetEncoding(true, 20, 5, 0);
    fixed.Imp()->SetIncludeOverflowStatus(true);
    const struct {
        const char* name;
        TDR type;
        // The record adds up its fields: 1 for the Boolean, 16 for the word and 4 * 32 for the
        // array, 145 in all. In the case of large elements, (1 << 27) * 64 bits are 2^33, more
        // than an int32_t can hold.
        int32_t bits;
    } cases[] = {
        {"record", TDRCluster(TDWCluster(nullptr) << GetBoolTD() << GetiW() << ArrayOf(GetfS(), 4)), 1 + 16 + 128},
        {"fixed size", ArrayOf(GetBoolTD(), FixedSize(8)), 8},
        {"any size", TDRArray(1, GetiL()), 0},
        {"any size, of elements that are too large", TDRArray(1, ArrayOf(GetfD(), FixedSize(1 << 27))), 0},
        {"fixed point", fixed.CheckIn(), 21},
        {"block", TDRRepeatedBlock(TDWRepeatedBlock(3, GetBoolTD(), nullptr)), 3},
        {"text", GetStringTD(), 0},
    };
    for (const auto& c : cases)
        EXPECT_EQ(BitAccurateDataSize(c.type), c.bits) << c.name;
    DebugLines reports;
    EXPECT_EQ(BitAccurateDataSize(GetFctnTD()), 0);
    EXPECT_EQ(reports.Take(), (std::vector<DebugLine>{{2, "Ignore this if called from PrintTD"}}));
}

TEST(TargetPlatform, LaysOutNumbersAsTheMachineDoes)
{
    ITargetPlatformAlignment* const target = GetCompilerTargetPlatform();
    EXPECT_EQ(target->GetNumSize(kTCFloat64), 8);
    EXPECT_EQ(target->GetNumSize(kTCFloatExt), 8);
    EXPECT_EQ(target->GetNumSize(kTCComplex128), 16);
    const AlignedTypes types;
    // The bytes around the double make the size depend on alignment: 1 + 8 + 1 = 10 when packed,
    // but 24 when the double is aligned to 8.
    const TDR record = TDRCluster(TDWCluster(nullptr) << GetuB() << GetfD() << GetuB());
    EXPECT_EQ(record.DataSize(target), record.DataSize());
}
