/*
 * Checks how paths are translated between pseudo folders such as /<kqlib> and real folders of the
 * installation, and how the settings move some of those folders. Both fixtures set the
 * application's file name before the engine starts, and the expected folders lie beside that file,
 * in /c/fq-rt. PseudoPaths also sets up the standard folders for its tests and disposes of them
 * afterwards. MovedFolders leaves that to the tests, since one of them wants the set-up to fail
 * first. The conversions change the PathRef that they are given, so the tests look at both the
 * return value and the path.
 */
#include "app/folders/PseudoPaths.h"
#include "app/AppInfo.h"
#include "app/folders/StandardFolders.h"
#include "engine/support/StartedEngine.h"
#include "files/manager/SystemDirs.h"
#include "files/paths/PathFunctions.h"
#include "support/DebugLines.h"
#include "support/PrefFile.h"
#include "support/TempRoot.h"
#include <atomic>
#include <thread>

namespace {

class PseudoPaths : public StartedEngine {
protected:
    void SetUp() override
    {
        SetAppFileName("/c/fq-rt/engine.out");
        StartedEngine::SetUp();
        ASSERT_EQ(InitStandardFolders(), kNoErr);
    }
    void TearDown() override
    {
        // The reverse of SetUp: the folders go while the engine is still up.
        DisposeStandardFolders();
        StartedEngine::TearDown();
    }
    static PathRef At(const char* text) { return PathRef(text, PathRef::kStringUnix); }
    // An invalid path becomes the text "none", so that a table can expect a failed conversion just
    // like a path.
    static std::string Text(const PathRef& path) { return path.IsValid() ? path.ToString(PathRef::kStringUnix) : "none"; }

    IPaths& m_paths = *GetPathsInterface();
};

}  // namespace

TEST_F(PseudoPaths, StandForTheFolders)
{
    struct Case {
        const char *pseudo, *real;
        int32_t handled;
    };
    // The result 1 means that the pseudo folder was recognised, 0 that the path was left as it is.
    // Case doesn't matter, as /<USERLIB> shows. /<topkq> is recognised but has no folder here, so
    // the result is 1 and the path becomes invalid. /<foundkq> and /<other> come back unchanged
    // with 0, like an ordinary path.
    for (const Case& c : {Case{"/<kqlib>/a.kq", "/c/fq-rt/kq.lib/a.kq", 1}, Case{"/<USERLIB>/x/b.kq", "/c/fq-rt/user.lib/x/b.kq", 1},
                          Case{"/<libdir>", "/c/fq-rt", 1}, Case{"/<topkq>/a.kq", "none", 1}, Case{"/<foundkq>/a.kq", "/<foundkq>/a.kq", 0},
                          Case{"/<other>/a.kq", "/<other>/a.kq", 0}, Case{"/c/a.kq", "/c/a.kq", 0}}) {
        PathRef path = At(c.pseudo);
        EXPECT_EQ(m_paths.PseudoPathToPath(&path, nullptr), c.handled) << c.pseudo;
        EXPECT_EQ(Text(path), c.real);
    }
}

TEST_F(PseudoPaths, AreSavedForFilesOfTheInstallation)
{
    struct Case {
        const char *path, *base, *saved;
    };
    // A pseudo folder is preferred to a path relative to the base, and it is found even if the
    // case differs: KQ.LIB becomes /<kqlib>. A path that fits neither way stays absolute, and the
    // call still returns true, as for /d/a.kq, which shares no folder with the base.
    for (const Case& c : {Case{"/c/fq-rt/KQ.LIB/a.kq", "/c/work/top.kq", "/<kqlib>/a.kq"},
                          Case{"/c/fq-rt/kq.lib", nullptr, "/<kqlib>"},
                          Case{"/c/fq-rt/a.kq", nullptr, "/c/fq-rt/a.kq"},  // directly in the library folder
                          Case{"/d/a.kq", "/c/work/top.kq", "/d/a.kq"}}) {
        PathRef path = At(c.path);
        const PathRef base = c.base ? At(c.base) : PathRef();
        EXPECT_TRUE(m_paths.PathToPseudoOrRelPath(&path, c.base ? &base : nullptr, 1, nullptr)) << c.path;
        EXPECT_EQ(Text(path), c.saved);
    }
    // This file is outside the installation but below the folder of the base, /c/work, so the
    // result is relative.
    PathRef near = At("/c/work/sub/a.kq");
    const PathRef base = At("/c/work/top.kq");
    EXPECT_TRUE(m_paths.PathToPseudoOrRelPath(&near, &base, 1, nullptr));
    EXPECT_TRUE(near.IsOfType(PathRef::kRelative)) << Text(near);
}

TEST_F(PseudoPaths, MatchTheirFiles)
{
    const PathRef pseudo = At("/<kqlib>/a.kq"), real = At("/c/fq-rt/kq.lib/a.kq"), other = At("/c/a.kq");
    EXPECT_TRUE(m_paths.DoPseudoPathsMatch(&pseudo, &real, nullptr));
    // The same file name in another folder is no match.
    EXPECT_FALSE(m_paths.DoPseudoPathsMatch(&pseudo, &other, nullptr));
    EXPECT_FALSE(m_paths.DoPseudoPathsMatch(&other, &real, nullptr));
}

namespace {
class MovedFolders : public StartedEngine {
protected:
    void SetUp() override
    {
        SetAppFileName("/c/fq-rt/engine.out");
        for (const char* folder : {"/c/flash/pda", "/c/flash/rvi", "/c/flash/user", "/c/flash/tmp"})
            std::filesystem::create_directories(RootFolder() + folder);
        // examplesDir names this plain file instead of a folder, so the setting is passed over and
        // kind 18 stays at /c/fq-rt/examples.
        std::ofstream(RootFolder() + "/c/flash/file") << "none";
        PutPrefs("[jqrt]\npdaDir=/c/flash/pda\nrviDir=/c/flash/rvi\nexamplesDir=/c/flash/file\nuserLibDir=/c/flash/user\n"
                 "tmpdir=/c/flash/tmp\nDefaultDataFileLocation=/c/flash\nKQSearchPath=/c/flash/rvi\n");
        StartedEngine::SetUp();
    }
};

std::string TextOfPath(PathRef path) { return path.ToString(PathRef::kStringUnix); }
}  // namespace

TEST_F(MovedFolders, AreWhereTheSettingsSay)
{
    ASSERT_EQ(InitStandardFolders(), kNoErr);
    struct Case {
        int32_t kind;
        const char* folder;
    };
    // Kinds 14, 17 and 21 follow their settings. Kinds 27 and 8 keep /c/tmp and /c/fq-rt/user.lib
    // although tmpdir and userLibDir are set: those two settings show in FTmpFilePath and
    // FUserLibrarySetting, which are checked below.
    for (const Case& c : {Case{14, "/c/flash/pda"}, Case{17, "/c/flash/rvi"}, Case{18, "/c/fq-rt/examples"}, Case{21, "/c/flash"},
                          Case{27, "/c/tmp"}, Case{8, "/c/fq-rt/user.lib"}}) {
        PathRef path;
        EXPECT_EQ(FGetSpecialDir(c.kind, &path), kNoErr);
        EXPECT_EQ(TextOfPath(path), c.folder) << c.kind;
    }
    PathRef userLibrary;
    EXPECT_EQ(FUserLibrarySetting(&userLibrary, nullptr), kNoErr);
    EXPECT_EQ(TextOfPath(userLibrary), "/c/flash/user");
    ASSERT_EQ(KQSearchPaths().size(), 1u);
    Path temporary = FTmpFilePath("a%ld", nullptr);
    ASSERT_TRUE(temporary);
    EXPECT_EQ(TextOfPath(temporary->Parent()), "/c/flash/tmp");
    // The path from FTmpFilePath belongs to the caller.
    FDestroyPath(&temporary);
    DisposeStandardFolders();
}

TEST_F(MovedFolders, NeedATemporaryOne)
{
    DebugLines lines;
    std::filesystem::remove_all(RootFolder() + "/c/flash/tmp");
    // Without the folder of the setting and without /c/tmp the set-up fails. As soon as /c/tmp is
    // back it succeeds, although tmpdir still names a folder that is gone, so /c/tmp is the
    // fallback.
    std::filesystem::remove_all(RootFolder() + "/c/tmp");
    EXPECT_EQ(InitStandardFolders(), kNotFoundErr);
    std::filesystem::create_directories(RootFolder() + "/c/tmp");
    EXPECT_EQ(InitStandardFolders(), kNoErr);
    DisposeStandardFolders();
}

TEST_F(PseudoPaths, ServeThreads)
{
    std::vector<std::thread> threads;
    std::atomic<int32_t> wrong = 0;
    for (int32_t i = 0; i < 4; i++)
        threads.emplace_back([&] {
            for (int32_t round = 0; round < 500; round++) {
                PathRef path = At("/<kqlib>/a.kq");
                // Both lines work on the same path: the first turns it into the real one, the
                // second turns that back. A round can therefore add up to 2, and all threads
                // together up to 4 * 500 * 2 = 4000.
                wrong += m_paths.PseudoPathToPath(&path, nullptr) != 1 || Text(path) != "/c/fq-rt/kq.lib/a.kq";
                wrong += !m_paths.PathToPseudoOrRelPath(&path, nullptr, 1, nullptr) || Text(path) != "/<kqlib>/a.kq";
            }
        });
    // The count is final only when the threads have ended.
    for (std::thread& thread : threads)
        thread.join();
    EXPECT_EQ(wrong, 0);
}

TEST_F(PseudoPaths, SpecialFoldersHaveNumbers)
{
    DebugLines lines;
    PathRef path;
    EXPECT_EQ(FGetSpecialDir(23, &path), kNoErr);
    EXPECT_EQ(Text(path), "/c");
    EXPECT_EQ(FGetSpecialDir(25, &path), kNoErr);
    EXPECT_EQ(Text(path), "/c/fq-rt");
    EXPECT_EQ(FGetSpecialDir(9, &path), kNotSupportedErr);
    EXPECT_EQ(FGetSpecialDir(2, &path), kArgErr);
    // The two calls that failed haven't touched the path: it still has the folder of kind 25.
    EXPECT_EQ(Text(path), "/c/fq-rt");
}

// The maker's other products use this folder, too, so it may be missing.
TEST_F(PseudoPaths, TheSharedFolderIsThereOrNot)
{
    EXPECT_FALSE(JQMGAppInterfaceGet()->GetSharedDirectory());
    // The shared folder is looked for when the standard folders are set up, so they have to be set
    // up again once it exists.
    DisposeStandardFolders();
    std::filesystem::create_directories(RootFolder() + "/c/fq-rt/system/shared");
    ASSERT_EQ(InitStandardFolders(), kNoErr);
    const PathRef* const shared = JQMGAppInterfaceGet()->GetSharedDirectory();
    EXPECT_EQ(shared ? Text(*shared) : "none", "/c/fq-rt/system/shared");
    std::filesystem::remove(RootFolder() + "/c/fq-rt/system/shared");
}
