#include "loading/containers/ArchiveData.h"
#include "loading/containers/BoundApp.h"
#include "loading/containers/Containers.h"
#include "loading/containers/ContainerFiles.h"
#include "support/DebugLines.h"
#include <cerrno>
#include <random>

#ifndef __SANITIZE_ADDRESS__  // the sanitizer has a malloc of its own
#define HAS_FAILING_MALLOC
// Lets the C library's malloc fail, which minizip uses.
static thread_local volatile int32_t gMallocsLeft = -1;  // volatile, as compilers assume that malloc reads no variables
extern "C" void* __libc_malloc(size_t size);
extern "C" void* malloc(size_t size) noexcept
{
    const int32_t left = gMallocsLeft;
    if (left >= 0)
        gMallocsLeft = left - 1;
    if (left)
        return __libc_malloc(size);
    errno = ENOMEM;
    return nullptr;
}
#endif

namespace {

class ZipFiles : public ContainerTest {
protected:
    void PutZip(const std::string& path, const ZipImage& zip) { Put(path, zip.Bytes()); }
    std::string Extract(const std::string& path) { return Read(FindPlace(PathOf(path), nullptr)); }
    std::string ArchiveImage()
    {
        PutArchive("/c/inner.brx", {"deep"});
        return Get("/c/inner.brx");
    }
};

TEST_F(ZipFiles, ActsAsAFolder)
{
    PutZip("/c/a.zip", ZipImage().Add("one.txt", "first").Add("sub/two.txt", "second").Add("folder/", "", "", 0x10));
    EXPECT_EQ(FindContainerKind(PathOf("/c/a.zip/x")), kInZip);
    EXPECT_EQ(FindContainerKind(PathOf("/c/a.zip")), 0u);
    EXPECT_NE(FindContainerKind(PathOf("/c/a.ZIP/x")), kInZip);
    EXPECT_EQ(Extract("/c/a.zip/one.txt"), "first");
    EXPECT_EQ(Extract("/c/a.zip/sub/two.txt"), "second");
    EXPECT_EQ(Extract("/c/a.zip/sub/none.txt"), "error 7");
    EXPECT_EQ(Extract("/c/b.zip/one.txt"), "error 7");

    const FilePlace place = FindPlace(PathOf("/c/a.zip/sub/two.txt"), nullptr);
    EXPECT_EQ(place.exists, kFileThere);
    ASSERT_TRUE(place.container);
    EXPECT_EQ(place.container->kind, kInZip);
    EXPECT_EQ(place.info.modified, ZipImage::kDate);
    EXPECT_EQ(FindPlace(PathOf("/c/a.zip/folder"), nullptr).exists, kFolderThere);
    QuadChar type = 0;
    EXPECT_EQ(FileInContainer(PathOf("/c/a.zip/one.txt"), &type), kNoErr);
}

// Clients may send paths with thousands of folders. If the system can't know a path, the engine doesn't ask for each of its folders.
TEST_F(ZipFiles, AreFoundAroundPathsOfAnyLength)
{
    PutZip("/c/a.zip", ZipImage().Add("one.txt", "first"));
    PathRef inside = PathOf("/c/a.zip"), outside = PathOf("/c/none");
    for (PathRef* path : {&inside, &outside})
        for (int32_t i = 0; i < 3000; i++)
            path->Append("deeper");
    DebugLines lines;
    EXPECT_EQ(FindContainerKind(inside), kInZip);
    EXPECT_EQ(FindContainerKind(outside), 0u);
    EXPECT_EQ(lines.Take(), std::vector<DebugLine>());
}

TEST_F(ZipFiles, HoldsArchives)
{
    PutZip("/c/a.zip", ZipImage().Add("units.brx", ArchiveImage()));
    EXPECT_EQ(Extract("/c/a.zip/units.brx/a.txt"), "deep");
    EXPECT_EQ(FindPlace(PathOf("/c/a.zip/units.brx/a.txt"), nullptr).info.type, MakeQuadChar("TEXT"));
    int32_t archive = 0;
    ASSERT_EQ(OpenArchive(PathOf("/c/a.zip/units.brx"), &archive, kFMReadOnly), kNoErr);
    EXPECT_NE(GetADEntryForName(archive, PText("a.txt")), nullptr);
    EXPECT_EQ(CloseArchive(archive), kNoErr);
}

TEST_F(ZipFiles, TellArchivesApartByTheirCase)
{
    PutArchive("/c/other.brx", {"other"});
    PutZip("/c/a.zip", ZipImage().Add("units.brx", ArchiveImage()).Add("Units.brx", Get("/c/other.brx")));
    StartArcCaching();
    EXPECT_EQ(Extract("/c/a.zip/units.brx/a.txt"), "deep");
    EXPECT_EQ(Extract("/c/a.zip/Units.brx/a.txt"), "other");
    int32_t lower = 0, upper = 0;
    ASSERT_EQ(OpenArchive(PathOf("/c/a.zip/units.brx"), &lower, kFMReadOnly), kNoErr);
    ASSERT_EQ(OpenArchive(PathOf("/c/a.zip/Units.brx"), &upper, kFMReadOnly), kNoErr);
    EXPECT_NE(lower, upper);
    CloseArchive(lower), CloseArchive(upper);
    StopArcCaching();
}

TEST_F(ZipFiles, LiesInResourceFiles)
{
    int32_t refnum = 0;
    ASSERT_EQ(ArchiveCreateInMemory(&refnum), kNoErr);
    AddText(refnum, "one.txt", "archived");
    const ZipImage zip = ZipImage().Add("b", "", ":b").Add("a", "").Add("one.txt", "zipped");
    ASSERT_EQ(RAdd(HandleOf(zip.Scrambled()), refnum, kZipResource, 0, nullptr), kNoErr);
    PutResFile("/c/app", refnum);
    RCloseFile(refnum);
    const PathRef path = PathOf("/c/app");
    ASSERT_EQ(ROpenFile(&path, kFMReadOnly, &refnum, nullptr, nullptr), kNoErr);

    for (int i = 0; i < 2; i++) {  // the second round finds the file still readable
        Listing listing;
        ASSERT_EQ(ContainerRefNumDirList(refnum, listing.names, listing.records, nullptr, kOrderTopLevelFirst, 0), kNoErr);
        EXPECT_EQ(listing.Names(), "b a one.txt");
    }
    EXPECT_EQ(Extract("/c/app/one.txt"), "archived");
    gBoundApp = {path, refnum};
    EXPECT_EQ(Extract("/c/app/one.txt"), "zipped");
    EXPECT_EQ(Extract("/c/app/a"), "");
    EXPECT_EQ(FileInArchive(path, PText("one.txt"), nullptr), kNoErr);
    gBoundApp = {};
    EXPECT_EQ(Extract("/c/app/a"), "error 7");
    RCloseFile(refnum);
}

TEST_F(ZipFiles, RefusesWhatItCannotUnpack)
{
    constexpr uint32_t kBzip2 = 12;
    PutZip("/c/a.zip", ZipImage().AddPacked("other.txt", "BZh9", kBzip2, 4).AddPacked("huge.txt", "12", 8, 100000).Add("last.txt", "last"));
    EXPECT_EQ(Extract("/c/a.zip/other.txt"), "error 53");
    EXPECT_EQ(Extract("/c/a.zip/huge.txt"), "error 74");
    EXPECT_EQ(Extract("/c/a.zip/last.txt"), "last");
    Zip zip;
    ASSERT_EQ(zip.OpenZipFile(PathOf("/c/a.zip"), kFMReadOnly), kNoErr);
    EXPECT_EQ(zip.Entries().size(), 3u);
}

#ifdef HAS_FAILING_MALLOC
TEST_F(ZipFiles, IsNotDamagedWhenMemoryIsShort)
{
    const std::string bytes = ZipImage().Add("one.txt", "first").Bytes();
    bool hasFailed = true;
    for (int32_t after = 0; hasFailed; after++) {
        Zip zip;
        AutoDSHandle<UHandle> contents;
        gMallocsLeft = after;
        MgErr err = zip.OpenZipInMemory(bytes.data(), bytes.size());
        if (const ZipEntry* const entry = err ? nullptr : zip.Find("one.txt"))
            err = zip.Read(*entry, contents.Slot());
        hasFailed = gMallocsLeft < 0;
        gMallocsLeft = -1;
        ASSERT_TRUE(!err || (err == kMemErr && hasFailed)) << err << " although only memory ran out, after " << after;
        EXPECT_EQ(!err, contents.Get() != nullptr);
    }
}
#endif

TEST_F(ZipFiles, SurvivesDamage)
{
    const std::string good = ZipImage().Add("one.txt", "first").Add("sub/two.txt", "second", "a comment").Bytes();
    std::mt19937 random(5);
    for (int i = 0; i < 400; i++) {
        std::string bad = good;
        for (int j = 0; j < 3; j++)
            bad[random() % bad.size()] = char(random());
        bad.resize(i % 4 ? bad.size() : random() % bad.size());
        Zip zip;
        if (zip.OpenZipInMemory(bad.data(), bad.size()))
            continue;
        Listing listing;
        (void)ZipDirList(zip, listing.names, listing.records, nullptr, kOrderByName);
        AutoDSHandle<UHandle> contents;
        if (const ZipEntry* const entry = zip.Find("sub/two.txt"))
            (void)zip.Read(*entry, contents.Slot());
    }
}

}  // namespace
