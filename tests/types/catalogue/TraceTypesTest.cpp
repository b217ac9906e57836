/*
 * Checks the layout of the trace types by sending one trace through a datum as hex digits and
 * comparing what comes out. It also checks element types, names and positions.
 */
#include "types/catalogue/TraceTypes.h"
#include "types/kinds/TestDatum.h"
#include "types/kinds/containers/TDArray.h"
#include "types/kinds/containers/TDCluster.h"

// The types must have the form that tracing clients use.
TEST(TraceTypes, HoldATrace)
{
    const AlignedTypes types;
    // Each literal is one value in hex, two digits to a byte. "00000001" "75" is a string: its
    // length, then one character.
    const std::string event = "0000000000000001" "0000000000000000" "0001" "0002" "00000003" "00000004" "0005" "0006" "00000001" "75"
                              "00000007" "00000008" "00000009" "0000000A" "0000000B" "0000000C" "0000000D";
    const std::string trace = "00000001" "61" "00000001" + event + "00000000" "00000001" "00000003" "00000004" "00000000" "01";
    TestDatum datum(GetDTTMasterClusterArrayTD(), ("00000001" + trace).c_str());
    EXPECT_EQ(datum.Digits(), "00000001" + trace);
    EXPECT_TRUE(GetDTTMasterClusterArrayTD().IsTypedef());
    EXPECT_TRUE(TDRArray(GetDTTTraceArrayTD()).GetEltTD() == GetdttTraceClusterTD());
    EXPECT_EQ(TDRCluster(TDRArray(GetDTTDSLegendArrayTD()).GetEltTD()).FindEltByName("kq"), 1);

    const TDRCluster options(GetDTTEventGroupsClusterTD());
    // Position counts here as well as the name: index 9 is the last of the ten.
    ASSERT_EQ(options.GetNumElts(), 10u);
    EXPECT_EQ(options.GetEltTD(9).GetTypeCode(), kTCInt32);
    EXPECT_EQ(options.FindEltByName("reference leaks"), 6);
}
