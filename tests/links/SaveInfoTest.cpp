/*
 * Reads saved references back, first as single records and then as whole blocks that a unit turns
 * into its references. Record writes the bytes for a given version, and the info classes unflatten
 * them relative to the refer "Lib:Unit". The block tests build their bytes by hand, read them
 * through UnFlattenRefs and count the references that result. The last of them damages the bytes
 * at random and asks only that the unit can still be removed.
 */
#include "links/SavedRecord.h"
#include "links/StandardKinds.h"
#include "units/graph/LinkedUnits.h"
#include <random>

namespace {

class SaveInfoTest : public LinkGraphTest {
    AlignedTypes m_types;
};

}  // namespace

// A saved name, the count that follows it in the given version, and the name expected when
// "Lib:Unit" is the refer.
struct NameCase {
    const char* name;
    uint32_t version;
    const char* saved;
    int size;         // of the count, in bytes
    uint32_t count;
    bool isAbsolute;
    const char* expected;
};
class SavedNameTest : public SaveInfoTest, public testing::WithParamInterface<NameCase> {};

TEST_P(SavedNameTest, BeginsWhereTheCountSays)
{
    const NameCase& c = GetParam();
    Record record(c.version);
    record.Name(c.saved);
    // The width depends on the version: a size of 1 writes one byte, 4 writes four, and 0 leaves
    // the count out.
    if (c.size == 1)
        record.writer.WriteBool(c.count);
    if (c.size == 4)
        record.writer.WriteU32(c.count);
    BasicLinkSaveInfo info(kCallRef);
    // Has to be set before the read, because it influences how the name is put together.
    info.nameIsAbsolute = c.isAbsolute;
    ASSERT_EQ(record.Read(&info), kNoErr);
    std::string name;
    EXPECT_EQ(info.name.ToString(name), kNoErr);
    EXPECT_EQ(name, c.expected);
}

// In the newer cases a count of 0 means a whole name. Otherwise the name continues that of the
// refer "Lib:Unit" after count - 1 parts are dropped from its end: 1 gives "Lib:Unit:Item" and 2
// gives "Lib:Item". A count far beyond the two parts leaves just "Item".
INSTANTIATE_TEST_SUITE_P(Versions, SavedNameTest, testing::Values(
    NameCase{"NoCount",      0x08502024, "Item", 0, 0, false, "Item"},
    NameCase{"EmptyParts",   0x08602030, ":Sub", 1, 1, false, "Lib:Sub"},
    NameCase{"Absolute",     0x08602030, ":Sub", 1, 1, true,  "Sub"},
    NameCase{"WholeName",    0x08602031, "Item", 4, 0, false, "Item"},
    NameCase{"InsideRefer",  0x08602031, "Item", 4, 1, false, "Lib:Unit:Item"},
    NameCase{"BesideRefer",  kToday,     "Item", 4, 2, false, "Lib:Item"},
    NameCase{"BeyondTheTop", kToday,     "Item", 4, 0xFFFFFFFF, false, "Item"}),
    [](const auto& info) { return info.param.name; });

TEST_F(SaveInfoTest, ReadsOffsetsAsFarAsThereAreAny)
{
    Record good(kToday);
    // The 2 is followed by the offsets 1000 and 1008, then the 1 by a single preallocated offset,
    // 1008.
    good.Typed("Sub").writer.WriteU32(2);
    for (const int32_t number : {1000, 1008, 1, 1008})
        good.writer.WriteI32(number);
    DSToDSLinkSaveInfo info(MakeQuadChar("DSDS"));
    EXPECT_EQ(good.Read(&info), kNoErr);
    EXPECT_EQ(info.offsets.Count(), 2);
    EXPECT_EQ(info.preallocOffsets.At(0), 1008);

    Record bad(kToday);
    // No offsets follow this count. At four bytes each, its size computed in 32 bits would wrap to
    // 4, and as a signed number it is negative, so neither may slip through the check.
    bad.Typed("Sub").writer.WriteU32(0x80000001);
    EXPECT_EQ(bad.Read(&info), kCorruptErr);
}

TEST_F(SaveInfoTest, OnlyOrdinaryCallsAreInlined)
{
    const char text[] = "01020304-0506-0708-090a-0b0c0d0e0f10";
    Record inlined(kToday + 0x10000);
    inlined.Typed("Sub").writer.WriteBool(1);
    // 36 characters without the terminating zero of the array.
    inlined.writer.WriteBytes(text, 36);
    KQToInlineSigSaveInfo call(kCallRef), other(kProgramReturnRef);
    EXPECT_EQ(inlined.Read(&call), kNoErr);
    EXPECT_TRUE(call.inlineFlag);
    // The digits of a group are read as bytes with the lowest first: "01020304" becomes 0x04030201
    // and "0708" becomes 0x0807.
    EXPECT_EQ(call.inlineGuid.data1, 0x04030201u);
    EXPECT_EQ(call.inlineGuid.data3, 0x0807u);
    // For this kind the record holds neither flag nor identifier. Reading must stop before them,
    // as Read also checks that all bytes are used up and no more.
    EXPECT_EQ(Record(kToday + 0x10000).Typed("Sub").Read(&other), kNoErr);
    EXPECT_FALSE(other.inlineFlag);
}

// -- Blocks of records

class LinkBlockTest : public LinkedUnits {
protected:
    // UnFlattenRefs meets the kinds as codes in the block, so they are registered for as long as
    // the fixture lives.
    LinkBlockTest() { RegisterLinkRefKinds(StandardLinkRefKinds()); }
    ~LinkBlockTest() override { UnregisterLinkRefKinds(); }

    // Builds a block as a unit has it in a file: a head that starts with 1, one record starting
    // with 2 for each pair of kind and name, and a closing 3. The records must have the layout
    // that their kind reads, or all that follow are misread.
    static UHandle Block(const std::vector<std::pair<QuadChar, std::string>>& refs)
    {
        HandleOutputBuf buffer(256);
        JQDataWriter writer(&buffer, kToday, GetNonSwappingEndianizer());
        writer.WriteI16(1);
        writer.Write4Char(kKQLinkObjType);
        writer.WriteI32(0);
        writer.WriteI32(refs.size());
        for (const auto& [kind, name] : refs) {
            writer.WriteI16(2);
            writer.Write4Char(kind);
            writer.Align(4);
            EXPECT_EQ(NameOf(name).Flatten(&writer), kNoErr);
            writer.Align(2);
            PathRef path = UnixPath("/c/" + name);
            writer.WritePath(&path);
            // As in Record::Typed, a zero count for a whole name, no type, and zeros for the
            // library. The static kind has four more bytes, and kCallRef one more at its end.
            writer.WriteU32(0);
            writer.WriteU16(0);
            writer.WriteZeros(kind == KQToStaticKQLinkRef::kType ? 28 : 24);
            if (kind == kCallRef)
                writer.WriteBool(0);
        }
        writer.WriteI16(3);
        // The handle passes to the caller, who has to dispose of it.
        return buffer.GetHandle(true);
    }
    static MgErr Read(Gexon* unit, UHandle block)
    {
        TMTypeList types;
        JQDataOptions options(&types, nullptr, kToday, false, false);
        LoadState load(unit->m_identity, LoadStateFlags::kNone);
        return unit->m_linkObj->UnFlattenRefs(&options, block, &load);
    }
};

TEST_F(LinkBlockTest, MakesOneReferenceForEachUnit)
{
    Gexon* const callee = Unit("Callee");
    Gexon* const unit = Unit("Unit");
    // Four records give three references: "Callee" and "callee" of the same kind become one, the
    // static kind stays separate, and "Missing" is kept although no such unit exists.
    const UHandle block = Block({{kCallRef, "Callee"}, {kCallRef, "callee"}, {KQToStaticKQLinkRef::kType, "Callee"}, {kCallRef, "Missing"}});
    EXPECT_EQ(Read(unit, block), kNoErr);
    EXPECT_EQ(unit->m_linkObj->GetRefs().Count(), 3);
    EXPECT_EQ(callee->CallerIndex(unit), 0);
    DSDisposeHandle(block);
}

TEST_F(LinkBlockTest, RecordsOfDataSpacesAreNoneOfUnits)
{
    for (const QuadChar kind : {MakeQuadChar("DSDS"), MakeQuadChar("DSSV"), MakeQuadChar("DSCB"), MakeQuadChar("DSEF")}) {
        const UHandle block = Block({{kind, "Callee"}});
        EXPECT_EQ(Read(Unit("Unit"), block), kCorruptErr);
        DSDisposeHandle(block);
    }
}

TEST_F(LinkBlockTest, SurvivesAnyDamage)
{
    Unit("Callee");
    const UHandle block = Block({{kCallRef, "Callee"}, {KQToStaticKQLinkRef::kType, "Lib:Other"}, {kAdaptiveRef, "Missing"}});
    // A copy of the intact bytes, from which the block is restored after each round, so damage
    // does not add up.
    const std::vector<uint8_t> good(*block, *block + DSGetHandleSize(block));
    std::mt19937 random(19);
    for (int i = 0; i < 2000; i++) {
        // Changes one to three bytes. One change in four writes 0xFF, which tends to produce huge
        // or negative counts and lengths.
        for (int changes = 1 + random() % 3; changes > 0; changes--)
            (*block)[random() % good.size()] = uint8_t(random() % 4 ? random() : 0xFF);
        Gexon* const unit = Unit("Unit");
        (void)Read(unit, block);
        // Whatever was read, the unit must still come apart cleanly. This also frees its name for
        // the next round.
        EXPECT_EQ(unit->m_linkObj->RemoveNoRecurse(), kNoErr);
        std::copy(good.begin(), good.end(), *block);
    }
    DSDisposeHandle(block);
}
