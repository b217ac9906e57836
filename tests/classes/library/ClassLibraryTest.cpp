// Class libraries that are loaded from their files, and the classes that are made from them.
#include "classes/ClassTesting.h"
#include "components/IRTProtocol.h"
#include <random>

namespace {

// Writes class files, loads them as libraries and checks the classes that result. Most tests need
// no particular data and share the type made here, a cluster with one int32_t. A test first writes
// its files into the test's own directory, then loads the last descendant, and reaches the
// ancestors through the parent of each library. Besides complete families, the tests load files
// whose parents are absent or form a circle, files under another name and damaged ones. In those
// cases loading must end, and a library without a usable class must say that it is bad.
const TDR& Speed()
{
    static const TDR type(TDRCluster(TDWCluster("data") << TDWInt32("speed")));
    return type;
}

class ClassLibraryTest : public ClassTest {
protected:
    // Writes class files, each the parent of the next.
    void WriteFamily(std::initializer_list<const char*> names)
    {
        std::string parent;
        for (const char* name : names) {
            ClassFile file(name, Speed());
            // The exchange gives this file the previous name and keeps its own for the next one.
            // From A, B, C it makes A without a parent, B with parent A and C with parent B.
            file.parent = std::exchange(parent, name);
            file.Write();
        }
    }
};

TEST_F(ClassLibraryTest, BecomesAClass)
{
    const int32_t speed = 42;
    ClassFile file("Pump.jqclass", Speed(), &speed);
    file.more = ClassFile::Property("FQ.Lib.Version", "Str", "2.1.0.0") + ClassFile::Property("FQ.JQClass.DataValRefToSelfLimitedLibFlag", "Bool", "true") +
                ClassFile::Property("FQ.JQClass.ClassNameVisibleInProbe", "Bool", "false") +
                ClassFile::Property("FQ.JQClass.IsTransferClass", "Bool", "true") + ClassFile::Property("FQ.JQClass.Geneology", "Str", "past");
    file.Write();
    UDClassLibrary* const library = LoadClass("Pump.jqclass");
    ASSERT_TRUE(library) << m_err << testing::PrintToString(m_lines.Take());
    EXPECT_FALSE(library->IsBad());
    EXPECT_TRUE(library->HasClassFlags(kClassRefsToSelfLimited));
    // The properties in the file ask for one of these flags. The others must stay off, which shows
    // that one property doesn't set the flag of another.
    EXPECT_FALSE(library->HasClassFlags(kClassRefsToChildrenLimited | kClassNotAvailable | kClassNotPatched | kClassCollected));
    EXPECT_FALSE(library->IsClassNameVisibleInProbe());
    EXPECT_TRUE(library->IsTransferClass());
    // The file names no parent, so the class is placed directly below the base class of all
    // others.
    EXPECT_EQ(library->GetParentClass(), UltimateBaseClass());
    ASSERT_TRUE(library->GetPrivDataCtlUnit());
    // The control is named after the library and not by the file's contents: Pump.jqclass gets
    // Pump.ctl.
    EXPECT_EQ(library->GetPrivDataCtlUnit()->m_identity.GetDelimitedName(), "Pump.jqclass:Pump.ctl");
    OMUDClass* const cls = library->GetClass();
    ASSERT_TRUE(cls) << testing::PrintToString(m_lines.Take());
    EXPECT_FALSE(cls->IsPlaceholder());
    EXPECT_EQ(cls->GetParentClass(), UltimateBaseClass());
    EXPECT_EQ(LoadClass("Pump.jqclass"), library) << "the class was read twice";
}

// Units that a host has sent get the host's signature: their own may be that of another form of the file.
struct HostThatSends : IRTProtocol {
    // The buffer is filled for any name, but the result is true for one of them only. A caller
    // that ignored the result would give Local.jqclass the host's signature as well.
    bool GetDownloadedSignature(const LinkIdentity& identity, uint8_t signature[16]) override
    {
        std::fill_n(signature, 16, 7);
        return identity.SimpleName() == "Sent.jqclass";
    }
};

TEST_F(ClassLibraryTest, HaveTheDigestThatTheirHostSays)
{
    // The host must be in place before the first class is loaded, as the digest is settled while
    // loading.
    const Provided<IRTProtocol, HostThatSends> host;
    for (const char* name : {"Sent.jqclass", "Local.jqclass"}) {
        ClassFile(name).Write();
        UDClassLibrary* const library = LoadClass(name);
        ASSERT_TRUE(library) << m_err;
        uint8_t digest[16], said[16];
        // The library keeps its digest scrambled, so it has to be revealed before it can be
        // compared with the 16 bytes of the host.
        RevealScrambledDigest(&library->FileDigest(), digest);
        std::fill_n(said, 16, 7);
        // One check covers both files: the digests must be equal for Sent.jqclass and must differ
        // for Local.jqclass.
        EXPECT_EQ(std::equal(digest, digest + 16, said), library->Identity().SimpleName() == "Sent.jqclass");
    }
}

TEST_F(ClassLibraryTest, BringsItsAncestors)
{
    WriteFamily({"A.jqclass", "B.jqclass", "C.jqclass"});
    // Just the youngest class is asked for. Its parents have to come with it, each with a class of
    // its own.
    UDClassLibrary* const c = LoadClass("C.jqclass");
    ASSERT_TRUE(c && c->GetClass()) << m_err << testing::PrintToString(m_lines.Take());
    UDClassLibrary* const b = c->GetParentClassLibrary();
    ASSERT_TRUE(b && b->GetClass());
    UDClassLibrary* const a = b->GetParentClassLibrary();
    ASSERT_TRUE(a && a->GetClass());
    EXPECT_EQ(a->GetParentClassLibrary(), nullptr);
    EXPECT_EQ(c->GetClass()->GetParentClass(), b->GetClass());
    EXPECT_EQ(b->GetClass()->GetParentClass(), a->GetClass());
    // The number counts the ancestors that have libraries: none for A, two for C.
    EXPECT_EQ(a->Dependencies().NumDependentClasses(), 0u);
    EXPECT_EQ(c->Dependencies().NumDependentClasses(), 2u);
    // A library counts as inheriting from itself, so callers need no separate test for the same
    // library.
    EXPECT_TRUE(c->InheritsFromLibrary(a) && c->InheritsFromLibrary(c));
    EXPECT_FALSE(a->InheritsFromLibrary(c));
    EXPECT_TRUE(a->CloseOpCompare(c)) << "child classes must be closed before their parents";
    EXPECT_FALSE(c->CloseOpCompare(a));
}

TEST_F(ClassLibraryTest, WithoutItsParentIsBad)
{
    WriteFamily({"A.jqclass", "B.jqclass"});
    // The file is deleted before anything is loaded, so B names a parent that can't be found.
    std::filesystem::remove(m_root.HostPath() / "c/A.jqclass");
    UDClassLibrary* const child = LoadClass("B.jqclass");
    // The library itself is still returned, so that its state can be examined, but it is bad and
    // has no class.
    ASSERT_TRUE(child) << m_err;
    EXPECT_TRUE(child->IsBad());
    EXPECT_FALSE(child->GetClass());
    // A special value marks the count as unknown. Zero would mean a class that needs no parent.
    EXPECT_EQ(child->Dependencies().NumDependentClasses(), ClassDependencies::kNoDependentCount);
}

// A class can't be its own ancestor, even if the files say so.
TEST_F(ClassLibraryTest, RefusesCircles)
{
    // Length 1 is a class that names itself as its parent; 2 and 3 are circles through others.
    for (const int length : {1, 2, 3}) {
        for (int i = 0; i < length; i++) {
            ClassFile file(std::to_string(length) + std::to_string(i) + ".jqclass", Speed());
            // The remainder closes the circle: for length 3, the parents run from 30 to 31 to 32
            // and back to 30. For length 1, 10 names itself.
            file.parent = std::to_string(length) + std::to_string((i + 1) % length) + ".jqclass";
            file.Write();
        }
        const UDClassLibrary* const first = LoadClass(std::to_string(length) + "0.jqclass");
        // Loading may give no library at all or a bad one. What counts is that it ends and that no
        // class is made.
        EXPECT_TRUE(!first || first->IsBad()) << length;
        EXPECT_TRUE(!first || !first->GetClass()) << length;
    }
}

// A copy of the file under another name is another class. Its history begins with version 1.0.
TEST_F(ClassLibraryTest, StartsAnewUnderAnotherName)
{
    ClassFile file("Pump.jqclass", Speed());
    file.more = ClassFile::Property("FQ.Lib.Version", "Str", "2.1.0.0");
    // The text describes Pump.jqclass but is stored as Copy.jqclass. Write is not called, so no
    // file with the first name exists.
    std::ofstream(m_root.HostPath() / "c/Copy.jqclass") << file.Text();
    UDClassLibrary* const copy = LoadClass("Copy.jqclass");
    ASSERT_TRUE(copy && copy->GetClass()) << m_err << testing::PrintToString(m_lines.Take());
    EXPECT_EQ(copy->Version(), (LibVersion{1, 0, 0, 0}));
    EXPECT_EQ(copy->GetPrivDataCtlUnit()->m_identity.GetDelimitedName(), "Copy.jqclass:Copy.ctl");
}

TEST_F(ClassLibraryTest, TakesItsNameAlong)
{
    WriteFamily({"A.jqclass", "B.jqclass"});
    UDClassLibrary* const child = LoadClass("B.jqclass");
    ASSERT_TRUE(child && child->GetClass()) << m_err;
    UDClassLibrary* const parent = child->GetParentClassLibrary();
    // The parent is renamed while its child is loaded, so the child's reference must follow to the
    // new name and the child must stay good.
    EXPECT_EQ(parent->UpdateName(Ident("New.jqclass", "/c/New.jqclass"), LinkObj::kRefsFollowFlagged), kNoErr);
    EXPECT_EQ(parent->LocalName(), "New.jqclass");
    EXPECT_EQ(parent->GetClass()->GetLocalName(), "New.jqclass");
    EXPECT_EQ(child->GetParentClassLibrary(), parent);
    // The name of the library is the first part of each API's identity, so all of them have to be
    // renamed with it.
    for (const UDClassAPILinkObj* const api : parent->APIs().All())
        EXPECT_EQ(api->Identity().GetName().GetPart(0), "New.jqclass");
    EXPECT_FALSE(child->IsBad());
}

TEST_F(ClassLibraryTest, LeavesNothingBehind)
{
    WriteFamily({"A.jqclass", "B.jqclass"});
    // Anything left over from one round would meet the same names in the next.
    for (int i = 0; i < 3; i++) {
        UDClassLibrary* const child = LoadClass("B.jqclass");
        ASSERT_TRUE(child && child->GetClass()) << m_err << testing::PrintToString(m_lines.Take());
        {
            // The block ends the operation before the checks. Just the child is removed here; the
            // parent, which nobody else uses, must go with it.
            const AutoCloseOperation closing(AutoCloseOperation::kDirect);
            (void)child->RemoveRecurse();
        }
        // Index 0 belongs to the base class, so an empty index 1 means that both classes are gone.
        EXPECT_EQ(OMUDClassMgr::MMgr->ClassAt(1), nullptr) << "only the base class of all others may remain";
        EXPECT_FALSE(LinkObjFindByName(Ident("A.jqclass"), UDClassLibrary::kType));
    }
}

// Whatever a damaged file contains, loading it ends, and the next class still loads.
TEST_F(ClassLibraryTest, SurvivesDamagedFiles)
{
    WriteFamily({"A.jqclass", "B.jqclass"});
    std::ifstream file(m_root.HostPath() / "c/B.jqclass");
    const std::string good((std::istreambuf_iterator<char>(file)), {});
    // With a fixed seed, each run damages the files in the same way, so a failure can be repeated.
    std::mt19937 random(7);
    for (int i = 0; i < 60; i++) {
        std::string bad = good;
        // The damage begins at the first property, so what stands before it stays intact and the
        // loader gets as far as the properties.
        const size_t values = bad.find("<Property");
        // Up to four characters are replaced by ones from '!' to '`'. This range includes quotes,
        // '&', '<' and '>', so the markup can break as well as the values.
        for (int n = 0; n < 4; n++)
            bad[values + random() % (bad.size() - values)] = char('!' + random() % 64);
        const std::string name = "Bad" + std::to_string(i) + ".jqclass";
        // The temporary stream is closed at the end of this statement, so the file is complete
        // when it is loaded.
        std::ofstream(m_root.HostPath() / "c" / name) << bad;
        (void)LoadClass(name);
    }
    (void)m_lines.Take();
    // The undamaged file, with its parent A, must load after all the failed attempts.
    const UDClassLibrary* const child = LoadClass("B.jqclass");
    ASSERT_TRUE(child) << m_err;
    EXPECT_TRUE(child->GetClass());
}

}  // namespace
