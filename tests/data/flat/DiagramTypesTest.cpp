#include "data/flat/DiagramTypes.h"
#include "types/core/StartedTypes.h"
#include "types/core/saved/FlatBytes.h"
#include "types/kinds/containers/TDCluster.h"
#include "types/kinds/containers/TDSubArray.h"
#include "types/kinds/numbers/TDBasicNumeric.h"
#include "types/kinds/texts/TDSubString.h"

struct DiagramCase {
    const char* name;
    const char* array;
    MgErr err;
};
class DiagramTypes : public testing::TestWithParam<DiagramCase> {
    StartedTypes m_types;
};

TEST_P(DiagramTypes, HoldOneRecord)
{
    const FlatHandle array(GetParam().array);
    TDR td;
    EXPECT_EQ(GetTypeDescFromDiagram(reinterpret_cast<Int16Array**>(array.h), &td, nullptr), GetParam().err);
    EXPECT_EQ(td, GetParam().err ? TDR() : GetiL());
}

INSTANTIATE_TEST_SUITE_P(Arrays, DiagramTypes, testing::Values(
    DiagramCase{"Exact", "00000002 0004 0003", kNoErr},
    DiagramCase{"WithZeros", "00000004 0004 0003 0000 0000", kNoErr},
    DiagramCase{"WithMore", "00000003 0004 0003 0007", kFlattenedDataErr},
    DiagramCase{"TooShort", "00000001 0004", kFlattenedDataErr},
    DiagramCase{"Empty", "00000000", kFlattenedDataErr},
    DiagramCase{"LongerRecord", "00000002 0006 0003", kFlattenedDataErr},
    DiagramCase{"UnknownType", "00000002 0004 0065", kFlattenedDataErr}),
    [](const auto& info) { return info.param.name; });

TEST(DiagramTypesWithoutAnArray, AreRefused)
{
    TDR td;
    EXPECT_EQ(GetTypeDescFromDiagram(nullptr, &td, nullptr), kArgErr);
}

struct VintageCase {
    const char* name;
    const char* record;
    TDVintage vintage;
};
class ClassifyOldTDs : public testing::TestWithParam<VintageCase> {};

TEST_P(ClassifyOldTDs, ByTheirStringsAndBooleans)
{
    const std::string record = BytesOf(GetParam().record);
    EXPECT_EQ(ClassifyOldTD(record.data(), record.size()), GetParam().vintage);
}

INSTANTIATE_TEST_SUITE_P(Records, ClassifyOldTDs, testing::Values(
    VintageCase{"OldString", "0004 0030", kVintage4},
    VintageCase{"String", "0008 0030 FFFFFFFF", kVintage7},
    VintageCase{"StringOfNoVersion", "0006 0030 0000", kVintageDamaged},
    VintageCase{"OldNamedString", "000C 4030 0661626364656600", kVintage4},
    VintageCase{"NamedString", "000C 4030 FFFFFFFF 02616200", kVintage7},
    VintageCase{"UnclearString", "000C 4030 FFFFFFFF 09616200", kVintageUnclear},
    VintageCase{"FirstThatTells", "0012 0050 0003 0004 0003 0004 0020 0004 0021", kVintage4},
    VintageCase{"Array", "000E 0040 0001 FFFFFFFF 0004 0021", kVintage7},
    VintageCase{"Function", "000E 00F0 0001 0000 0000 0004 0021", kVintage7},
    VintageCase{"DataLog", "000A 0070 0001 0004 0020", kVintage4},
    VintageCase{"Queue", "000A 0070 0012 0004 0020", kVintageAny},
    VintageCase{"Number", "0004 0003", kVintageAny},
    VintageCase{"MissingPart", "0006 0050 0001", kVintageDamaged}),
    [](const auto& info) { return info.param.name; });

// -- Types for diagrams

static std::string Diagram(const TDR& td, int32_t removeTypedefs = 0)
{
    FlatHandle array;
    EXPECT_EQ(GetTypeDescForDiagram(td, reinterpret_cast<Int16Array***>(&array.h), removeTypedefs), kNoErr);
    return array.Digits();
}

TEST(TypesForDiagrams, HaveNoViews)
{
    const StartedTypes types;
    const TDR view = TDR(TDWSubArray(TDImpPtr(new TDSubArrayImp(GetSubStringTD().GetTDImpPtr()))));
    EXPECT_EQ(Diagram(TDRCluster(TDWCluster(nullptr) << view)), "0000000C" "001800500001" "001200400001FFFFFFFF" "00080030FFFFFFFF");
}

TEST(TypesForDiagrams, MayLoseTheirTypedefs)
{
    const StartedTypes types;
    TDWInt32 td("x");
    td.SetTypedef(TDRTypedef(QualifiedName("T"), 0));
    EXPECT_EQ(Diagram(TDR(td)), "00000008" "001040F1000000000154" "00040003" "0178");
    EXPECT_EQ(Diagram(TDR(td), 1), "00000003" "000640030178");
}

TEST(TypesForDiagrams, AreRefusedWhenTheyAreTooLong)
{
    const StartedTypes types;
    TDWCluster cluster(nullptr);
    for (int32_t i = 0; i < 16384; ++i)
        cluster << GetiL();
    FlatHandle array("00000001 0007");
    EXPECT_EQ(GetTypeDescForDiagram(cluster.View(), reinterpret_cast<Int16Array***>(&array.h), 0), kArgErr);
    EXPECT_EQ(array.Digits(), "000000010007");
}

// The type and the data of a string and a boolean are converted to the old form and back.
TEST(OldClients, GetTheTypesAndDataTheyKnow)
{
    const StartedTypes types;
    const FlatHandle type("00000009 0012 0050 0002 0008 0030 FFFFFFFF 0004 0021"), data("00000006 00000001 61 01");
    const FlatHandle oldType("00000007 000E 0050 0002 0004 0030 0004 0020"), oldData("00000007 00000001 61 8000");
    const auto typeOf = [](const FlatHandle& handle) { return reinterpret_cast<Int16Array**>(handle.h); };
    for (const bool toVersion4 : {true, false}) {
        FlatHandle newType, newData;
        EXPECT_EQ(ConvertOldFlatData(typeOf(toVersion4 ? type : oldType), reinterpret_cast<Int16Array***>(&newType.h),
                                     reinterpret_cast<LStrHandle>((toVersion4 ? data : oldData).h), reinterpret_cast<LStrHandle*>(&newData.h), nullptr,
                                     toVersion4), kNoErr);
        EXPECT_EQ(newType.Digits(), (toVersion4 ? oldType : type).Digits());
        EXPECT_EQ(newData.Digits(), (toVersion4 ? oldData : data).Digits());
    }
}

TEST(OldClients, GetAnErrorForDamagedData)
{
    const StartedTypes types;
    const FlatHandle type("00000002 0004 0003"), damaged("00000003 0006 0030 0000"), data("00000002 0000");
    FlatHandle newType, newData;
    const auto convert = [&](const FlatHandle& from) {
        return ConvertOldFlatData(reinterpret_cast<Int16Array**>(from.h), reinterpret_cast<Int16Array***>(&newType.h), reinterpret_cast<LStrHandle>(data.h),
                                  reinterpret_cast<LStrHandle*>(&newData.h), nullptr, 0);
    };
    EXPECT_EQ(convert(type), kArgErr);
    EXPECT_EQ(convert(damaged), kArgErr);
    EXPECT_EQ(convert(FlatHandle()), kArgErr);
    EXPECT_EQ(convert(FlatHandle("00000004 0008 0030 90000000")), kMemErr) << "a text with a fixed size of 256 MB must fail for lack of memory";
    EXPECT_EQ(newType.Digits(), "none");
    EXPECT_EQ(newData.Digits(), "none");
}
