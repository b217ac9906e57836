#include "types/flat/FlatReader.h"
#include "types/flat/DiagramTypes.h"
#include "types/flat/FlatStandardize.h"
#include "support/DebugLines.h"
#include "types/core/StartedTypes.h"
#include "types/core/saved/FlatBytes.h"
#include "types/core/TDHooks.h"
#include "types/core/variants/DataDepth.h"
#include "types/kinds/containers/TDArray.h"
#include "types/kinds/containers/TDBlock.h"
#include "types/kinds/containers/TDFunction.h"
#include "types/kinds/containers/TDPtrTo.h"
#include "types/kinds/measurement/TDAnalogWaveform.h"
#include "types/kinds/numbers/TDBoolean.h"
#include "types/kinds/numbers/TDVoid.h"
#include "types/kinds/refnums/TDDotNet.h"
#include "types/kinds/refnums/TDEventRefnums.h"
#include "types/kinds/refnums/TDJQObjRefnum.h"
#include "types/kinds/refnums/TDPolyKQ.h"
#include "types/kinds/refnums/TDSessionRefnums.h"
#include "types/kinds/refnums/TDSimpleRefnum.h"
#include "types/kinds/refnums/TDTag.h"
#include "types/kinds/refnums/TDUDClassInst.h"
#include "types/kinds/texts/TDPath.h"
#include "types/kinds/texts/TDString.h"
#include <cstdlib>
#include <random>

namespace {
TDR Read(const char* digits, uint32_t version = gJQAPIVersion)
{
    const std::string bytes = BytesOf(digits);
    return TDIterReadWrite::UnflattenTD(FlatTD(bytes.data(), bytes.size()), nullptr, version);
}

TDR Sized(TDWStringBase td, int32_t size)
{
    td.SetSize(size);
    return TDR(td);
}

TDR Function()
{
    TDWFunction td("f");
    td.SetConPanePattern(0x0FFF);
    td.SetFunctionFlags(kFunctionExtraWords);
    td.SetExtraFlagWords(1, 2);
    EXPECT_EQ(td.AppendTerminalFlags(0x8100), kNoErr);
    td << GetiL();
    td.SetMarkBit(1);
    return TDR(td);
}

TDR Alias(const char* name, int32_t flags, const char* label)
{
    TDWInt32 td(label);
    td.SetTypedef(TDRTypedef(QualifiedName(name), flags));
    return TDR(td);
}

TDR Events()
{
    TDWEventRegRefnum td(nullptr);
    TDWEventRegDAZu events(td.GetDAZu());
    EXPECT_EQ(events.AddEvent({1, 2, GetiL()}), kNoErr);
    EXPECT_EQ(events.AddEvent({3, 4, GetBoolTD()}), kNoErr);
    return TDR(td);
}

TDR Instrument()
{
    TDWIVIRefnum td("Scope");
    TDWIVIOMId id(td.GetDAZu());
    EXPECT_EQ(id.AddSubType({7, TDRBasicDAZu(kRefDevice)}), kNoErr);
    return TDR(td);
}

TDR OutsideObject()
{
    TDWJQObjRefnum td(5, GetiL());
    TDJQObjDAZuImp& id = *TDWJQObjDAZu(td.GetDAZu()).Imp();
    id.SetExternalKind(MakeQuadChar("QMRT"));
    EXPECT_EQ(id.SetQualifiedName(QualifiedName("ab")), kNoErr);
    return TDR(td);
}

TDR Automation()
{
    TDWAutoRefnum td(TDImpPtr(new TDAutoRefnumImp));
    const TDWAutoDAZu id = td.GetAutoDAZu();
    id.Imp()->ChangeContent().numbersFlag = 1;
    EXPECT_EQ(id.Imp()->SetGUID(2, {1, 2, 3, {1, 2, 3, 4, 5, 6, 7, 8}}), kNoErr);
    id.Imp()->ChangeContent().number1 = 9;
    return TDR(td);
}
}  // namespace

struct ReadCase {
    const char* name;
    const char* record;
    TDR (*expected)();
    uint32_t version = gJQAPIVersion;
};
static const ReadCase kKinds[] = {
    ReadCase{"Int32", "0008 4003 026162 00", [] { return TDR(TDRInt32("ab")); }},
    ReadCase{"Void", "0004 0000", [] { return GetVoidTD(); }},
    ReadCase{"Enum", "000C 0015 0002 0161 026263 00", [] { return TDR(TDRUInt8(TDREnum(TDWEnum() << "a" << "bc"), nullptr)); }},
    ReadCase{"Units", "000A 001A 0001 0002 FFFF", [] {
        TDWFloat64 td;
        td.SetUnits(TDRUnits(TDWUnits() << std::pair(2, -1)));
        return TDR(td);
    }},
    ReadCase{"MarkedBoolean", "0004 8021", [] {
        TDWBoolean td(nullptr);
        td.SetMarkBit(1);
        return TDR(td);
    }},
    ReadCase{"String", "0008 0030 0000000A", [] { return Sized(TDWString(nullptr), 10); }},
    ReadCase{"StringOfOldCode", "0008 0031 FFFFFFFF", [] { return GetStringTD(); }},
    ReadCase{"Tag", "000A 0037 FFFFFFFF 0003", [] { return TDR(TDRTag(3)); }},
    ReadCase{"UserDefinedTag", "000C 0037 FFFFFFFF 0005 0163", [] { return TDR(TDRUserDefinedTag(ConstPStr("\1c"))); }},
    ReadCase{"Array", "0012 0040 0002 FFFFFFFF 80000003 0004 0003", [] {
        TDWArray td(TDImpPtr(new TDArrayImp(GetiL().GetTDImpPtr())));
        EXPECT_EQ(td.SetNumDims(2), kNoErr);
        EXPECT_EQ(td.SetDimSize(1, int32_t(0x80000003)), kNoErr);
        return TDR(td);
    }},
    ReadCase{"Cluster", "0010 4050 0002 0004 0003 0004 0021 0163", [] { return TDR(TDRCluster(TDWCluster("c") << GetiL() << GetBoolTD())); }},
    ReadCase{"PtrTo", "0008 0083 0004 0003", [] { return TDR(TDWPtrTo(GetiL(), nullptr)); }},
    ReadCase{"Function", "0020 C8F0 0001 0FFF 8100 0004 0003 0008 00F2 00000001 0008 00F2 00000002 0166", Function},
    ReadCase{"Typedef", "0010 40F1 00000007 0154 0004 0003 0178", [] { return Alias("T", 7, "x"); }},
    ReadCase{"TypedefOfLabelled", "0010 00F1 00000007 0154 0006 4003 0179", [] { return Alias("T", 7, "y"); }},
    ReadCase{"TypedefOfTypedef", "001A 40F1 00000007 0154 000E 00F1 00000008 0155 0004 0003 0178", [] { return Alias("T", 7, "x"); }},
    ReadCase{"Waveform", "0006 0054 0002", [] { return TDR(TDRInt16Waveform(nullptr)); }},
    ReadCase{"Queue", "000A 0070 0012 0004 0003", [] { return TDR(TDRQueueRefnum(GetiL(), nullptr)); }},
    ReadCase{"QueueOfAnything", "0008 4070 0012 0178", [] { return TDR(TDRQueueRefnum(TDR(), "x")); }},
    ReadCase{"Occurrence", "0006 0070 0004", [] { return TDR(TDROccurrenceRefnum(nullptr)); }},
    ReadCase{"Visa", "000A 0070 000E 03616263", [] { return TDR(TDRVisaRefnum("abc")); }},
    ReadCase{"UserDefined", "000A 0070 0014 0161 0162", [] { return TDR(TDRUserDefinedRefnum("a", "b")); }},
    ReadCase{"Task", "0012 0070 0015 054651444151 045461736B00", [] { return TDR(TDRSampraRefnum("Task")); }},
    ReadCase{"Instrument", "0012 0070 000F 0B 0553636F7065 0007 0003 00", Instrument},
    ReadCase{"Events", "0022 0070 0017 001C 0002 0008 0001 00000002 0004 0003 0008 0003 00000004 0004 0021", Events},
    ReadCase{"Object", "000A 0070 0008 0005 0000", [] { return TDR(TDRJQObjRefnum(5)); }},
    ReadCase{"ObjectOfOutsideClass", "001A 0070 0008 0005 0003 0004 0003 00000002 04514D5254 026162", OutsideObject},
    ReadCase{"ObjectWithExchangedFlags", "000E 0070 0008 0005 0100 0004 0003", [] { return TDR(TDRJQObjRefnum(5, GetiL())); }, 0x08002130},
    ReadCase{"Automation", "0020 0070 0007 19 10 00000002 00000001 0002 0003 0102030405060708 00000009", Automation},
    ReadCase{"ClassInstance", "0010 0070 001E 0000 00000000 03612E62", [] { return TDR(TDRUDClassInst(0, nullptr, ConstPStr("\3a.b"), nullptr)); }},
    ReadCase{"OldRootClass", "0018 0070 001E 0000 00000000 0B466C6F77204F626A656374", [] { return TDR(TDRRefnum(TDRUDClassInstDAZu::ConstructUltBaseClass())); }, 0x08006021},
};

class FlatReader : public testing::TestWithParam<ReadCase> {
    StartedTypes m_types;
};

TEST_P(FlatReader, GivesTheSharedDescriptor)
{
    const ReadCase& c = GetParam();
    const TDR td = Read(c.record, c.version), expected = c.expected();
    ASSERT_TRUE(td);
    EXPECT_EQ(td.CmpTD(expected, 0), 0u);
    EXPECT_EQ(td, expected);
}

INSTANTIATE_TEST_SUITE_P(Kinds, FlatReader, testing::ValuesIn(kKinds), [](const auto& info) { return info.param.name; });

struct RefusedCase {
    const char* name;
    const char* record;
    const char* report;
};
class FlatReaderRefuses : public testing::TestWithParam<RefusedCase> {
    StartedTypes m_types;
};

TEST_P(FlatReaderRefuses, WithoutADescriptor)
{
    DebugLines lines;
    EXPECT_FALSE(Read(GetParam().record));
    std::string reports;
    for (const DebugLine& line : lines.Take())
        reports += line.text + '\n';
    EXPECT_NE(reports.find(GetParam().report), std::string::npos) << reports;
}

INSTANTIATE_TEST_SUITE_P(Records, FlatReaderRefuses, testing::Values(
    RefusedCase{"Nothing", "", ""},
    RefusedCase{"AlignmentMarker", "0004 0065", "ConstructEltTD(): type code 101 is invalid."},
    RefusedCase{"AttributeOfInt8", "0006 0011 0000", "type code 17"},
    RefusedCase{"Flavor", "0006 0054 0004", "MDT flavor 4 is invalid."},
    RefusedCase{"RefnumKind", "0006 0070 000C", "refnum kind 12 is invalid."},
    RefusedCase{"ExtDataKind", "0006 0084 0004", "ExtData type kind 4 is invalid."},
    RefusedCase{"ManagedRefnum", "0008 0070 0018 1000", "Must supply a JQContext for a .NET refnum"},
    RefusedCase{"UnknownPart", "000E 0050 0002 0004 0003 0004 0065", "type code 101"},
    RefusedCase{"PartOfNoSize", "000A 0050 0001 0000 0003", ""},
    RefusedCase{"LongerPart", "000A 0050 0001 0006 0003", ""},
    RefusedCase{"MissingPart", "000A 0050 0002 0004 0003", ""},
    RefusedCase{"ClassWithoutName", "000E 0070 001E 0000 00000000 0000", "Failed to construct a TDUDClassInstDAZuImp.  Error 74"}),
    [](const auto& info) { return info.param.name; });

TEST(FlatReaderContext, ComesFromARecordOfThisProcessOnly)
{
    StartedTypes types;
    static const JQContext* const kContext = reinterpret_cast<const JQContext*>(0x1000);
    SetContextFromCookieProc([](uint32_t cookie) { return cookie == 7 ? kContext : nullptr; });
    const std::string bytes = BytesOf("000E 0070 001E 0000 00000007 0163");
    const FlatTD record(bytes.data(), bytes.size());
    EXPECT_EQ(TDIterReadWrite::UnflattenTD(reinterpret_cast<const int16_t*>(bytes.data()), nullptr, gJQAPIVersion).GetContext(), kContext);
    EXPECT_EQ(TDIterReadWrite::UnflattenTD(record, nullptr, gJQAPIVersion).GetContext(), nullptr);
    SetContextFromCookieProc(nullptr);
}

TEST(FlatReaderContext, IsNeededForManagedCode)
{
    StartedTypes types;
    static const JQContext* const kContext = reinterpret_cast<const JQContext*>(0x1000);
    const std::string bytes = BytesOf("0010 0070 0018 0103 02416200 03582E59");
    const FlatTD record(bytes.data(), bytes.size());
    const TDRDotNetRefnum td(TDIterReadWrite::UnflattenTD(record, kContext, gJQAPIVersion));
    EXPECT_EQ(td.GetContext(), kContext);
    ASSERT_TRUE(td.HasTypeName());
    EXPECT_EQ(td.GetDAZu().GetTypeName()->typeName, "X.Y");
    EXPECT_EQ(td.GetDAZu().GetTypeName()->assembly.name, "Ab");
}

TEST(FlatReaderNesting, HasALimit)
{
    StartedTypes types;
    std::string record = BytesOf("0004 0003");
    for (int32_t level = 0; level < 2000; level++) {
        const uint32_t size = record.size() + 4;
        record.insert(0, {char(size >> 8), char(size), 0, char(kTCPtrTo)});
        const TDR td = TDIterReadWrite::UnflattenTD(FlatTD(record.data(), record.size()), nullptr, gJQAPIVersion);
        ASSERT_EQ(td.IsValid(), level < kMaxTypeLevels) << level;
    }
}

// FQ_SOAK holds another number of them.
TEST(FlatReaderSoak, DamagedRecordsAreReadToTheirEndOrRefused)
{
    StartedTypes types;
    static constexpr uint32_t kVersions[] = {0x04502003, 0x06001FFF, 0x06102006, 0x06102024, 0x07004033, 0x08002034, 0x08002125, 0x08002130, gJQAPIVersion};
    const char* const soak = std::getenv("FQ_SOAK");
    std::mt19937 random;
    int32_t refused = 0;
    const int32_t rounds = soak ? std::atoi(soak) : 2000;
    for (int32_t round = 0; round < rounds; ++round) {
        DebugLines lines;
        const std::string first = BytesOf(kKinds[random() % std::size(kKinds)].record), second = BytesOf(kKinds[random() % std::size(kKinds)].record);
        const uint32_t size = 6 + first.size() + second.size();
        std::string cluster = {0, char(size), 0, char(kTCCluster), 0, 2};
        cluster += first + second;
        std::vector<uint8_t> record(cluster.begin(), cluster.end());
        for (uint32_t damage = random() % 4; damage; --damage)
            record[4 + random() % (size - 4)] = uint8_t(random() % 3 ? random() % 16 : random());
        const uint32_t version = kVersions[random() % std::size(kVersions)];
        if (random() % 2)
            (void)TDStandardize(record.data(), size, int32_t(random() % 2), version);
        (void)ClassifyOldTD(record.data(), size);
        const TDR td = TDIterReadWrite::UnflattenTD(FlatTD(record.data(), size), nullptr, version);
        refused += !td;
        EXPECT_EQ(td.CmpTD(td, 0), 0u);
        EXPECT_GE(td.DataSize(), 0);
    }
    EXPECT_GT(refused, rounds / 10);
    EXPECT_LT(refused, rounds - rounds / 10);
}
