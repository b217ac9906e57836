/*
 * Tests how a project document is opened, saved and tied to its file. Tests of ProjectFileTest
 * write a file below a temporary root, open it through the engine's path functions and compare the
 * document, the bytes on disk and the folder's contents. Tests that need no file use ProjectTest
 * and set a URL instead. Relative paths are resolved against the document's URL, so that has to be
 * set before they mean anything. Several tests make a step fail on purpose and check that the old
 * file and the document's state are still there.
 */
#include "context/IPaths.h"
#include "files/manager/FileManager.h"
#include "files/paths/PathFunctions.h"
#include "libraries/project/ProjectPaths.h"
#include "libraries/project/ProjectTesting.h"
#include "support/FailingMemory.h"
#include "support/LeakCheck.h"
#include "support/TempRoot.h"
#include <csignal>
#include <fstream>
#include <sys/resource.h>

namespace fs = std::filesystem;

// Gives each test its own root folder and provides the component that makes paths relative. The
// component is a member, so the destructor withdraws the pointer before the member is gone.
class ProjectFileTest : public ProjectTest {
protected:
    // Makes paths relative like the engine, but without markers for known folders.
    struct RelativePaths : IPaths {
        // Without a base the path stays as it is and counts as done.
        bool PathToPseudoOrRelPath(Path path, ConstPath base, int32_t, const DirChain*) override
        {
            return !base || FRelPath(base, path, path) == kNoErr;
        }
    };

    ProjectFileTest() { Component<IPaths>::Provide(&m_relativePaths); }
    ~ProjectFileTest() override { Component<IPaths>::Provide(nullptr); }

    // Skips the leading slash, because appending an absolute path with the / operator would
    // replace the root instead of extending it.
    fs::path Host(const char* path) const { return m_root.HostPath() / (path + 1); }
    // The stream is a temporary that closes at the end of the statement, so the text is in the
    // file before the next call. Folders are not created here.
    void Put(const char* path, const std::string& text) const { std::ofstream(Host(path), std::ios::binary) << text; }
    std::string Get(const char* path) const
    {
        std::ifstream file(Host(path), std::ios::binary);
        return {std::istreambuf_iterator<char>(file), {}};
    }
    // Counts folders as well as files, and so reveals temporary files that a save left behind.
    size_t FilesIn(const char* folder) const { return size_t(std::distance(fs::directory_iterator(Host(folder)), {})); }
    MgErr Open(const char* path)
    {
        const PathRef file(path, PathRef::kStringUnix);
        return OpenProjectDataFromPath(m_document.Out(), &file, true);
    }

    TempRoot m_root;
    RelativePaths m_relativePaths;
};

// Spelled exactly as the writer does it, with byte order mark, tabs, double quotes and final
// newline, because tests compare saved files with it byte for byte.
constexpr char kPlant[] = "\xEF\xBB\xBF<?xml version='1.0' encoding='UTF-8'?>\n"
                          "<Project Type=\"Project\" JQVersion=\"10008000\">\n"
                          "\t<Property Name=\"help\" Type=\"PathRel\">../../doc/a.htm</Property>\n"
                          "\t<Item Name=\"Pump\" Type=\"KQ\" URL=\"../units/pump.kq\"/>\n"
                          "</Project>\n";

TEST_F(ProjectFileTest, LoadsAndSavesTheSameBytes)
{
    fs::create_directories(Host("/c/plant"));
    Put("/c/plant/Plant.jqproj", kPlant);
    ASSERT_EQ(Open("/c/plant/Plant.jqproj"), kNoErr);
    EXPECT_FALSE(IsDirty());
    // In this version the first ".." takes away the file name: "../units/pump.kq" against
    // /c/plant/Plant.jqproj gives /c/plant/units/pump.kq, and "../../doc/a.htm" gives
    // /c/doc/a.htm.
    EXPECT_EQ(Narrow(Data().Root()->Children()[0]->Attributes()[0].value.c_str()), "/c/plant/units/pump.kq");
    EXPECT_EQ(Narrow(Data().Root()->FindProperty(u"help")->Text().c_str()), "/c/doc/a.htm");

    CountingObserver observer;
    m_document->AddObserver(&observer);
    m_document->SetDirty(1);
    EXPECT_EQ(m_document->Save(nullptr), kYesResult);
    EXPECT_EQ(Get("/c/plant/Plant.jqproj"), kPlant);
    EXPECT_EQ(FilesIn("/c/plant"), 1u);
    EXPECT_FALSE(IsDirty());
    EXPECT_EQ(observer.m_events[kDocumentSaved], 1);
    EXPECT_EQ(m_document->LoadFromURL(u"/c/plant/Plant.jqproj", 0), kYesResult);
    EXPECT_EQ(observer.m_events[kDocumentLoaded], 1);
    // Neither setting the dirty flag nor saving nor loading counts as a change of the content.
    EXPECT_EQ(observer.m_events[kDocumentChanged], 0);
    // The observer lives on the stack and the document in the fixture, so it must be removed
    // before the test returns.
    m_document->RemoveObserver(&observer);
}

TEST_F(ProjectFileTest, OlderVersionsAreRelativeToTheFolder)
{
    // Version 8602024 takes "x.kq" relative to the folder /c, where the current version would need
    // "../x.kq" for the same file.
    Put("/c/a.jqproj", "<Project JQVersion='8602024'><Item Name='x' Type='KQ' URL='x.kq'/></Project>");
    ASSERT_EQ(Open("/c/a.jqproj"), kNoErr);
    // Text of an older version leaves the document dirty right after opening, though nobody has
    // edited it.
    EXPECT_TRUE(IsDirty());
    EXPECT_EQ(Narrow(Data().Root()->Children()[0]->Attributes()[0].value.c_str()), "/c/x.kq");
    EXPECT_EQ(static_cast<IjqProjectData3*>(&Data())->SaveForPrevious(u"/c/b.jqproj", 0x08602024), kYesResult);
    EXPECT_NE(Get("/c/b.jqproj").find("URL=\"x.kq\""), std::string::npos);
    // The same item is now written for the current version, so its URL gains the "../" that stands
    // for the file name.
    EXPECT_EQ(m_document->Save(u"/c/b.jqproj"), kYesResult);
    EXPECT_NE(Get("/c/b.jqproj").find("URL=\"../x.kq\""), std::string::npos);
}

TEST_F(ProjectFileTest, WithoutConversionTextsStayAsTheyAre)
{
    const PathRef file("/c/a.jqproj", PathRef::kStringUnix);
    const std::string xml = "<Project><Item Name='x' Type='KQ' URL='../x.kq'/><Item Name='y' Type='KQ' URL=''/></Project>";
    Put("/c/a.jqproj", xml);
    ASSERT_EQ(OpenProjectDataFromPath(m_document.Out(), &file, false), kNoErr);
    EXPECT_NE(Xml().find("URL=\"../x.kq\""), std::string::npos);
    // A buffer without a path has nothing to resolve against, so its URLs stay relative as well.
    ASSERT_EQ(OpenProjectDataFromBuffer(m_document.Out(), nullptr, xml.data(), xml.size()), kNoErr);
    EXPECT_EQ(Narrow(Data().Root()->Children()[0]->Attributes()[0].value.c_str()), "../x.kq");
}

TEST_F(ProjectFileTest, OpeningTellsWhatIsWrong)
{
    Put("/c/bad", "<Project>");
    // One above 10008000, the version that documents are written with here.
    Put("/c/newer", "<Project JQVersion='10008001'/>");
    // Versions are hexadecimal, and nine digits don't fit into 32 bits, so this is corrupt rather
    // than newer.
    Put("/c/odd", "<Project JQVersion='123456789'/>");
    EXPECT_EQ(Open("/c/none"), kNotFoundErr);
    EXPECT_EQ(Open("/c/bad"), kCorruptErr);
    EXPECT_EQ(Open("/c/newer"), kNewerVersionErr);
    EXPECT_EQ(Open("/c/odd"), kCorruptErr);
    EXPECT_EQ(OpenProjectDataFromPath(m_document.Out(), nullptr, true), kNotFoundErr);
    EXPECT_EQ(OpenProjectDataFromBuffer(m_document.Out(), nullptr, "x", 1), kCorruptErr);
}

TEST_F(ProjectFileTest, ReadsFilesOfEveryLength)
{
    for (size_t size : {16383, 16384, 16385, 32768}) {
        std::string xml = "<Project></Project>";
        // Blanks go in after the nine characters of "<Project>". For 16384 bytes that makes 16365
        // of them, as the tags take 19. The sizes lie around 16384 and at its double, where
        // reading in blocks of that size could go wrong.
        Put("/c/a", xml.insert(9, size - xml.size(), ' '));
        EXPECT_EQ(Open("/c/a"), kNoErr) << size;
    }
}

TEST_F(ProjectFileTest, AFailedSaveLeavesFileAndDocument)
{
    Put("/c/a.jqproj", kPlant);
    ASSERT_EQ(Open("/c/a.jqproj"), kNoErr);
    m_document->SetDirty(1);
    fs::permissions(Host("/c/a.jqproj"), fs::perms::owner_read);
    // A null URL means the document's own file, which has just been made read-only.
    EXPECT_EQ(static_cast<IjqProjectData3*>(&Data())->SaveForPrevious(nullptr, 0x08500000), kFailedResult);
    EXPECT_EQ(m_document->Save(u"/c/no folder/a"), kFailedResult);
    // This is an existing folder, so no file can take its name.
    EXPECT_EQ(m_document->Save(u"/c/tmp"), kFailedResult);
    EXPECT_EQ(m_document->Save(u"/c/\u4e2d"), kFailedResult);
    // A character that paths can't hold must not turn into a question mark and create a file under
    // a wrong name.
    EXPECT_FALSE(fs::exists(Host("/c/?")));
    EXPECT_EQ(Get("/c/a.jqproj"), kPlant);
    EXPECT_TRUE(IsDirty());
    uint32_t version = 0;
    m_document->GetVersion(&version);
    // The failed save for 0x08500000 must not leave the document with that version.
    EXPECT_EQ(version, 0x10008000u);
    EXPECT_EQ(FilesIn("/c/tmp"), 0u);
}

TEST_F(ProjectFileTest, ASavedFileKeepsItsPermissions)
{
    Put("/c/a.jqproj", kPlant);
    // A usual umask denies group write to new files, so this bit shows whether a save carries over
    // the permissions of the old file.
    const fs::perms mine = fs::perms::owner_read | fs::perms::owner_write | fs::perms::group_write;
    fs::permissions(Host("/c/a.jqproj"), mine);
    ASSERT_EQ(Open("/c/a.jqproj"), kNoErr);
    EXPECT_EQ(m_document->Save(nullptr), kYesResult);
    EXPECT_EQ(fs::status(Host("/c/a.jqproj")).permissions(), mine);
}

// Files may not grow in this test, which has the same effect as a full disk.
TEST_F(ProjectFileTest, AFullDiskLeavesTheOldFile)
{
    Put("/c/a.jqproj", kPlant);
    ASSERT_EQ(Open("/c/a.jqproj"), kNoErr);
    // Makes the text far longer than the 4096 bytes allowed below, so the save has to fail while
    // writing.
    Data().Root()->SetAttribute(u"Note", WideText(100000, u'x').c_str());
    rlimit old;
    ASSERT_EQ(getrlimit(RLIMIT_FSIZE, &old), 0);
    // Only the soft limit is lowered. The hard limit stays, so that the old value can be restored
    // without privileges.
    const rlimit small{4096, old.rlim_max};
    // By default this signal ends the process. Ignored, it lets the write return an error.
    signal(SIGXFSZ, SIG_IGN);
    ASSERT_EQ(setrlimit(RLIMIT_FSIZE, &small), 0);
    // The result is checked after the limit is back, so that the limit can't get in the way of the
    // test's own output.
    const int32_t result = m_document->Save(nullptr);
    ASSERT_EQ(setrlimit(RLIMIT_FSIZE, &old), 0);
    EXPECT_EQ(result, kFailedResult);
    EXPECT_TRUE(IsDirty());
    EXPECT_EQ(Get("/c/a.jqproj"), kPlant);
    EXPECT_EQ(m_document->Save(nullptr), kYesResult);
}

TEST_F(ProjectTest, AClosedDocumentLeavesNothingBehind)
{
    std::string xml = "<Project>";
    for (int i = 0; i < 1000; ++i)
        xml += "<Folder Note='a note'><Property Name='text' Type='Str'>that is long enough to take memory of its own</Property><Wiglet/></Folder>";
    ASSERT_EQ(Load("<Project/>"), kYesResult);
    // Starts after a first load, so that memory which is set up once and kept is not counted. What
    // is declared below is destroyed before the check, as locals go in reverse order.
    const LeakCheck check;
    InterfacePtr<IjqProjectData> document;
    ASSERT_EQ(CreateProjectData(document.Out()), kYesResult);
    // The root is never closed, so loading fails after a thousand folders were read, and all of
    // them have to be freed.
    EXPECT_EQ(document->LoadFromBuffer(xml.data(), xml.size(), 0), kFailedResult);
    xml += "</Project>";
    EXPECT_EQ(document->LoadFromBuffer(xml.data(), xml.size(), 0), kYesResult);
    InterfacePtr<IjqProjectDataItem> root, child;
    document->GetRoot(root.Out());
    for (ChildItemIterator children(root.Get()); children.Next(child.Out());)
        child->Delete();
}

TEST_F(ProjectFileTest, RunningOutOfMemoryIsAResult)
{
    // The function returns true once creating and loading both succeed. The length leaves out the
    // terminating zero.
    ForEachFailingAllocation([&] {
        InterfacePtr<IjqProjectData> document;
        if (CreateProjectData(document.Out()) < 0)
            return false;
        return document->LoadFromBuffer(kPlant, sizeof kPlant - 1, 0) == kYesResult;
    });
}

TEST_F(ProjectTest, PathTextIsResolvedAgainstTheProject)
{
    const PathRef project("/c/p/a.jqproj", PathRef::kStringUnix);
    // The first two rows name the same file in the new and the old way. Absolute texts stay as
    // they are, including one that begins with a marker for a known folder.
    const struct { const char* text; uint32_t version; const char* path; } cases[] = {
        {"../x.kq", 0x10008000, "/c/p/x.kq"}, {"x.kq", 0x08602024, "/c/p/x.kq"}, {"/d/x.kq", 0x10008000, "/d/x.kq"}, {"/<kqlib>/x.kq", 0x10008000, "/<kqlib>/x.kq"}};
    for (const auto& c : cases) {
        Path path = nullptr;
        ASSERT_EQ(ResolveProjectPathText(c.text, &project, c.version, &path), kNoErr) << c.text;
        EXPECT_EQ(path->ToString(PathRef::kStringUnix), c.path);
        FDestroyPath(&path);
    }
    Path path = nullptr;
    // A relative text without a project has no base, which is an argument error.
    EXPECT_EQ(ResolveProjectPathText("x.kq", nullptr, 0x10008000, &path), kArgErr);
}

// Where the result is the same, URLs are joined as texts instead of paths.
TEST_F(ProjectTest, URLsComeOutAsPathsDo)
{
    const PathRef project("/c/p/a.jqproj", PathRef::kStringUnix);
    ASSERT_EQ(m_document->SetUrl(u"/c/p/a.jqproj"), kYesResult);
    for (const char* text : {"../x.kq", "x", "../../../../x", "../../..", "..", ".", "/", "a", "a/", "a//b", "./a/../b", "a/./b/..", "../a b/c\\d", "~/x",
                             "..x/.y", "/d/x.kq", "//h/s/x", "../\xE4.kq"}) {
        Path path = nullptr;
        WideText url;
        const MgErr err = ResolveProjectPathText(text, &project, 0x10008000, &path);
        // Both ways must agree on which texts fail, not just on the results of those that succeed.
        ASSERT_EQ(Data().AbsolutizeUrl(WidenText(text), &url), err == kNoErr) << text;
        if (!err) {
            EXPECT_EQ(Narrow(url.c_str()), path->ToString(PathRef::kStringDisplay)) << text;
        }
        // The caller owns the path. It starts as null, so this also runs for texts that were
        // refused.
        FDestroyPath(&path);
    }
    WideText url;
    EXPECT_FALSE(Data().AbsolutizeUrl(u"../\u4e2d.kq", &url));  // the engine's paths can't contain this character
}

TEST_F(ProjectTest, ADocumentWithoutURLHasNoFile)
{
    EXPECT_EQ(m_document->SetUrl(u"/c/a"), kYesResult);
    EXPECT_NE(Data().FilePath(), nullptr);
    EXPECT_EQ(m_document->SetUrl(nullptr), kYesResult);
    EXPECT_EQ(Data().FilePath(), nullptr);
    EXPECT_EQ(m_document->Save(nullptr), kFailedResult);
    // Even a save to a given URL fails while the document has none of its own.
    EXPECT_EQ(m_document->Save(u"/c/b"), kFailedResult);
    EXPECT_EQ(m_document->SetUrl(u"/c/\u4e2d"), kFailedResult);
    EXPECT_EQ(Data().FilePath(), nullptr);
}

TEST_F(ProjectTest, ObserversMayLeaveWhileTheyHear)
{
    struct Leaving : CountingObserver {
        int32_t OnDocumentEvent(ProjectDocumentEvent event, IjqProjectData* document) override
        {
            // Removes itself before it counts. If the document walked its live list, the next
            // observer would be skipped; a count of one for all three shows that it isn't.
            document->RemoveObserver(this);
            return CountingObserver::OnDocumentEvent(event, document);
        }
    } observers[3];
    for (Leaving& observer : observers)
        m_document->AddObserver(&observer);
    Add(Root(), u"a")->SetLabel(u"b");
    for (const Leaving& observer : observers)
        EXPECT_EQ(observer.m_events[kDocumentChanged], 1);
}

TEST_F(ProjectTest, TypeAliasesStandInPairs)
{
    const _GUID a{1, 0, 0, {}}, b{2, 0, 0, {}};
    EXPECT_EQ(m_document->DefineTypeAlias(a, u"A"), kYesResult);
    // Two types may share a name, and each is undefined by its GUID.
    EXPECT_EQ(m_document->DefineTypeAlias(b, u"A"), kYesResult);
    EXPECT_EQ(m_document->UndefineTypeAlias(b), kYesResult);
    EXPECT_EQ(m_document->UndefineTypeAlias(a), kYesResult);
    uint32_t version = 0;
    EXPECT_EQ(m_document->GetPluginVersion(u"any", &version), kNoResult);
    // An unknown plugin gives no result and a version with all bits set.
    EXPECT_EQ(version, 0xFFFFFFFFu);
}
