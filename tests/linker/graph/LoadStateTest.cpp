/*
 * Covers what accompanies a load: the nested load states with their flags and progress, the lists
 * of replacements and search paths, the problems noted on the way, and the memory of missing
 * files. A new LoadState becomes gLoadState and its end brings back the one before, so states have
 * to end in the reverse order of their creation. A ScopedLoadState either borrows an existing
 * state or makes its own.
 */
#include "context/IPaths.h"
#include "headless/Unattended.h"
#include "linker/LinkerImports.h"
#include "linker/TestGraph.h"

class LoadStateTest : public LinkGraphTest {};

TEST_F(LoadStateTest, NestsAndLendsItself)
{
    LoadState outer(Ident("Top", "/c/x/Top"), LoadStateFlags::kOpenFP);
    EXPECT_EQ(outer.topLevelFolder.ToString(PathRef::kStringUnix), "/c/x");
    {
        ScopedLoadState borrowed(Ident("a"), LoadStateFlags::kNone, true, 0, &outer);
        EXPECT_EQ(borrowed.Get(), &outer);
        LoadStateFlags flags = LoadStateFlags::kNoSearch;
        // Flags set through the borrowed state must not outlast it: outer has its original flags
        // again after the scope.
        borrowed.SetFlags(flags);
        ScopedLoadState own(Ident("a"), LoadStateFlags::kPrint, true, 1, &outer);
        EXPECT_EQ(own.Get(), gLoadState);
        own.SetFlags(flags);
        EXPECT_NE(gLoadState, &outer);
    }
    EXPECT_EQ(gLoadState, &outer);
    EXPECT_EQ(outer.flags, LoadStateFlags(LoadStateFlags::kOpenFP));
}

TEST_F(LoadStateTest, KeepsTheFirstReplacement)
{
    LoadReplaceList list;
    list.AddFile(Ident("Old", "/c/Old"), Ident("New"));
    // The same old name in another case, so this entry is ignored and "Old" keeps leading to
    // "New".
    list.AddFile(Ident("OLD"), Ident("Newer"));
    // The path differs from the one that was added, and the mapping still applies.
    LinkIdentity identity = Ident("old", "/d/Old");
    EXPECT_TRUE(list.Map(identity));
    EXPECT_EQ(identity.GetDelimitedName(), "New");
    // The identity is now called "New", which is no old name in the list, so there is nothing more
    // to map.
    EXPECT_FALSE(list.Map(identity));
    std::vector<int16_t> buckets;
    // Goes the other way, from the new name to the buckets in which its old names belong.
    list.AddOldBucketsOf(Ident("new"), buckets);
    EXPECT_EQ(buckets, std::vector<int16_t>{int16_t(Ident("old").GetBucket())});
}

TEST_F(LoadStateTest, RemembersPathsOnce)
{
    SearchPathList list;
    const PathRef a = UnixPath("/c/a"), b = UnixPath("/c/b");
    // An empty list has no array at all, so callers have to expect null.
    EXPECT_EQ(list.GetPathArray(), nullptr);
    for (const PathRef* path : {&b, &a, &b})
        list.AddPathAndMarkDirty(path);
    PathArrayHandle array = list.GetPathArray();
    ASSERT_EQ((*array)->count, 2);
    // The path a stands first although b was added before it, and the second b adds nothing.
    EXPECT_TRUE((*array)->paths[0]->IsEqual(a, kExactCase));
    SearchPathList copy;
    copy.SetFromPathArray(array);
    EXPECT_EQ((*copy.GetPathArray())->count, 2);
}

namespace {
class Progress : public IProgressProc {
public:
    Progress() { Component<IProgressProc>::Provide(this); }
    ~Progress() { Component<IProgressProc>::Provide(nullptr); }
    int32_t InstallLoadProgressProc(int32_t delay) override
    {
        delays.push_back(delay);
        // A recognizable handle, so that the list of ended handles tells which states had
        // installed something.
        return 5;
    }
    void UninstallLoadProgressProc(int32_t handle) override { ended.push_back(handle); }
    std::vector<int32_t> delays, ended;
};
}

TEST_F(LoadStateTest, ShowsProgressUnlessToldNotTo)
{
    Progress progress;
    gUnattended = 1;
    {
        LoadState plain(Ident("a"), LoadStateFlags::kNone);
        EXPECT_TRUE(plain.flags.Has(LoadStateFlags::kNoDialog));
        // Three states but two installs: plain asks with 3500, quiet with -1, and none does not
        // ask. They end in reverse order, so none hands back 0 first, followed by 5 for quiet and
        // 5 for plain.
        LoadState quiet(Ident("a"), LoadStateFlags::kNoDialog), none(Ident("a"), LoadStateFlags::kNoProg);
    }
    gUnattended = 0;
    EXPECT_EQ(progress.delays, (std::vector<int32_t>{3500, -1}));
    EXPECT_EQ(progress.ended, (std::vector<int32_t>{0, 5, 5}));
}

TEST_F(LoadStateTest, NotesOnceWhatSeveralUnitsMiss)
{
    LoadState load(Ident("Top"), LoadStateFlags::kNoDialog);
    // The second "a" repeats a problem already noted and must not lengthen the list.
    for (const char* const missing : {"a", "b", "a"})
        load.NoteProblem(Ident(missing, std::string("/c/") + missing), "there is no such file");
    EXPECT_EQ(load.problems, (std::vector<std::string>{"/c/a: there is no such file", "/c/b: there is no such file"}));
}

TEST(LoadStateFlags, KeepsTwentyThreeFlagsForNestedLoads)
{
    EXPECT_EQ(uint64_t(LoadStateFlags::kTopLevelOnly), 0x28F4C9013Bu);
}

TEST(MissingFiles, AreRememberedUnlessTheSettingSaysNo)
{
    for (bool on : {true, false}) {
        // Without an entry in the settings missing names are remembered. With
        // loadAlwaysSearches=False nothing is kept, so Contains has to return the value of on.
        SettingsServices services(on ? "" : "loadAlwaysSearches=False\n");
        MissingFileList list;
        list.AddName(QualifiedName("a"));
        EXPECT_EQ(list.Contains(QualifiedName("A")), on);
    }
}
