#include "data/flat/TypeDescInterface.h"
#include "core/memory/MemoryManager.h"
#include "support/DebugLines.h"
#include "types/core/StartedTypes.h"
#include "types/core/variants/DataVersion.h"
#include "types/kinds/containers/TDArrayInterface.h"
#include "types/kinds/containers/TDCluster.h"
#include "types/kinds/containers/TDExtData.h"
#include "types/kinds/numbers/TDBasicNumeric.h"
#include "types/kinds/refnums/TDSessionRefnums.h"
#include "types/kinds/refnums/TDTag.h"

TEST(TypeDescInterface, IsOneObject)
{
    EXPECT_EQ(GetTypeDescInterface(), GetTypeDescInterface());
}

TEST(TypeDescInterface, ReachesTheTypes)
{
    const StartedTypes types;
    ITypeDesc& typeDesc = *GetTypeDescInterface();
    EXPECT_EQ(typeDesc.CreateArrayInterfaceTDR(2, GetiL(), ConstPStr("\1a")), TDR(TDRArrayInterface(2, GetiL(), "a")));
    int16_t* const flat = typeDesc.TDIterReadWrite_FlattenTD(GetiL(), gJQAPIVersion);
    EXPECT_EQ(typeDesc.TDStandardize(flat, 1, gJQAPIVersion), kNoErr);
    EXPECT_EQ(typeDesc.TDIterReadWrite_UnflattenTD(flat, nullptr, gJQAPIVersion), GetiL());
    DSDisposePtr(flat);
    EXPECT_TRUE(typeDesc.TDContainsRefnumTagTD(TDRCluster(TDWCluster(nullptr) << TDRVisaRefnum("abc"))));
    EXPECT_FALSE(typeDesc.TDContainsRefnumTagTD(TDRCluster(TDWCluster(nullptr) << GetTagTD())));
}

TEST(TypeDescInterface, RefusesWhatThisEngineHasNot)
{
    const StartedTypes types;
    DebugLines lines;
    ITypeDesc& typeDesc = *GetTypeDescInterface();
    EXPECT_EQ(typeDesc.TypeManagerChgToSrcFromTDW(nullptr, 0, TDW()), 1043);
    EXPECT_FALSE(typeDesc.TypeManagerTDRFromID(nullptr, 0));
    EXPECT_FALSE(typeDesc.GetVariableObjectRefTD());
    EXPECT_EQ(typeDesc.CompareDataTDRExtData(TDR(TDWIDispatch()), nullptr, nullptr, 1), 0);
    EXPECT_EQ(lines.Take().size(), 4u);
    EXPECT_EQ(typeDesc.CompareDataTDRExtData(TDR(TDWOleVariant()), nullptr, nullptr, 1), 1);
    EXPECT_TRUE(lines.Take().empty());
}
