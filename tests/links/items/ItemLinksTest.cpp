/*
 * Builds link records in memory with LinkBlock, reads them into the link object of a unit and
 * checks which references come out and what they hold. One table covers records that are read and
 * then dropped; the other tests cover references to files, symbols, library data and named
 * callees. A test fills a block, calls Read, and looks at the result through RefOf. Where the
 * referee is found in a second step, LoadRefees runs in between with a LoadState. Tests that call
 * Unit("Unit") again count on getting the same unit back.
 */
#include "links/items/FileLinks.h"
#include "links/items/LibraryDataLinks.h"
#include "links/items/LinkBlock.h"
#include "links/items/NamedLinks.h"
#include "links/items/OneValueLibrary.h"
#include "links/items/SymbolLinks.h"
#include "support/TempRoot.h"
#include "units/graph/UnitsWithData.h"
#include <fstream>

// The text has 36 characters. Item puts it in braces, while other records take it raw. Its first
// group comes back as the number 0x01020304 in the test of named calls.
constexpr char kGuid[] = "01020304-0506-0708-090a-0b0c0d0e0f10";

// -- Records that are skipped

struct DroppedRecord {
    // This also becomes the suffix of the test's name, so it must be unique in the table and
    // consist of letters and digits.
    const char* name;
    // Four characters and the closing zero; a kind of another length doesn't compile.
    const char (&kind)[5];
    // Block and reader both get this version, which selects the layout of the record.
    uint32_t version;
    // Writes what follows the tag and the kind, which Begin has already written. As this is a
    // plain function pointer, the lambdas in the table can't capture anything.
    void (*write)(LinkBlock& block);
};
// GoogleTest finds this function by the type of its argument and prints the name instead of the
// bytes of the struct.
static void PrintTo(const DroppedRecord& record, std::ostream* out) { *out << record.name; }

// LinkBlocks is a test fixture already, so the parameter comes from WithParamInterface;
// TestWithParam would bring in testing::Test a second time.
class DroppedRecordTest : public LinkBlocks, public testing::WithParamInterface<DroppedRecord> {};

TEST_P(DroppedRecordTest, EndsWhereTheNextBegins)
{
    Gexon* const unit = Unit("Unit");
    LinkBlock block(GetParam().version);
    // The same record is written twice because a dropped record leaves no other trace. If the
    // reader took a byte too few or too many from the first, it would miss the tag of the second
    // and Read would fail.
    for (int i = 0; i < 2; i++)
        GetParam().write(block.Begin(MakeQuadChar(GetParam().kind)));
    EXPECT_EQ(block.Read(unit->m_linkObj), kNoErr);
    EXPECT_EQ(unit->m_linkObj->GetRefs().Count(), 0);
}

// The shared start of XVPR and EiVr records: a name and three texts, of which the last is the GUID
// in braces, 38 characters long.
static void Item(LinkBlock& block) { block.Name("Item").Text("a").Text("").Text("{" + std::string(kGuid) + "}"); }
// Neighbouring versions pin the point where a layout changes. At 0x08002146 a KQHQ record ends
// after its typed name, at 0x08002147 twelve more bytes follow; an EiVr record gains one byte
// between 0x08006098 and 0x08006099. When a layout changes in the reader, both sides of the limit
// need a row here.
INSTANTIATE_TEST_SUITE_P(Kinds, DroppedRecordTest, testing::Values(
    DroppedRecord{"HexletOffsets",        "KQHQ", 0x08002146, [](LinkBlock& block) { block.OldTypedName("Hexlet"); }},
    DroppedRecord{"HexletOffsetsNumbers", "KQHQ", 0x08002147, [](LinkBlock& block) { block.OldTypedName("Hexlet").Zeros(12); }},
    DroppedRecord{"HexletTyped",          "KQHQ", 0x08002183, [](LinkBlock& block) { block.OldTypedName("Hexlet").Zeros(12); }},
    DroppedRecord{"HexletPlain",          "KQHQ", 0x08002184, [](LinkBlock& block) { block.Name("Hexlet").Zeros(12); }},
    DroppedRecord{"Wiglet",               "KQZQ", kNewestFile, [](LinkBlock& block) { block.Name("Wiglet").Zeros(12); }},
    DroppedRecord{"ProjectItem",          "XVPR", kNewestFile, [](LinkBlock& block) { Item(block), block.Zeros(1); }},
    DroppedRecord{"EIOWithoutFlag",       "EiVr", 0x08006098, [](LinkBlock& block) { Item(block), block.Text("eio"); }},
    DroppedRecord{"EIO",                  "EiVr", 0x08006099, [](LinkBlock& block) { Item(block), block.Text("eio").Zeros(1); }},
    DroppedRecord{"TypeLibrary",          "AXVT", kNewestFile, [](LinkBlock& block) { block.TypedName("Library").Number(1).Number(8).Zeros(40); }},
    DroppedRecord{"File",                 "KQXF", kNewestFile, [](LinkBlock& block) { block.Number(1).Path("/c/a").Align(4); }},
    DroppedRecord{"FileOffsetsOld",       "HQFP", 0x08002157, [](LinkBlock& block) { block.Path("/c/a").Align(4).Number(1).Number(8); }},
    DroppedRecord{"FileOffsets",          "HOXF", 0x08002158, [](LinkBlock& block) { block.Number(1).Path("/c/a").Align(4).Number(1).Number(8); }},
    DroppedRecord{"FileNoOffsets",        "HOXF", kNewestFile, [](LinkBlock& block) { block.Number(1).Path("/c/a").Align(4).Number(uint32_t(-1)); }},
    DroppedRecord{"InstanceToGeneric",    "IVGV", kNewestFile, [](LinkBlock& block) { block.Name("Generic").Raw(kGuid); }},
    DroppedRecord{"InstanceWithoutName",  "KQIV", 0x09004031, [](LinkBlock& block) { block.TypedName("Generic"); }},
    DroppedRecord{"ScriptWithoutLink",    "KQQN", 0x08506018, [](LinkBlock& block) { block.Name("f").Number(2).Align(1).Zeros(4).Path("/c/f"); }},
    DroppedRecord{"ScriptPaths",          "KQQN", 0x08506019, [](LinkBlock& block) { block.Name("f").Number(0).Zeros(4).Path("/c/f").Number(1).Path("/c/g"); }},
    DroppedRecord{"ScriptExtraWord",      "KQQN", 0x09002163, [](LinkBlock& block) { block.Name("f").Number(2).Zeros(4).Path("/c/f").Number(0).Align(4).Zeros(4); }}),
    [](const auto& info) { return info.param.name; });

TEST_F(LinkBlocks, AGuidOfTheWrongLengthIsAnErrorOfItsRecord)
{
    LinkBlock block;
    // The record is complete except that its GUID has 3 characters instead of 38. Records of this
    // kind are dropped when they are well formed, so the error shows that the GUID is checked all
    // the same.
    block.Begin(MakeQuadChar("XVPR")).Name("Item").Text("").Text("").Text("{1}").Zeros(1);
    EXPECT_EQ(block.Read(Unit("Unit")->m_linkObj), 121);
}

// -- Files

class FileLinksTest : public LinkBlocks {
protected:
    // The stream is a temporary, so the file is written and closed when the statement ends, before
    // a record is read.
    void Write(const std::string& name) { std::ofstream(m_root.HostPath() / name) << "text"; }
    // Reads a single record of the kind Ref into the unit. Without a load state, LinkBlock::Read
    // makes one of its own; a test that wants to look at the state afterwards must pass it.
    template <class Ref> Ref* ReadRef(Gexon* unit, const std::string& path, uint32_t time, LoadState* load = nullptr)
    {
        LinkBlock block;
        block.Begin(Ref::kType).Name("data.txt", path).Text("link").Align(4).Number(time);
        EXPECT_EQ(block.Read(unit->m_linkObj, load), kNoErr);
        // This is the unit's first reference, whichever record made it. Null means that the unit
        // kept none, or that the first is of another kind.
        return unit->m_linkObj->GetRefs().Count() ? RefOf<Ref>(unit) : nullptr;
    }

private:
    // Paths such as /data.txt lead into this folder, which is where Write puts its files.
    TempRoot m_root;
};

TEST_F(FileLinksTest, TheUnitLearnsWhenTheFileWasChanged)
{
    Write("data.txt");
    // The record says 5, but the file has just been written. A time above 3,000,000,000, which is
    // January 1999 when counted from 1904, can therefore only have come from the file.
    const auto* const ref = ReadRef<KQToFileLinkRef>(Unit("Unit"), "/data.txt", 5);
    ASSERT_TRUE(ref->GetRefee());
    EXPECT_GT(ref->RecordedTime(), 3000000000u);  // seconds since 1904
    // The marker for a missing file is itself a large number and would pass the check above, so it
    // has to be ruled out here.
    EXPECT_LT(ref->RecordedTime(), KQToFileLinkRef::kMissingFile);
    EXPECT_EQ(ref->GetLinkageName(), "link");
}

TEST_F(FileLinksTest, AMissingFileIsNoErrorOfTheUnit)
{
    Gexon* const unit = Unit("Unit");
    LoadState load(unit->m_identity, LoadStateFlags::kNoDialog);
    // The quiet kind must come first. Both kinds look for the same missing file with the same load
    // state, and after the second one the name is in missingFiles, so the checks below would no
    // longer tell them apart.
    const auto* const quiet = ReadRef<KQToFileNoWarnLinkRef>(unit, "/data.txt", 5, &load);
    EXPECT_EQ(quiet->GetRefee(), nullptr);
    EXPECT_EQ(quiet->RecordedTime(), KQToFileLinkRef::kMissingFile);
    EXPECT_FALSE(quiet->PatchStatusBad());
    EXPECT_FALSE(load.missingFiles.Contains(NameOf("data.txt")));
    EXPECT_FALSE(load.flags.Has(LoadStateFlags::kNoSearch));
    ReadRef<KQToFileLinkRef>(unit, "/data.txt", 5, &load);
    EXPECT_TRUE(load.missingFiles.Contains(NameOf("data.txt")));
}

// The record is still read without error, as ReadRef checks; null means that no reference was made
// from it.
TEST_F(FileLinksTest, LenientUnitsKnowNoFiles) { EXPECT_FALSE(ReadRef<KQToFileLinkRef>(Unit("Unit", kKQNoDiagram), "/data.txt", 5)); }

// -- Symbols

static LinkBlock& Symbol(LinkBlock& block, const char* linkageName, const std::string& value, uint8_t defined)
{
    // The name is the same in all these records, so callers vary the linkage name, the value and
    // the flag.
    block.Begin(KQToCCSymbolLinkRef::kType).Name("DEBUG").Text(linkageName).Text(value);
    // LinkBlock has no part for a single byte, so this goes to the writer directly; the comma then
    // hands back the block for further parts.
    return block.writer.WriteU8(defined), block;
}

TEST_F(LinkBlocks, OneSymbolMayHaveSeveralLinkageNames)
{
    Gexon* const unit = Unit("Unit");
    LinkBlock block;
    // Symbol and linkage name together make a reference. The second "a" repeats the first, so
    // three records leave two references.
    for (const char* name : {"a", "b", "a"})
        Symbol(block, name, "on", 1);
    EXPECT_EQ(block.Read(unit->m_linkObj), kNoErr);
    ASSERT_EQ(unit->m_linkObj->GetRefs().Count(), 2);
    LoadState load(unit->m_identity, LoadStateFlags::kNoDialog);
    // Reading alone keeps what the records say. This call finds the symbol, which both references
    // then share.
    EXPECT_EQ(unit->m_linkObj->LoadRefees(&load, true, 0), kNoErr);
    const auto *const first = RefOf<KQToCCSymbolLinkRef>(unit, 0), *const second = RefOf<KQToCCSymbolLinkRef>(unit, 1);
    EXPECT_TRUE(first->GetRefee());
    EXPECT_EQ(first->GetRefee(), second->GetRefee());
    EXPECT_EQ(first->GetInfo().value, "");  // the present value of the symbol
    EXPECT_TRUE(first->GetInfo().defined);
}

// While a reference loads its symbol, it may be merged with another one that turns out to mean the same symbol, and be deleted.
TEST_F(LinkBlocks, TwoNamesOfOneSymbolBecomeOneReference)
{
    Gexon* const unit = Unit("Unit");
    LinkBlock block;
    // The linkage name is the same in both records, since two different ones would keep the
    // references apart even with one symbol.
    for (const char* name : {"DEBUG", "Lib:DEBUG"})
        block.Begin(KQToCCSymbolLinkRef::kType).Name(name).Text("a").Text("on").Zeros(1);
    EXPECT_EQ(block.Read(unit->m_linkObj), kNoErr);
    LoadState load(unit->m_identity, LoadStateFlags::kNoDialog);
    EXPECT_EQ(unit->m_linkObj->LoadRefees(&load, true, 0), kNoErr);
    // The reference is fetched after loading; a pointer taken earlier could belong to the one that
    // was merged away.
    ASSERT_EQ(unit->m_linkObj->GetRefs().Count(), 1);
    EXPECT_TRUE(RefOf<KQToCCSymbolLinkRef>(unit)->GetRefee());
}

class DataSpaceSymbolTest : public UnitsWithData {};

// References of data spaces write into the data space, which this kind can't do. So a record of it there is damaged.
TEST_F(DataSpaceSymbolTest, IsADamagedRecord)
{
    // This fixture doesn't derive from LinkBlocks, so the test registers the kinds itself and must
    // take them back at its end. The check in between is an EXPECT, which lets the last line run
    // even if it fails.
    RegisterItemLinkRefKinds();
    LinkBlock block;
    Symbol(block, "a", "on", 1);
    EXPECT_EQ(block.Read(UnitWithData("Unit")), kCorruptErr);
    UnregisterLinkRefKinds();
}

TEST_F(LinkBlocks, OnlyOneMeansDefined)
{
    LinkBlock block;
    // The byte 2 is neither of the usual values of a flag. It tells a comparison with 1 from a
    // test for anything but zero.
    Symbol(block, "a", "on", 2);
    EXPECT_EQ(block.Read(Unit("Unit")->m_linkObj), kNoErr);
    EXPECT_FALSE(RefOf<KQToCCSymbolLinkRef>(Unit("Unit"))->GetInfo().defined);
    // No referees are loaded in this test, so the value is still the recorded one.
    EXPECT_EQ(RefOf<KQToCCSymbolLinkRef>(Unit("Unit"))->GetInfo().value, "on");
}

// -- Data of libraries

namespace {

class LibraryDataTest : public LinkBlocks {
protected:
    // Reads a record whose recorded value is an empty variant and then loads the referee, which is
    // when that value is compared with the library's. Set up m_library before the call.
    KQToLibraryDataLinkRef* ReadAndLoad(Gexon* unit)
    {
        LinkBlock block;
        block.Begin(KQToLibraryDataLinkRef::kType).Name("Lib:Item", "/c/Lib").Text("link");
        block.Number(kNewestFile).Zeros(2 + 4);  // an empty variant
        block.writer.WriteBool(1);
        EXPECT_EQ(block.Read(unit->m_linkObj), kNoErr);
        // Cleared between reading and loading, so that WasMarked tells what loading did and
        // nothing earlier.
        unit->m_persistFlags1 &= ~kKQBadSubKQLink;
        LoadState load(unit->m_identity, LoadStateFlags::kNoDialog);
        EXPECT_EQ(unit->m_linkObj->LoadRefees(&load, true, 0), kNoErr);
        return RefOf<KQToLibraryDataLinkRef>(unit);
    }
    // Asking also clears the mark: exchange stores the flags without the bit and returns the old
    // ones. A second call gives false unless the unit was marked again in between.
    static bool WasMarked(Gexon* unit) { return bool(std::exchange(unit->m_persistFlags1, unit->m_persistFlags1 & ~kKQBadSubKQLink) & kKQBadSubKQLink); }

    // As a member of the derived fixture, the library goes away before the base class unregisters
    // the link kinds.
    OneValueLibrary m_library;
};

}  // namespace

TEST_F(LibraryDataTest, AnotherValueMarksTheUnitOnce)
{
    // The record holds an empty variant, so a library value of true counts as a change.
    m_library.Set(1);
    Gexon* const unit = Unit("Unit");
    KQToLibraryDataLinkRef* const ref = ReadAndLoad(unit);
    ASSERT_TRUE(ref->GetRefee());
    EXPECT_TRUE(WasMarked(unit));
    EXPECT_EQ(JqVariantCompare(ref->GetInfo().value.Get(), &m_library.value), 0);
    // The reference took over the library's value while loading. Setting the same referee again
    // compares equal values, and the mark, cleared by the check above, stays off.
    EXPECT_EQ(ref->ChangeRefee(ref->GetRefee()), kNoErr);
    EXPECT_FALSE(WasMarked(unit));
    // The reference names Lib:Item, but the object that really has to be loaded for it is the
    // library Lib.
    EXPECT_EQ(ref->GetRealLinkObjIdentity().CompareFull(Ident("Lib", "/c/Lib")), 0);
}

TEST_F(LibraryDataTest, TheSameValueIsNoNews)
{
    // The library's value was never set, so it equals the empty variant in the record.
    Gexon* const unit = Unit("Unit");
    EXPECT_TRUE(ReadAndLoad(unit)->GetRefee());
    EXPECT_FALSE(WasMarked(unit));
}

TEST_F(LibraryDataTest, AMissingItemMarksTheUnit)
{
    // The lookup now falls through to the base class. The reference survives without a referee,
    // and the unit is marked although there is no value to compare.
    m_library.hasItem = false;
    Gexon* const unit = Unit("Unit");
    const KQToLibraryDataLinkRef* const ref = ReadAndLoad(unit);
    EXPECT_FALSE(ref->GetRefee());
    EXPECT_FALSE(ref->GetInfo().defined);
    EXPECT_TRUE(WasMarked(unit));
}

// -- Named calls

TEST_F(LinkBlocks, ANamedCallKeepsTheLastGuid)
{
    Gexon *const callee = Unit("Callee"), *const unit = Unit("Unit");
    LinkBlock block;
    // The two records differ in the GUID alone and so become one reference. kGuid comes last and
    // must win; with the order reversed, data1 would be 0xffffffff.
    for (const char* guid : {"ffffffff-0506-0708-090a-0b0c0d0e0f10", kGuid})
        block.Begin(KQToKQNamedLinkRef::kType).TypedName("Callee", "/c/Callee").Text("link").Raw(guid);
    EXPECT_EQ(block.Read(unit->m_linkObj), kNoErr);
    ASSERT_EQ(unit->m_linkObj->GetRefs().Count(), 1);
    const auto* const ref = RefOf<KQToKQNamedLinkRef>(unit);
    // LoadRefees isn't called here. The callee is already in memory, so reading the record is
    // enough to link the two, and the callee lists the unit as its caller.
    EXPECT_EQ(ref->GetRefee(), callee->m_linkObj);
    EXPECT_EQ(ref->GetGuid().data1, 0x01020304u);
    EXPECT_EQ(callee->CallerIndex(unit), 0);
    EXPECT_TRUE(ref->IsDependencyForDownload());
}
