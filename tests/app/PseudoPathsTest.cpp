#include "app/folders/PseudoPaths.h"
#include "app/AppInfo.h"
#include "app/StartedEngine.h"
#include "app/folders/StandardFolders.h"
#include "files/paths/PathFunctions.h"
#include "support/DebugLines.h"
#include "support/TempRoot.h"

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
        DisposeStandardFolders();
        StartedEngine::TearDown();
    }
    static PathRef At(const char* text) { return PathRef(text, PathRef::kStringUnix); }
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
    for (const Case& c : {Case{"/c/fq-rt/KQ.LIB/a.kq", "/c/work/top.kq", "/<kqlib>/a.kq"},
                          Case{"/c/fq-rt/kq.lib", nullptr, "/<kqlib>"},
                          Case{"/c/fq-rt/a.kq", nullptr, "/c/fq-rt/a.kq"},  // directly in the library folder
                          Case{"/d/a.kq", "/c/work/top.kq", "/d/a.kq"}}) {
        PathRef path = At(c.path);
        const PathRef base = c.base ? At(c.base) : PathRef();
        EXPECT_TRUE(m_paths.PathToPseudoOrRelPath(&path, c.base ? &base : nullptr, 1, nullptr)) << c.path;
        EXPECT_EQ(Text(path), c.saved);
    }
    PathRef near = At("/c/work/sub/a.kq");
    const PathRef base = At("/c/work/top.kq");
    EXPECT_TRUE(m_paths.PathToPseudoOrRelPath(&near, &base, 1, nullptr));
    EXPECT_TRUE(near.IsOfType(PathRef::kRelative)) << Text(near);
}

TEST_F(PseudoPaths, MatchTheirFiles)
{
    const PathRef pseudo = At("/<kqlib>/a.kq"), real = At("/c/fq-rt/kq.lib/a.kq"), other = At("/c/a.kq");
    EXPECT_TRUE(m_paths.DoPseudoPathsMatch(&pseudo, &real, nullptr));
    EXPECT_FALSE(m_paths.DoPseudoPathsMatch(&pseudo, &other, nullptr));
    EXPECT_FALSE(m_paths.DoPseudoPathsMatch(&other, &real, nullptr));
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
    EXPECT_EQ(Text(path), "/c/fq-rt");
}
