/*
 * Tests the reference numbers of files and the module behind them. Opening a file brings the
 * module into memory if needed, and closing the last one takes it out again, unless a setting
 * forbids it. So the tests look at both the returned errors and whether the module is loaded.
 * Failures get the same attention: a refused opening must leave no number, no module and no file,
 * and a failed read or write must not harm values stored before it.
 */
#include "config/Settings.h"
#include "objects/IsARefnum.h"
#include "services/vantrel/AdvancedFiles.h"
#include "services/vantrel/VantrelFixture.h"
#include "types/kinds/refnums/RefnumKinds.h"

namespace {

class VantrelFiles : public VantrelFixture {};

TEST_F(VantrelFiles, TakeTheModuleWithThem)
{
    const uint32_t first = Open("a.vnt"), second = Open("b.vnt");
    EXPECT_TRUE(CallIsARefnumFunction(kRefVantrelFile, nullptr, first, 0));
    EXPECT_EQ(VNTFileClose(first), kNoErr);
    EXPECT_TRUE(IsLoaded()) << "the module was unloaded although another file is open";
    EXPECT_EQ(VNTFileClose(second), kNoErr);
    EXPECT_FALSE(IsLoaded());
    EXPECT_TRUE(std::filesystem::exists(HostPath("a.vnt")));
    EXPECT_EQ(VNTFileClose(first), kVntBadRefnumErr);
    // The number was recognized while its file was open. After the close it must be unknown
    // everywhere.
    EXPECT_FALSE(CallIsARefnumFunction(kRefVantrelFile, nullptr, first, 0));
}

TEST_F(VantrelFiles, OpenOrLeaveNothingBehind)
{
    const PathRef path("/c/a.vnt", PathRef::kStringUnix), none(PathRef::kNotAPath);
    // 77 can't be mistaken for a result: it must still be there after all three failures.
    uint32_t refnum = 77;
    EXPECT_EQ(VNTFileOpen(&path, &refnum, 0, 0, 0, 2), kVntFormatErr);
    EXPECT_EQ(VNTFileOpen(&none, &refnum, 0, 0, 0, 0), kArgErr);
    EXPECT_EQ(VNTFileOpen(&path, &refnum, kVntOpenExisting, 0, 0, 0), kNotFoundErr) << "the module's own error must be returned";
    EXPECT_EQ(refnum, 77u);
    EXPECT_FALSE(IsLoaded());
    EXPECT_FALSE(std::filesystem::exists(HostPath("a.vnt")));
}

TEST_F(VantrelFiles, WaitForTheModule)
{
    std::filesystem::remove(HostPath("fq-rt/system/vantrel.out"));
    const PathRef path("/c/a.vnt", PathRef::kStringUnix);
    uint32_t refnum = 77;
    EXPECT_EQ(VNTFileOpen(&path, &refnum, 0, 0, 0, 0), kVntNoLibraryErr);
    // A different module takes the name. The old file had to be removed first, since `copy`
    // without options fails if its target exists.
    std::filesystem::copy(TEST_MODULES "/meters.out", HostPath("fq-rt/system/vantrel.out"));
    EXPECT_EQ(VNTFileOpen(&path, &refnum, 0, 0, 0, 0), kVntNoLibraryErr) << "a module without the needed functions must be refused";
    EXPECT_FALSE(IsLoaded());
    std::filesystem::remove(HostPath("fq-rt/system/vantrel.out"));
    // The two refusals must not be remembered: as soon as the right module is there, the next
    // opening works.
    InstallModule("vantrel.out");
    EXPECT_EQ(VNTFileClose(Open("a.vnt")), kNoErr);
}

TEST_F(VantrelFiles, MayLeaveTheModuleInMemory)
{
    SetSetting("inhibitDLLUnload", 1);
    for (int32_t i = 0; i < 2; i++) {
        EXPECT_EQ(VNTFileClose(Open("a.vnt")), kNoErr);
        // The service has given the library up although the module is still in memory. The second
        // round shows that a file can be opened again in that state.
        EXPECT_FALSE(VantrelLibraryIsLoaded());
        EXPECT_TRUE(IsLoaded());
    }
    SetSetting("inhibitDLLUnload", 0);
    // More than one use of the module may be left after two rounds, so it is freed until its name
    // can't be found. Otherwise it would stay in memory after this test.
    while (const MODULE_ID module = moduleFindByName("vantrel.out"))
        EXPECT_EQ(VxFreeLibrary(module, 0), 0);
}

TEST_F(VantrelFiles, KnowTheirPathsAndNumbers)
{
    const uint32_t refnum = Open("a.vnt");
    Path path = nullptr;
    EXPECT_EQ(VNTRefNumToPath(refnum, &path), kNoErr);
    const PathRef opened("/c/a.vnt", PathRef::kStringUnix);
    EXPECT_TRUE(FPathEqual(path, &opened));
    // An unknown number isn't an error here: the path becomes one that is not a path. The same
    // variable is used again, so one destroy at the end is enough.
    EXPECT_EQ(VNTRefNumToPath(refnum + 1, &path), kNoErr);
    EXPECT_TRUE(FIsAPathOfType(path, kNotAPathCode));
    FDestroyPath(&path);
    uint64_t file = 0, object = 0;
    const LText channel("a");
    EXPECT_EQ(VNTFileRefnumToFileID(refnum, m_group.h, channel.h, &file, &object), kNoErr);
    // Real numbers are small, so they can't be confused with the 0xFFFFFFFF that both become after
    // a failure.
    EXPECT_LT(std::max(file, object), 16u);
    EXPECT_EQ(VNTFileRefnumToFileID(refnum + 1, m_group.h, channel.h, &file, &object), kVntBadRefnumErr);
    EXPECT_EQ(file, 0xFFFFFFFFu);
    EXPECT_EQ(object, 0xFFFFFFFFu);
    EXPECT_EQ(VNTFileFlush(refnum), kNoErr);
    EXPECT_EQ(VNTFileClose(refnum), kNoErr);
    // This takes the path, as the reference is already closed.
    EXPECT_EQ(VNTFileDefragment(&opened), kNoErr);
}

// The order of the calls matters: modules rely on it.
TEST_F(VantrelFiles, AreWrittenCallByCall)
{
    std::vector<std::string> calls;
    const uint32_t refnum = Open("a.vnt", 1);
    const Values<double> values{1, 2};
    // The log is on only during the write, so opening and closing the file don't appear in it.
    VantrelCalls::log = &calls;
    EXPECT_EQ(Write(refnum, &values.h, kDoubles, "a"), kNoErr);
    // `calls` is local, so the pointer must not outlive the test.
    VantrelCalls::log = nullptr;
    // Freeing memory isn't part of the order that is checked, so these calls may move without
    // failing the test.
    std::erase_if(calls, [](const std::string& name) { return name == "VntMemFree"; });
    const std::vector<std::string> expected = {
        "VntSetAPIFlags",         "VntIsFileAdv",           "VntCreateObjPathEx",        "VntObjCreateOrGetExA",       "VntCreateObjPathEx",
        "VntObjCreateOrGetExA",   "VntObjRawSet",           "VntFileBufGetFirstObjId",   "VntFileBufGetNextObjId",     "VntFileBufGetNextObjId",
        "VntFileBufGetNextObjId", "VntObjGetType",          "VntObjGetType",             "VntObjGetType",              "VntFileBufGetObjPathA",
        "VntGroupNameFromObjPathA", "VntFileBufFlush",      "VntFileBufClear",           "VntFileBufErrorSet",         "VntOpenFilesGetCnt"};
    EXPECT_EQ(calls, expected);
    EXPECT_EQ(VNTFileClose(refnum), kNoErr);
}

TEST_F(VantrelFiles, LoseWhatHadFailedOnly)
{
    const Values<double> values{1, 2};
    const Values<double> cube({1, 1, 1}, {5});
    uint32_t refnum = Open("a.vnt");
    EXPECT_EQ(Write(refnum, &values.h, kDoubles, "a"), kNoErr);
    Values<double> back;
    EXPECT_EQ(Read(refnum, &back.h, kDoubles, {"unknown"}), kVntNothingErr) << m_lines.Take().size();
    EXPECT_EQ(VNTFileClose(refnum), kNoErr);
    // A new opening makes the read depend on what is stored in the file, not on what the first
    // reference still held.
    refnum = Open("a.vnt");
    EXPECT_EQ(Read(refnum, &back.h, kDoubles, {"a"}), kNoErr) << "reading must still work after a failed read";
    EXPECT_EQ(back.List(), values.List());
    EXPECT_EQ(Write(refnum, &values.h, kDoubles, "b"), kNoErr);
    // Three dimensions are refused. The write of "b" just before succeeded and must survive this
    // failure and the close.
    EXPECT_EQ(Write(refnum, &cube.h, kCube, "c"), kVntDimensionsErr);
    EXPECT_EQ(VNTFileClose(refnum), kNoErr);
    refnum = Open("a.vnt");
    EXPECT_EQ(Read(refnum, &back.h, kDoubles, {"b"}), kNoErr) << "values written before the failure are missing";
    EXPECT_EQ(back.List(), values.List());
    // The refused write must not leave a channel with values behind.
    EXPECT_EQ(Read(refnum, &back.h, kDoubles, {"c"}), kVntNothingErr);
    EXPECT_EQ(Read(refnum, &back.h, kDoubles, {"a"}), kNoErr);
    EXPECT_EQ(VNTFileClose(refnum), kNoErr);
}

}  // namespace
