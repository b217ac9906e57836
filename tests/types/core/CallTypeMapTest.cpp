/*
 * Builds a function type with three terminals and checks the map that CreateCallDSTM makes of it:
 * a header, a table from offset 516 and the parameters from offset 576.
 */
#include "types/core/CallTypeMap.h"
#include "types/kinds/TestDatum.h"
#include "types/kinds/containers/TDCluster.h"
#include "types/kinds/containers/TDFunction.h"
#include "types/kinds/numbers/TDBasicNumeric.h"

TEST(CallTypeMap, HoldsHeaderTableAndParameters)
{
    const AlignedTypes types;
    TDWFunction pane(nullptr);
    struct {
        TDR td;
        // The low bits of an in-place output name a terminal. The third one names the first, so
        // its own parameter is void, while the second names itself and keeps its type.
        uint32_t flags;
    } terminals[] = {{GetiL(), 0}, {GetfD(), kTerminalOutput | kTerminalInplace | 1}, {GetiL(), kTerminalOutput | kTerminalInplace | 0}};
    for (const auto& terminal : terminals) {
        ASSERT_EQ(pane.AppendEltTD(terminal.td), kNoErr);
        ASSERT_EQ(pane.AppendTerminalFlags(TerminalFlags(terminal.flags)), kNoErr);
    }
    const std::unique_ptr<DSTM> map = CreateCallDSTM(TDRFunction(pane));
    ASSERT_TRUE(map);
    ASSERT_EQ(map->GetSize(), 3u);
    EXPECT_EQ(map->GetDSOffset(1), 516);
    EXPECT_EQ(TDRCluster(map->GetTME(1).GetTD()).GetNumElts(), 15u);
    EXPECT_EQ(map->GetDSOffset(2), 576);
    EXPECT_EQ(map->GetTME(2).GetFlags(), 2u);
    const TDRCluster parameters(map->GetTME(2).GetTD());
    ASSERT_EQ(parameters.GetNumElts(), 3u);
    EXPECT_TRUE(parameters.GetEltTD(1) == GetfD());
    EXPECT_TRUE(parameters.GetEltTD(2).IsVoid());
    // Nine elements without parameters against 15 with three: each parameter adds two.
    EXPECT_EQ(MakeParamTableClusterTD(0).GetNumElts(), 9u);
}
