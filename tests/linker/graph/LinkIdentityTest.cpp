/*
 * Checks identities, which join a name, a context and a path. Equality ignores case and path while
 * CompareFull notices both, and hashes have to agree with equality. Further tests cover ownership
 * by name, whether a path leads into a container file, and the two saved forms. The last ones use
 * identities on several threads and keep one beyond Shutdown, which reports those still in use.
 */
#include "linker/TestGraph.h"
#include "support/EngineThread.h"
#include "support/Texts.h"
#include "text/streams/InputBuf.h"
#include "text/streams/OutputBuf.h"
#include "text/strings/StringUtils.h"
#include "types/core/variants/JQDataReader.h"
#include "types/core/variants/JQDataWriter.h"

class LinkIdentityTest : public LinkGraphTest {
protected:
    // Two contexts with different addresses, enough to make identities unequal that agree in name
    // and path.
    TestContext m_context, m_other;
};

TEST_F(LinkIdentityTest, ComparesWithoutCaseOrPath)
{
    const LinkIdentity unit = Ident("Lib.lib:Unit.kq", "/c/Unit.kq", m_context);
    EXPECT_EQ(unit.CompareFull(Ident("Lib.lib:Unit.kq", "/c/Unit.kq", m_context)), 0);
    // The first differs in case only and the second in path only. Both are equal to the unit and
    // share its bucket, but CompareFull tells them apart.
    for (const LinkIdentity& same : {Ident("lib.LIB:unit.KQ", "/c/Unit.kq", m_context), Ident("Lib.lib:Unit.kq", "/d/Unit.kq", m_context)}) {
        EXPECT_TRUE(unit == same);
        EXPECT_EQ(unit.GetBucket(), same.GetBucket());
        EXPECT_NE(unit.CompareFull(same), 0);
    }
    EXPECT_FALSE(unit == Ident("Lib.lib:Unit.kq", "/c/Unit.kq", m_other));
    EXPECT_FALSE(unit == Ident("Unit.kq", "/c/Unit.kq", m_context));
    // An empty identity equals nothing, not even another empty one, so two missing units are not
    // taken for the same.
    EXPECT_FALSE(LinkIdentity() == LinkIdentity());
}

// Equal names need equal hashes: in different buckets, one of them would not be found.
TEST_F(LinkIdentityTest, FoldsEveryByteAsNamesDo)
{
    for (int a = 1; a < 256; a++)
        for (int b = 1; b < 256; b++) {
            const QualifiedName first(std::string(5, char(a))), second(std::string(5, char(b)));
            // Only equal names must hash alike; different ones may still share a bucket, so they
            // are not checked.
            if (!first.Equals(second))
                continue;
            EXPECT_EQ(LinkIdentityBucketHash(first), LinkIdentityBucketHash(second)) << a << " and " << b;
            EXPECT_EQ(LinkIdentity(first, nullptr, nullptr).HashIgnoringPath(), LinkIdentity(second, nullptr, nullptr).HashIgnoringPath());
        }
}

TEST_F(LinkIdentityTest, KeepsTheEndOfALongName)
{
    const std::string long300 = std::string(200, 'a') + ":" + std::string(99, 'b');
    // The Pascal form keeps the last 254 characters. Of these 300 the first 46 are dropped, which
    // leaves 154 times "a", the colon and 99 times "b".
    EXPECT_EQ(StdStringFromPStr(Ident(long300).GetDelimitedNamePStr()), long300.substr(300 - 254));
    EXPECT_EQ(Ident(std::string(254, 'c')).GetDelimitedNamePStr()[0], 254);
    EXPECT_EQ(Ident("").GetBucket(), 0);
    EXPECT_EQ(Ident("").GetName().GetNumParts(), 1);
}

struct OwnerCase {
    const char *owner, *member;
    bool owns, ownsDirectly;
};

TEST_F(LinkIdentityTest, OwnsWhatBeginsWithItsName)
{
    // The owner's parts must be the first parts of the member's name, whatever their case. Direct
    // ownership needs exactly one part more: "a" owns "a:b:c", but not directly. A name also
    // counts as its own owner, though not its direct one.
    for (const OwnerCase& c : {OwnerCase{"a", "A:b", true, true}, {"a", "a:b:c", true, false}, {"a:b", "a:b", true, false},
                               {"a:b", "a:c:d", false, false}, {"a:b", "a", false, false}}) {
        EXPECT_EQ(Ident(c.owner).IsOwnerOf(Ident(c.member), false), c.owns) << c.owner << " " << c.member;
        EXPECT_EQ(Ident(c.owner).IsOwnerOf(Ident(c.member), true), c.ownsDirectly) << c.owner << " " << c.member;
    }
}

TEST_F(LinkIdentityTest, ChangesNameAndPathTogether)
{
    LinkIdentity unit = Ident("Lib.lib:Unit.kq", "/c/Unit.kq", m_context);
    const PathRef moved = UnixPath("/d/New.kq");
    // The new file name replaces only the last part of the name; the library before it and the
    // context are kept.
    EXPECT_EQ(unit.SetPath(&moved, kNameFollowsPath), kNoErr);
    EXPECT_EQ(unit.GetDelimitedName(), "Lib.lib:New.kq");
    EXPECT_TRUE(unit.GetPath()->IsEqual(moved, kExactCase));
    EXPECT_TRUE(unit.GetContext() == m_context);
    LinkIdentity none;
    // An empty identity has nothing that could be renamed, so this is refused.
    EXPECT_EQ(none.SetName(QualifiedName("x")), kArgErr);
}

// -- Where a path leads

TEST_F(LinkIdentityTest, AsksTheFileSystemOnce)
{
    std::filesystem::create_directories(RootFolder() + "/c/folder");
    std::ofstream(RootFolder() + "/c/archive.kqa") << "x";
    EXPECT_EQ(Ident("a", "/c/folder/a").GetFileState(), kFilePlain);
    EXPECT_EQ(Ident("a", "/c/nowhere/a").GetFileState(), kFilePlain);
    // The archive is a file and not a folder, so a path that goes on below it leads into a
    // container file.
    const LinkIdentity inside = Ident("a", "/c/archive.kqa/a");
    EXPECT_TRUE(inside.IsInContainerFile());
    std::filesystem::remove(RootFolder() + "/c/archive.kqa");
    // The answer was kept from the first question, so it holds although the file is gone. Only
    // ResetFileState makes the identity look again.
    EXPECT_TRUE(inside.IsInContainerFile());
    inside.ResetFileState();
    EXPECT_FALSE(inside.IsInContainerFile());
}

// -- Saved forms

using namespace std::string_literals;

// The s suffix makes a std::string that keeps its zero bytes; as a plain C string the record would
// end at the first one.
static const std::string kNewForm = "\0\0\0\2\3Lib\4Unit\0PTH0\0\0\0\x8\0\0\0\2\1c\1U"s;
static const std::string kOldForm = "\0\0\0\xA\3Lib\4Unit\0PTH0\0\0\0\7\0\1\0\2\0\1U"s;  // the path is ../U

class SavedLinkIdentity : public LinkIdentityTest {
protected:
    // The identity to relate to supplies the context of the result and the base for a relative
    // path. The input reads from the given bytes, which must live until the call returns.
    static LinkIdentity Read(const std::string& bytes, uint32_t version, const LinkIdentity* relativeTo, MgErr* err)
    {
        MemInputBuf input(bytes.data(), uint32_t(bytes.size()));
        JQDataReader reader(&input, version, nullptr, GetNonSwappingEndianizer(), 0);
        return LinkIdentity::LinkIdentityUnflatten(err, &reader, relativeTo, nullptr);
    }

    const LinkIdentity m_refer = Ident("Me.kq", "/c/x/Me.kq", m_context);
};

TEST_F(SavedLinkIdentity, HasTwoForms)
{
    struct {
        const std::string& bytes;
        // The two versions are neighbours: the old form is read up to the first, the new one from
        // the second.
        uint32_t version;
        const char* path;
    } cases[] = {{kNewForm, 0x08002108, "/c/U"}, {kOldForm, 0x08002107, "/c/x/U"}};
    for (const auto& c : cases) {
        MgErr err = -1;
        const LinkIdentity read = Read(c.bytes, c.version, &m_refer, &err);
        EXPECT_EQ(err, kNoErr);
        EXPECT_EQ(read.CompareFull(Ident("Lib:Unit", c.path, m_context)), 0) << c.path;
    }
}

TEST_F(SavedLinkIdentity, IsWrittenInTheNewForm)
{
    LStrOutputBuf output(64);
    JQDataWriter writer(&output, 0x10008000, GetNonSwappingEndianizer());
    EXPECT_EQ(Ident("Lib:Unit", "/c/U", m_context).Flatten(&writer, nullptr), kNoErr);
    LText text;
    text.h = output.GetLStrHandle(true);
    EXPECT_EQ(text.Str(), kNewForm);
}

TEST_F(SavedLinkIdentity, RefusesWhatItCannotRead)
{
    DebugLines lines;
    MgErr err = kNoErr;
    // The record is whole, but with no identity to relate to it is refused.
    EXPECT_FALSE(Read(kNewForm, 0x08002108, nullptr, &err));
    EXPECT_EQ(err, kFailureErr);
    // The record is cut off at each length.
    for (size_t size = 0; size < kNewForm.size(); size++) {
        EXPECT_FALSE(Read(kNewForm.substr(0, size), 0x08002108, &m_refer, &err)) << size;
        EXPECT_NE(err, kNoErr) << size;
    }
    // One part of the name is longer than the record.
    EXPECT_FALSE(Read("\0\0\0\4\7LibPTH0\0\0\0\7\0\1\0\2\0\1U"s, 0x08002107, &m_refer, &err));
    EXPECT_EQ(err, kCorruptErr);
}

// -- Threads

TEST_F(LinkIdentityTest, ServesAllThreads)
{
    // All threads use the same three names, so they keep creating, copying and dropping equal
    // identities at the same time.
    const auto use = [this] {
        for (int i = 0; i < 2000; i++) {
            const LinkIdentity unit(QualifiedName(std::to_string(i % 3)), m_context, nullptr);
            const LinkIdentity copy = unit;
            ASSERT_EQ(copy.CompareFull(unit), 0);
        }
    };
    EngineThread first(use), second(use), third(use);
    first.Join(), second.Join(), third.Join();
    DebugLines lines;
    // The threads have ended and their identities are gone, so a line reported here would mean
    // that a use was miscounted between them.
    LinkIdentity::Shutdown();
    EXPECT_TRUE(lines.Take().empty());
}

TEST_F(LinkIdentityTest, MayOutliveTheShutdown)
{
    LinkIdentity left = Ident("Left");
    DebugLines lines;
    // Shutdown names the identity still in use but doesn't invalidate it: it can still be
    // compared, and letting go of it afterwards must work too.
    LinkIdentity::Shutdown();
    EXPECT_EQ(lines.Take(), (std::vector<DebugLine>{{0, "Identity remaining: \"Left\""}}));
    EXPECT_TRUE(left == Ident("LEFT"));
    left = LinkIdentity();
}
