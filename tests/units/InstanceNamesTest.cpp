/*
 * Follows the names of instances that live inside an owner's file. The first tests turn an owner's
 * identity into that of an instance and back, correct it after a file was renamed, and parse the
 * older one-string form. The last builds small resource files in memory and lets InstanceKQTable
 * read them through TableSource, in both the old and the new layout, damaged blocks included.
 * MakeUniqueInstanceName links the halves, as the old layout lists its instances under such
 * strings.
 */
#include "support/MemResFile.h"
#include "units/instances/InstanceNames.h"
#include "units/instances/InstanceKQTable.h"
#include "units/LoadInstrumentSource.h"
#include "units/UnitsFixture.h"
#include <algorithm>

class InstanceNames : public UnitsTest {};

TEST_F(InstanceNames, LeadToTheOwnerAndBack)
{
    const LinkIdentity owner = Named({"Lib", "Owner.kq"}, "/c/Owner.kq");
    // The name gains two parts, Instance and Step, but the path gains just one, Step. Going back
    // to the owner has to strip each accordingly.
    const LinkIdentity step = ComputeInstanceIdentity(owner, "Step");
    EXPECT_EQ(step.GetDelimitedName(), "Lib:Owner.kq:Instance:Step");
    EXPECT_EQ(step.GetPath()->ToString(PathRef::kStringUnix), "/c/Owner.kq/Step");
    EXPECT_TRUE(IsEmbeddedInstanceIdentity(step));
    EXPECT_TRUE(ComputeOwnerIdentity(step) == owner);
    EXPECT_EQ(ComputeOwnerIdentity(step).GetPath()->ToString(PathRef::kStringUnix), "/c/Owner.kq");

    // The marker is compared with its case, and it needs a part after it: Instance on its own is
    // an ordinary name.
    EXPECT_FALSE(IsEmbeddedInstanceIdentity(Named({"Owner", "instance", "Step"})));
    EXPECT_FALSE(IsEmbeddedInstanceIdentity(Named({"Instance"})));
    QualifiedName name;
    // With nothing before the marker the owner's name is empty, yet the call succeeds; a name
    // without the marker fails.
    ASSERT_EQ(ComputeOwnerName(Named({"Instance", "Step"}).GetName(), &name), kNoErr);
    EXPECT_TRUE(name.EqualsExact(QualifiedName("")));
    EXPECT_EQ(ComputeOwnerName(QualifiedName("Step"), &name), kFailureErr);
    EXPECT_EQ(m_lines.Take().size(), 1u);
}

TEST_F(InstanceNames, TakeTheNameOfTheOutermostFile)
{
    // The path says New.kq where the name says Old.kq. Only the part naming the outermost file
    // follows the path; Lib and the nested A and B stay.
    LinkIdentity inner = ComputeInstanceIdentity(ComputeInstanceIdentity(Named({"Lib", "Old.kq"}, "/c/New.kq"), "A"), "B");
    ASSERT_EQ(NormalizeInstanceIdentityForFile(&inner), kNoErr);
    EXPECT_EQ(inner.GetDelimitedName(), "Lib:New.kq:Instance:A:Instance:B");
    // An identity that is no instance is left as it is, even though its name and path disagree,
    // and the call still reports success.
    LinkIdentity plain = Named({"Old.kq"}, "/c/New.kq");
    ASSERT_EQ(NormalizeInstanceIdentityForFile(&plain), kNoErr);
    EXPECT_EQ(plain.GetDelimitedName(), "Old.kq");
}

TEST_F(InstanceNames, ReadTheirOldForm)
{
    const std::string text = MakeUniqueInstanceName("abc", 7);
    // After the prefix come the right-aligned number 7, the length 3, the name of that length and
    // the ending.
    EXPECT_EQ(text, "Instance           7  3abc .kq");
    std::string name;
    int32_t number = 0;
    ASSERT_TRUE(ParseUniqueInstanceName(text, &name, &number));
    EXPECT_EQ(name, "abc");
    EXPECT_EQ(number, 7);
    // Prefix case does not matter, the ending may be absent, and either result pointer may be
    // null.
    EXPECT_TRUE(ParseUniqueInstanceName("INSTANCE           7  3abc", nullptr, nullptr));
    // Refused are a length of 4 with three characters left, numbers below 1 and a longer prefix
    // word.
    for (const char* other : {"", "Instance ", "Instance           7  4abc", "Instance           0  3abc", "Instance          -7  3abc",
                              "Instances          7  3abc .kq"})
        EXPECT_FALSE(ParseUniqueInstanceName(other, &name, &number)) << other;
    // Everything but the name takes 27 characters, as the 30 of the string above show, so a long
    // name is cut to 228 and the whole comes to 255.
    ASSERT_TRUE(ParseUniqueInstanceName(MakeUniqueInstanceName(std::string(300, 'x'), 7), &name, nullptr));
    EXPECT_EQ(name.size(), 228u);
}

TEST_F(InstanceNames, KnowAnOwnersLoadedUnitsOnlyWhenThereAreAny)
{
    const auto owner = Unit(kStandardKQ);
    EXPECT_FALSE(OwnedInstanceKQsIterator(owner.get()).More());
    // Stepping past the end is allowed and leaves Current at null.
    EXPECT_EQ(OwnedInstanceKQsIterator(owner.get()).Next().Current(), nullptr);
}

namespace {

// A source with only the functions that the table needs.
class TableSource : public LoadInstrumentSource {
public:
    explicit TableSource(int32_t refnum) : m_refnum(refnum) {}
    // Passes the request on to the resource file, which is how the table gets at the blocks added
    // in the test.
    MgErr GetHandle(_ResourceType type, int32_t id, UHandle* data) override { return RGet(m_refnum, type, id, data); }
    int32_t GetRFForHeap() override { return m_refnum; }

    Gexon* GetKQQualifiedName(LinkIdentity*) override { return nullptr; }
    MgErr CheckVersion(int32_t, LoadErrorCode*, uint32_t*) override { return kFailureErr; }
    LoadErrorCode GetJQEditorVersion(uint32_t*) override { return LoadErrorCode(1); }
    LoadErrorCode GetJQEditorVersionGivenJQAPIVersion(uint32_t, uint32_t*) override { return LoadErrorCode(1); }
    MgErr GetObjVersionGivenSrcAPIVersion(uint32_t, uint32_t*) override { return kFailureErr; }
    MgErr GetObjEditorVersionGivenSrcEditorVersion(uint32_t, uint32_t*) override { return kFailureErr; }
    MgErr GetNamed(_ResourceType, ConstPStr, UHandle*, int32_t*) override { return kFailureErr; }
    MgErr Exists(_ResourceType, int32_t, int32_t*) override { return kFailureErr; }
    MgErr GetPath(_ResourceType, int32_t, Path*) override { return kFailureErr; }
    bool HeapResourceExists(uint32_t, int32_t) override { return false; }
    bool IsInstanceKQ(ConstPStr, bool) override { return false; }
    bool HasExamplesResource(int32_t) override { return false; }
    MgErr Close(Gexon*) override { return kNoErr; }
    void Clear() override {}
    bool HasValidResourceFile() override { return true; }
    KQRF* GetKQRFForHeap() override { return nullptr; }
    int32_t GetRFForObj() override { return 0; }
    int32_t GetRFForResource(_ResourceType, int32_t) override { return m_refnum; }
    RFReader* GetRFReader() override { return nullptr; }
    MgErr GetModDate(uint32_t*, int32_t*) override { return kFailureErr; }
    ConstPath GetSourcePath() override { return nullptr; }

private:
    int32_t m_refnum;
};

std::string Word(uint32_t value)
{
    std::string bytes(4, '\0');
    WriteBE32(bytes.data(), value);
    return bytes;
}

std::string NameSlot(const std::string& name)
{
    // One length byte, the name, then zeros up to 256 bytes. The names used must stay below 128
    // characters to fit a signed char.
    std::string slot = char(name.size()) + name;
    slot.resize(256);
    return slot;
}

}  // namespace

TEST_F(InstanceNames, AreListedInTheOwnersFile)
{
    // Two neighbouring versions on either side of the change of layout.
    constexpr uint32_t kOld = 0x08502024, kNew = kOld + 1;
    struct TableCase {
        const char* name;
        uint32_t version;
        std::string block;
        std::vector<std::string> names;
        std::vector<int32_t> ids;
    };
    // In the new layout a count precedes the slots, and an id is the slot's position from 1: c, a,
    // b sort to a, b, c with ids 2, 3, 1. The old layout has one shared name, a count and the
    // numbers, which serve as ids. Of two equal names the first wins, a count too large stops at
    // the end of the block, and a negative one gives an empty table.
    const TableCase cases[] = {
        {"new", kNew, Word(3) + NameSlot("c") + NameSlot("a") + NameSlot("b"), {"a", "b", "c"}, {2, 3, 1}},
        {"old", kOld, NameSlot("abc") + Word(2) + Word(5) + Word(9), {MakeUniqueInstanceName("abc", 5), MakeUniqueInstanceName("abc", 9)}, {5, 9}},
        {"the same name twice", kNew, Word(2) + NameSlot("a") + NameSlot("a"), {"a"}, {1}},
        {"a count beyond the block", kNew, Word(0x7FFFFFFF) + NameSlot("a"), {"a"}, {1}},
        {"a negative count", kNew, Word(~0u) + NameSlot("a"), {}, {}},
        {"old, too short", kOld, NameSlot("abc"), {}, {}},
        {"empty", kNew, "", {}, {}},
    };
    ASSERT_EQ(ResourceManagerService()->Init(), kNoErr);
    for (const TableCase& c : cases) {
        SCOPED_TRACE(c.name);
        MemResFile file;
        file.Add(MakeQuadChar("JQSR"), Word(c.version));
        file.Add(MakeQuadChar("KQNS"), c.block);
        TableSource source(file.Refnum());
        // One table gets no version and has the JQSR word to go by, the other is told the version;
        // both must read the same names.
        const InstanceKQTable asked(&source, nullptr), told(&source, &c.version);
        EXPECT_EQ(asked.GetNames(), c.names);
        EXPECT_EQ(told.GetNames(), c.names);
        for (size_t i = 0; i < c.names.size(); i++)
            EXPECT_EQ(asked.FindByName(c.names[i]), c.ids[i]);
        // Lookup minds case, so A is not found even where a is listed.
        EXPECT_EQ(asked.FindByName("A"), -1);
    }
    EXPECT_EQ(ResourceManagerService()->Uninit(), kNoErr);
    const auto lines = m_lines.Take();
    // The duplicate row is read by two tables, asked and told, and each warns once. Counting this
    // one line lets other messages pass.
    EXPECT_EQ(std::count(lines.begin(), lines.end(), DebugLine{kDWarn, "Tried to insert duplicate name entry (a, 2) into InstanceKQTable"}), 2);
}
