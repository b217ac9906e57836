/*
 * Runs TDSanityCheck over sound and faulty types and compares the fault bits it returns, where 0
 * means that nothing was found. The helpers build the types that take several steps. The table is
 * checked under one setting first, then two of its types again after another setting has made
 * fixed sizes acceptable.
 */
#include "types/core/SanityCheck.h"
#include "config/Settings.h"
#include "support/SettingsServices.h"
#include "types/core/StartedTypes.h"
#include "types/kinds/containers/TDArray.h"
#include "types/kinds/containers/TDBlock.h"
#include "types/kinds/containers/TDCluster.h"
#include "types/kinds/containers/TDFunction.h"
#include "types/kinds/containers/TDPtrTo.h"
#include "types/kinds/numbers/TDBasicNumeric.h"
#include "types/kinds/numbers/TDFixedPoint.h"
#include "types/kinds/refnums/TDEventRefnums.h"
#include "types/kinds/texts/TDString.h"

namespace {
// An array of iL with the dimension as given. A plain 10 is reported as a fixed dimension, while
// 0x80000003, which is negative as an int32_t, passes as bounded.
TDR Row(int32_t size)
{
    TDWArray td(TDRArray(1, GetiL()).CloneOrCheckOut());
    EXPECT_EQ(td.SetDimSize(0, size), kNoErr);
    return TDR(td);
}

TDR Events(uint32_t count)
{
    TDWEventRegRefnum td(nullptr);
    TDWEventRegDAZu id(td.GetDAZu());
    // Each event brings a block of size -1, so a check that reaches the events finds kBadSize.
    while (count--)
        EXPECT_EQ(id.AddEvent({1, 2, TDR(TDWBlock(-1, nullptr))}), kNoErr);
    return TDR(td);
}

TDR FunctionWithoutFlags()
{
    // The terminal is added without a call of AppendTerminalFlags, and this is the part that the
    // check misses.
    TDWFunction td("f");
    td << GetiL();
    return TDR(td);
}
}  // namespace

// The setting is read only once, so this test contains all that depends on it.
TEST(SanityCheck, FindsFaultsAtEveryDepth)
{
    // Has to be in place before the first check, which reads the setting for good.
    const SettingsServices settings("TDSanityChecking=True\n");
    const StartedTypes types;
    const struct {
        const char* name;
        TDR td;
        // The faults of inner types show up in the result for the outer one: the negative block is
        // a field of a record.
        uint32_t faults;
    } cases[] = {
        {"null", TDR(), 0},
        {"sound", TDR(TDRCluster(TDWCluster("c") << GetiL() << GetStringTD() << TDRArray(2, GetfD()) << GetFixedPointTD())), 0},
        {"negative block", TDR(TDRCluster(TDWCluster("c") << GetiL() << TDR(TDWBlock(-1, nullptr)))), kBadSize},
        {"no alignment", TDR(TDWAlignedBlock(4, 0, nullptr)), kBadSize},
        {"no repetition", TDR(TDWRepeatedBlock(0, GetiL(), nullptr)), kBadDimension},
        {"pointer to nothing", GetPtrToTD(), kMissingPart},
        {"fixed row", Row(10), kBadDimension},
        {"bounded row", Row(int32_t(0x80000003)), 0},
        {"fixed string", TDRString(nullptr, 5), kBadDimension},
        {"terminal without flags", FunctionWithoutFlags(), kMissingPart},
        {"events", Events(2), kBadSize},
        {"too many events", Events(256), kBadSize},
    };
    for (const auto& c : cases)
        EXPECT_EQ(TDSanityCheck(c.td), c.faults) << c.name;

    // Unlike the first setting, this one still takes effect after earlier checks. It is set back
    // to 0 for the tests that follow.
    SetSetting("preAllocateUIEnabled", 1);
    EXPECT_EQ(TDSanityCheck(Row(10)), 0u);
    EXPECT_EQ(TDSanityCheck(TDRString(nullptr, 5)), 0u);
    SetSetting("preAllocateUIEnabled", 0);
}
