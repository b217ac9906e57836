// Without a datum, writing gives the empty or zero value, and reading skips a value.
#include "types/core/StartedTypes.h"
#include "types/core/variants/JqVariant.h"
#include "types/kinds/FlatKinds.h"
#include "types/kinds/containers/TDArray.h"
#include "types/kinds/containers/TDBlock.h"
#include "types/kinds/containers/TDCluster.h"
#include "types/kinds/containers/TDPtrTo.h"
#include "types/kinds/measurement/TDAnalogWaveform.h"
#include "types/kinds/numbers/TDBasicNumeric.h"
#include "types/kinds/numbers/TDBoolean.h"
#include "types/kinds/numbers/TDFixedPoint.h"
#include "types/kinds/refnums/TDSimpleRefnum.h"
#include "types/kinds/texts/TDCStr.h"
#include "types/kinds/texts/TDString.h"
#include "types/kinds/texts/TDSubString.h"

TEST(MissingData, AreWrittenAsEmptyValues)
{
    const StartedTypes types;
    const TDR row = TDRCluster(TDWCluster(nullptr) << GetiB() << GetStringTD() << GetBoolTD());
    const struct {
        const char* kind;
        TDR td;
        std::string digits;
    } cases[] = {
        {"number", GetiL(), "00000000"},
        {"complex number", GetcS(), "0000000000000000"},
        {"fixed-point number", GetFixedPointTD(), "0000000000000000"},
        {"boolean", GetBoolTD(), "00"},
        {"string", GetStringTD(), "00000000"},
        {"fixed string", TDRString(nullptr, 0x80000003), "00000003000000"},
        {"view of a string", GetSubStringTD(), "00000000"},
        {"refnum", TDRTCPNetConnRefnum(nullptr), "00000000"},
        {"cluster", row, "000000000000"},
        {"array", TDRArray(2, row), "0000000000000000"},
        {"repeated block", TDRRepeatedBlock(TDWRepeatedBlock(2, GetuW(), nullptr)), "00000000"},
        {"variant", GetJqVariantTD(), "10008000" "00000001" "00040000" "00010000" "00000000"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.kind);
        EXPECT_EQ(FlatData(c.td, nullptr, 1), c.digits);
        int32_t used = 0;
        const TDR readable = c.td.IsSubStringOnly() ? GetStringTD() : c.td;
        EXPECT_EQ(ReadFlatData(readable, c.digits.c_str(), nullptr, 1, GetNonSwappingEndianizer(), &used), kNoErr);
        EXPECT_EQ(used, int32_t(c.digits.size() / 2));
    }
    EXPECT_FALSE(FlatData(TDRInt16Waveform(nullptr), nullptr, 1).empty());
}

TEST(MissingData, AddressesStayHere)
{
    const StartedTypes types;
    for (const TDR& td : {TDR(TDRPtrTo(TDWPtrTo(GetiL(), nullptr))), TDR(TDRCStr(nullptr)), TDR(TDRPStr(nullptr))}) {
        uint32_t address = 0x12345678;
        EXPECT_EQ(FlatData(td, &address, 1), "00000000");
        EXPECT_EQ(ReadFlatData(td, "DEADBEEF", &address, 1), kNoErr);
        EXPECT_EQ(address, 0u);
    }
    uint32_t handle = 0;
    const TDR block = TDRTypeBlock(TDWTypeBlock(GetStringTD(), nullptr));
    EXPECT_EQ(ReadFlatData(block, "DEADBEEF", &handle, 1), kArgErr);
    EXPECT_EQ(handle, 0u);
}
