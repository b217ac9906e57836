/*
 * Lets file locators search a temporary folder tree with plain files, archives and amalgamations,
 * and compares the path they settle on. The fixture starts the linker and the archives; a test
 * then writes its files, sets the searched folders in m_paths and asks for an identity, often with
 * an outdated path. Placed runs the locator and turns its result into text, so that paths and
 * error numbers compare alike. Found folders, cancellation and flags travel in the LoadState,
 * which is why several tests use a fresh one for a search.
 */
#include "linker/LinkerImports.h"
#include "linker/TestGraph.h"
#include "loading/containers/ArchiveComponent.h"
#include "loading/containers/ContainerFiles.h"
#include "loading/containers/ContainerPaths.h"
#include "loading/containers/PackedLibraryPaths.h"
#include "loading/ResFileLocator.h"
#include "support/Places.h"

namespace {

// Accepts any file that exists.
class AnyFile final : public FileLocator {
public:
    AnyFile(const LinkIdentity& identity, LoadState* load) : FileLocator(identity, MakeQuadChar("XFil"), load) {}

private:
    // Existence is enough here and the content is never looked at, so these tests depend on the
    // search alone.
    MgErr CheckFile(bool) override { return FindPlace(*m_identity.GetPath(), nullptr).exists == kFileThere ? kNoErr : kNotFoundErr; }
};

// Serves as the progress component while it lives, notes what it is told and gives the answers
// that a test has set. The destructor leaves no component, so one must be gone before the next is
// made.
class Watcher final : public IProgressProc {
public:
    Watcher() { Component<IProgressProc>::Provide(this); }
    ~Watcher() { Component<IProgressProc>::Provide(nullptr); }
    Answer LoadProgress(const std::string& name, ConstPath, QuadChar) override { return seen += name + " ", load; }
    Answer SearchProgress(ConstPath folder, QuadChar) override { return seen += folder->ToString(PathRef::kStringUnix) + " ", search; }
    Answer load = kGoOn, search = kGoOn;
    std::string seen;
};

class FileLocatorTest : public ContainerTest {
protected:
    FileLocatorTest()
    {
        // The destructor undoes these two steps in reverse order.
        InitLinker();
        EXPECT_EQ(StartArchives(), kNoErr);
        std::filesystem::create_directories(m_root.HostPath() / "c/libs/deep");
    }
    ~FileLocatorTest() override
    {
        StopArchives();
        UninitLinker();
    }

    // Returns the path of the file that the locator finds, or the error.
    template <class Locator> static std::string Placed(Locator& locator)
    {
        const MgErr err = locator.LocateFile();
        // Errors come out as decimal text, such as "7", which can't be mistaken for a path because
        // those start with a slash.
        return err ? std::to_string(err) : locator.GetIdentity().GetPath()->ToString(PathRef::kStringUnix);
    }
    std::string Find(const std::string& name, const std::string& path)
    {
        // All calls share m_load, so what one search leaves there is seen by the next.
        AnyFile locator(Ident(name, path), &m_load);
        return Placed(locator);
    }

    // Writes an amalgamation with one piece, which was saved when the amalgamation had another name.
    void PutAmalgamation(const std::string& path, const char* piece)
    {
        // Nests two files: a unit made in memory becomes a member of an archive, also made in
        // memory, which is then written to the path.
        int32_t archive = 0, unit = 0, id = 0;
        UHandle image = nullptr;
        ASSERT_EQ(ArchiveCreateInMemory(&unit), kNoErr);
        // The length is given because the text contains zeros: 4 bytes for the number 1, the
        // length byte 8 and the 8 characters of Old.jqsc make 13.
        ASSERT_EQ(RAdd(HandleOf(std::string("\0\0\0\1\x08Old.jqsc", 13)), unit, MakeQuadChar("LIBN"), 0, nullptr), kNoErr);
        ASSERT_EQ(RGetResFile(unit)->RGetMemFileHandle(&image), kNoErr);
        ASSERT_EQ(ArchiveCreateInMemory(&archive), kNoErr);
        AddText(archive, kEmbeddedDescription, "<JQStatechart/>");
        ASSERT_EQ(ArchiveAddMemoryFile(archive, HandleOf(TextOf(image)), PText(piece), {20, 10, MakeQuadChar("JQIN"), 0x10008000, true, kAddPlain}, &id, nullptr), kNoErr);
        PutResFile(path, archive);
        RCloseFile(archive);
        RCloseFile(unit);
    }

    ContainerPaths m_paths;
    DebugLines m_lines;
    LoadState m_load{LinkIdentity(), LoadStateFlags::kNoDialog};
};

}  // namespace

TEST_F(FileLocatorTest, WhoeverWatchesMayStopIt)
{
    Put("/c/libs/deep/a.txt", "a");
    m_paths.searched = {PathOf("/c/libs/*")};
    using Progress = IProgressProc;
    // Cancelling and ending both stop the search with 43, but only cancelling is counted in the
    // load state. In the last row neither answer stops it, and the file is found.
    struct { Progress::Answer load, search; std::string result; int32_t cancelled; } const cases[] = {
        {Progress::kCancelLoad, Progress::kGoOn, "43", 1}, {Progress::kEndLoad, Progress::kGoOn, "43", 0},
        {Progress::kGoOn, Progress::kCancelLoad, "43", 1}, {Progress::kGoOn, Progress::kEndSearch, "43", 0},
        {Progress::kBrowse, Progress::Answer(0), "/c/libs/deep/a.txt", 0}};
    for (const auto& c : cases) {
        // The count of cancellations lives in the load state, so a shared one would carry it into
        // the next case.
        LoadState load(LinkIdentity(), LoadStateFlags::kNoDialog);
        Watcher watcher;
        watcher.load = c.load, watcher.search = c.search;
        // Nothing lies at /old/a.txt, which forces a search and so brings the watcher its
        // questions about folders.
        AnyFile locator(Ident("a.txt", "/old/a.txt"), &load);
        EXPECT_EQ(Placed(locator), c.result);
        EXPECT_EQ(load.cancelled, c.cancelled);
        // The six characters are the name and a space: the load is announced before the first
        // folder is.
        EXPECT_EQ(watcher.seen.substr(0, 6), "a.txt ");
    }
    Watcher watcher;
    // With this flag the watcher isn't asked at all, and the file is still found.
    m_load.flags.Set(LoadStateFlags::kNoProg);
    EXPECT_EQ(Find("a.txt", "/old/a.txt"), "/c/libs/deep/a.txt");
    EXPECT_EQ(watcher.seen, "");
}

TEST_F(FileLocatorTest, TellsHowTheFileIsWritten)
{
    Put("/c/libs/Name.txt", "text");
    // No searched folders are set, so the file must be found at its own path, though that is
    // written in other letter case. The result takes the spelling on disk and still counts as
    // found where expected.
    AnyFile locator(Ident("NAME.TXT", "/C/Libs/NAME.TXT"), &m_load);
    EXPECT_EQ(Placed(locator), "/c/libs/Name.txt");
    EXPECT_EQ(locator.GetIdentity().FileName(), "Name.txt");
    EXPECT_EQ(locator.LocaterResults(), LoadState::kFoundWhereExpected);
}

TEST_F(FileLocatorTest, LinksAndArchivesAreFoldersToo)
{
    // The link leads from deep back to libs, which contains deep. Following it would go round in
    // circles.
    std::filesystem::create_directory_symlink("..", m_root.HostPath() / "c/libs/deep/back");
    PutArchive("/c/more.brx", {"archived"});
    // The file is in the last place, so the search has to get past the link and past a folder that
    // doesn't exist.
    m_paths.searched = {PathOf("/c/libs/*"), PathOf("/c/none/*"), PathOf("/c/more.brx")};
    EXPECT_EQ(Find("a.txt", "/old/a.txt"), "/c/more.brx/a.txt");
    EXPECT_EQ(m_lines.Take().at(0).text, "not following ancestor dir link /c/libs/deep/back");
    Put("/c/more.zip", ZipImage().Add("deep/c.txt", "zipped").Bytes());
    // The place searched may also be a folder inside an archive.
    m_paths.searched = {PathOf("/c/more.zip/deep")};
    EXPECT_EQ(Find("c.txt", "/old/c.txt"), "/c/more.zip/deep/c.txt");
}

TEST_F(FileLocatorTest, FilesLieNearOthersOfTheirLoad)
{
    Put("/c/libs/first.txt", "1");
    Put("/c/libs/deep/second.txt", "2");
    m_load.foundFolders = {PathOf("/c/libs")};
    m_paths.searched = {PathOf("/<foundkq>")};
    EXPECT_EQ(Find("first.txt", "/old/first.txt"), "/c/libs/first.txt");
    EXPECT_EQ(Find("second.txt", "/old/second.txt"), "7");
    LoadState load(LinkIdentity(), LoadStateFlags::kNoDialog);
    load.foundFolders = {PathOf("/c/libs")};
    m_paths.searched = {PathOf("/<foundkq>/*")};
    AnyFile locator(Ident("second.txt", "/old/second.txt"), &load);
    EXPECT_EQ(Placed(locator), "/c/libs/deep/second.txt");
}

// A unit in an amalgamation is found wherever the amalgamation is, and gets the name that it has there.
TEST_F(FileLocatorTest, PiecesFollowTheirAmalgamation)
{
    // In turn: the amalgamation is where the path says, it has moved to a searched folder, or it
    // is found but has no such piece.
    struct { const char *file, *path, *found; } const cases[] = {
        {"/c/Chart.jqsc", "/c/Chart.jqsc/step.kq", "/c/Chart.jqsc/step.kq"},
        {"/c/libs/Chart.jqsc", "/old/Chart.jqsc/step.kq", "/c/libs/Chart.jqsc/step.kq"},
        {"/c/libs/Chart.jqsc", "/c/Chart.jqsc/none.kq", "7"},
    };
    m_paths.searched = {PathOf("/c/libs/*")};
    for (const auto& c : cases) {
        SCOPED_TRACE(c.path);
        PutAmalgamation(c.file, "step.kq");
        LoadState load(LinkIdentity(), LoadStateFlags::kNoDialog);
        ResFileLocator locator(Ident("Chart.jqsc:" + PathOf(c.path).Name(), c.path), MakeQuadChar("JQIN"), &load);
        EXPECT_EQ(Placed(locator), c.found);
        // The piece was saved under Old.jqsc, but the file's present name counts.
        EXPECT_EQ(locator.GetIdentity().GetName().GetPart(0), "Chart.jqsc");
        // The leading slash is skipped, since appending an absolute path would replace the root
        // instead of extending it.
        std::filesystem::remove(m_root.HostPath() / (c.file + 1));
        // The last two cases write to the same path. An archive still open from one case must not
        // answer for the next.
        CloseArchiveFiles();
    }
}

TEST_F(FileLocatorTest, LooksOnlyWhereTheIdentitySays)
{
    std::ifstream unit(UNIT_FILES "/addone.kq", std::ios::binary);
    Put("/c/libs/addone.kq", {std::istreambuf_iterator<char>(unit), {}});
    m_paths.searched = {PathOf("/c/libs/*")};
    LinkIdentity moved = Ident("Lib.jqlib:addone.kq", "/c/addone.kq"), there = Ident("Lib.jqlib:addone.kq", "/c/libs/addone.kq");
    // The folder with the file is among the searched ones, yet this function doesn't go there. On
    // failure the identity keeps its name.
    EXPECT_EQ(LookForResFile(&moved, 0, LoadStateFlags::kNone), kNotFoundErr);
    EXPECT_EQ(moved.GetDelimitedName(), "Lib.jqlib:addone.kq");
    EXPECT_EQ(LookForResFile(&there, 0, LoadStateFlags::kNone), kNoErr);
    EXPECT_EQ(there.GetDelimitedName(), "addone.kq");  // the file belongs to no library
}
