#include "types/kinds/refnums/TDUDClassInst.h"
#include "support/DebugLines.h"
#include "support/Texts.h"
#include "types/core/IUDClassManagerForTDCore.h"
#include "types/core/StartedTypes.h"
#include "types/core/descriptors/TDCompare.h"
#include "types/kinds/FlatKinds.h"
#include "types/kinds/VisitedKind.h"
#include "types/kinds/containers/TDCluster.h"

namespace {
// Plays the manager of classes. Instances are numbers, and 1 is the default.
struct UDClasses : IUDClassManagerForTDCore {
    UDClasses() { Component<IUDClassManagerForTDCore>::Provide(this); }
    ~UDClasses() { Component<IUDClassManagerForTDCore>::Provide(nullptr); }

    bool isParent = false, matchesProbe = false;
    const char* newName = nullptr;
    MgErr writeErr = kNoErr, takeErr = kNoErr;
    std::vector<int32_t> released;
    TDR actual;

    static uint32_t& In(void* datum) { return *static_cast<uint32_t*>(datum); }
    bool IsParent(const TDROMId&, const TDROMId&) override { return isParent; }
    bool GetCurrentName(const TDROMId&, QualifiedName* name) override
    {
        if (newName)
            *name = QualifiedName(newName);
        return newName;
    }
    bool MatchesProbe(const TDROMId&, const TDR&) override { return matchesProbe; }
    MgErr TakeDefault(const TDR&, void* datum) override { return takeErr ? takeErr : (In(datum) = 1, kNoErr); }
    MgErr ReadData(const TDR&, JQDataReader* reader, void* datum) override
    {
        const uint32_t read = reader->ReadU32();
        if (datum)
            In(datum) = read;
        return kNoErr;
    }
    MgErr WriteData(const TDR&, JQDataWriter* writer, const void* datum) override
    {
        if (*static_cast<const uint32_t*>(datum) == 99)
            return kCorruptErr;
        writer->WriteU32(*static_cast<const uint32_t*>(datum));
        return kNoErr;
    }
    void Release(void* datum, bool mayCloseClass) override
    {
        released.push_back(mayCloseClass ? In(datum) : -In(datum));
        In(datum) = 0;
    }
    const TDR& GetTypeOfInstance(const void* datum) override { return In(const_cast<void*>(datum)) ? actual : GNullTD(); }
};

TDR Class(const char* name, const JQContext* context = nullptr, uint16_t flags = 0)
{
    uint8_t packed[256];
    EXPECT_EQ(QualifiedNameToPStrHack(QualifiedName(name), packed), kNoErr);
    return TDRUDClassInst(flags, context, packed, nullptr);
}

class TDUDClassInst : public testing::Test {
protected:
    StartedTypes m_types;
    UDClasses m_classes;
};
}  // namespace

TEST_F(TDUDClassInst, IsSavedWithItsClass)
{
    const TDR a = Class("A", nullptr, 1), base = TDRUDClassInst::ConstructUltBaseClass();
    EXPECT_EQ(FlatRecord(a), "000C0070" "001E" "0001" "03014100");
    EXPECT_EQ(FlatRecord(a, 0x08602011), "000C0070" "001E" "0001" "03014100");
    EXPECT_EQ(FlatRecord(a, 0x08602010), "00100070" "001E" "0001" "00000000" "03014100");
    EXPECT_EQ(FlatRecord(a, 0x08502033), "00100070" "001E" "0000" "00000000" "03014100");
    EXPECT_EQ(FlatRecord(Class("AB")), "000E0070" "001E" "0000" "040241420000");
    for (const uint32_t version : {kThisVersion, 0x08602010u})
        EXPECT_EQ(ReadRecord(FlatRecord(a, version), version), a);
    DebugLines lines;
    uint8_t packed[256];
    EXPECT_EQ(QualifiedNameToPStrHack(QualifiedName(std::string(255, 'a')), packed), kCorruptErr);
    EXPECT_EQ(lines.Take(), (std::vector<DebugLine>{{kDWarnInternal, "Cannot build PStr Hack from QualifiedName"}}));
    EXPECT_EQ(VisitedKind::Of(a), "UDClassInst");
    EXPECT_EQ(a.CloneOrCheckOut().CheckIn(), a);
    EXPECT_EQ(TDRUDClassInst(base).GetDAZu().GetContext(), AnyContext());
    EXPECT_EQ(base, TDRUDClassInst::ConstructUltBaseClass());

    m_classes.newName = "New";
    EXPECT_EQ(FlatRecord(a), "000E0070" "001E" "0001" "05034E657700");
    const std::string tooLong(300, 'x');
    m_classes.newName = tooLong.c_str();
    EXPECT_EQ(FlatRecord(a), "000C0070" "001E" "0001" "03014100") << "the new name is too long, so the stored name must remain";
}

TEST_F(TDUDClassInst, RefusesDamagedNames)
{
    DebugLines lines;
    const struct {
        const char* record;
        const char* name;  // null if the record is refused
    } cases[] = {
        {"000A0070" "001E" "0000" "0000", nullptr},
        {"000C0070" "001E" "0000" "03094100", nullptr},
        {"000A0070" "001E" "0000" "0100", nullptr},
        {"000C0070" "001E" "0000" "034F6C64", "Old"},
        {"000E0070" "001E" "0000" "050141014200", "A:B"},
    };
    for (const auto& c : cases) {
        const TDRUDClassInst td(ReadRecord(c.record));
        std::string name;
        EXPECT_EQ(td.IsValid(), c.name != nullptr) << c.record;
        EXPECT_EQ(td.GetDAZu().GetQualifiedName().ToString(name), kNoErr);
        EXPECT_EQ(name, c.name ? c.name : "");
    }
    EXPECT_FALSE(TDRUDClassInst(0, nullptr, PText(""), nullptr));
    EXPECT_TRUE(TDRUDClassInst(2, nullptr, PText("x"), nullptr));
    EXPECT_EQ(lines.Take().back(), (DebugLine{kDWarnInternal, "A flag was used that wasn't part of kALL_USED_FLAGS_MASK"}));
}

TEST_F(TDUDClassInst, ComparesClasses)
{
    const auto* const one = reinterpret_cast<const JQContext*>(8);
    const TDR a = Class("A"), lower = Class("a"), b = Class("B"), elsewhere = Class("A", one), anywhere = Class("A", AnyContext());
    EXPECT_NE(a, lower);
    EXPECT_EQ(a.CmpTD(lower, 0), 0u);
    EXPECT_EQ(a.CmpTD(b, 0), 0x40u);
    EXPECT_EQ(a.CmpTD(elsewhere, 0), 0x100u);
    EXPECT_EQ(anywhere.CmpTD(elsewhere, 0), 0u);
    EXPECT_EQ(a.CmpTD(b, kCmpAnyObject), 0u);
    EXPECT_EQ(a.CmpTD(b, 0x10000), 2u);
    m_classes.isParent = true;
    EXPECT_EQ(a.CmpTD(b, 0), 0x40u);
    EXPECT_EQ(a.CmpTD(b, kCmpConvertible), 2u);
    EXPECT_EQ(a.CmpTD(b, kCmpConvertible | kCmpNoTypedefs), 0u);

    m_classes.actual = b;
    uint32_t instance = 5;
    TDR found;
    EXPECT_EQ(a.CompareClassData(7, &instance, a, &found), 2);
    EXPECT_EQ(found, b);
    instance = 0;
    EXPECT_EQ(a.CompareClassData(7, &instance, a, &found), 7);

    const TDR probe = TDRCluster("probe");
    EXPECT_EQ(probe.CmpTD(a, 0x100), uint32_t(kDiffType));
    m_classes.matchesProbe = true;
    EXPECT_EQ(probe.CmpTD(a, 0x100), 0u);
}

TEST_F(TDUDClassInst, LeavesDataToTheirClass)
{
    const TDR a = Class("A");
    uint32_t data[] = {7, 8};
    EXPECT_EQ(a.InflateDefData(&data[0], kKeepsContent, kClearsFirst), kNoErr);
    EXPECT_EQ(data[0], 7u);
    EXPECT_EQ(a.InflateDefData(&data[0], kForNewDatum, kClearsFirst), kNoErr);
    EXPECT_EQ(data[0], 1u);
    EXPECT_EQ(FlatData(a, data, 2), "0000000100000008");
    EXPECT_EQ(ReadFlatData(a, "0000000500000006", data, 2), kNoErr);
    EXPECT_EQ(data[1], 6u);

    EXPECT_EQ(a.DeflateData(data, data + 2, true), 0);
    EXPECT_EQ(m_classes.released, (std::vector<int32_t>{5, 6}));
    EXPECT_EQ(data[0], 0u);
    a.DeflateData(data, data + 1, false);
    EXPECT_EQ(data[0], 1u);
    m_classes.takeErr = kNotFoundErr;
    DebugLines lines;
    a.DeflateData(data, data + 1, false);
    EXPECT_EQ(data[0], 0u);
    EXPECT_EQ(lines.Take(), (std::vector<DebugLine>{{kDWarn, "Cannot reinitialize to default default."}}));
}

// Without a manager of classes, no class can be found.
TEST(TDUDClassInstAlone, SaysThatClassesAreMissing)
{
    const StartedTypes types;
    const TDR a = Class("A");
    uint32_t instance = 7;
    EXPECT_EQ(a.InflateDefData(&instance, kForNewDatum, kClearsFirst), kNotFoundErr);
    EXPECT_EQ(ReadFlatData(a, "00000005", &instance, 1), kNotFoundErr);
    EXPECT_EQ(a.CopyData(&instance, &instance, nullptr, 0), kNotFoundErr);
}
