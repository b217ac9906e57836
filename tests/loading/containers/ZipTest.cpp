#include "loading/containers/ArchiveData.h"
#include "loading/containers/BoundApp.h"
#include "loading/containers/Containers.h"
#include "loading/containers/ContainerFiles.h"
#include <random>

namespace {

class ZipContainer : public ContainerTest {
protected:
    void PutZip(const std::string& path, const ZipImage& zip) { Put(path, zip.Bytes()); }
    std::string Extract(const std::string& path)
    {
        ContainedData out;
        const MgErr err = OpenFileInZip(PathOf(path), nullptr, true, &out);
        return err ? "error " + std::to_string(err) : TextOf(out.contents);
    }
    std::string ArchiveImage()
    {
        PutArchive("/c/inner.brx", {"deep"});
        return Get("/c/inner.brx");
    }
};

TEST_F(ZipContainer, ActsAsAFolder)
{
    PutZip("/c/a.zip", ZipImage().Add("one.txt", "first").Add("sub/two.txt", "second").Add("folder/", "", "", 0x10));
    EXPECT_TRUE(ZipPathInZip(PathOf("/c/a.zip/x")));
    EXPECT_FALSE(ZipPathInZip(PathOf("/c/a.zip")));
    EXPECT_FALSE(ZipPathInZip(PathOf("/c/a.ZIP/x")));
    EXPECT_EQ(Extract("/c/a.zip/one.txt"), "first");
    EXPECT_EQ(Extract("/c/a.zip/sub/two.txt"), "second");
    EXPECT_EQ(Extract("/c/a.zip/sub/none.txt"), "error 7");
    EXPECT_EQ(Extract("/c/b.zip/one.txt"), "error 7");

    QuadChar kind = 0;
    EXPECT_EQ(FExistsUseContainer(PathOf("/c/a.zip/sub/two.txt"), &kind, nullptr), kFileThere);
    EXPECT_EQ(kind, kInZip);
    EXPECT_EQ(FExistsUseContainer(PathOf("/c/a.zip/folder"), nullptr, nullptr), kFolderThere);
    kind = kInArchive;
    EXPECT_EQ(FExistsUseContainer(PathOf("/c/a.zip/one.txt"), &kind, nullptr), kNothingThere);
    EXPECT_EQ(FileInContainer(PathOf("/c/a.zip/one.txt"), &kind), kNoErr);
    CFInfoRec info;
    int32_t readOnly = 9;
    ASSERT_EQ(ZipGetInfoForPath(PathOf("/c/a.zip/one.txt"), &info, &readOnly), kNoErr);
    EXPECT_EQ(info.modified, ZipImage::kDate);
    EXPECT_EQ(readOnly, 0);
}

TEST_F(ZipContainer, WritesFilesOut)
{
    PutZip("/c/a.zip", ZipImage().Add("one.txt", "first"));
    const PathRef out = PathOf("/c/out.txt");
    ContainedData data;
    ASSERT_EQ(OpenFileInZip(PathOf("/c/a.zip/one.txt"), &out, true, &data), kNoErr);
    EXPECT_EQ(Get("/c/out.txt"), "first");
    EXPECT_EQ(data.contents, nullptr);
}

TEST_F(ZipContainer, HoldsArchives)
{
    PutZip("/c/a.zip", ZipImage().Add("units.brx", ArchiveImage()));
    EXPECT_EQ(Extract("/c/a.zip/units.brx/a.txt"), "deep");
    CFInfoRec info;
    ASSERT_EQ(ZipGetInfoForPath(PathOf("/c/a.zip/units.brx/a.txt"), &info, nullptr), kNoErr);
    EXPECT_EQ(info.type, MakeQuadChar("TEXT"));
    int32_t archive = 0;
    ASSERT_EQ(OpenArchive(PathOf("/c/a.zip/units.brx"), &archive, kFMReadOnly), kNoErr);
    EXPECT_NE(GetADEntryForName(archive, PText("a.txt")), nullptr);
    EXPECT_EQ(CloseArchive(archive), kNoErr);
}

TEST_F(ZipContainer, LiesInResourceFiles)
{
    int32_t refnum = 0;
    ASSERT_EQ(ArchiveCreateInMemory(&refnum), kNoErr);
    AddText(refnum, "one.txt", "archived");
    const ZipImage zip = ZipImage().Add("b", "", ":b").Add("a", "").Add("one.txt", "zipped");
    ASSERT_EQ(RAdd(HandleOf(zip.Scrambled()), refnum, kZipResource, 0, nullptr), kNoErr);
    PutResFile("/c/app", refnum);
    RCloseFile(refnum);
    const PathRef path = PathOf("/c/app"), name("one.txt", PathRef::kStringPlatformIndependent);
    ASSERT_EQ(ROpenFile(&path, kFMReadOnly, &refnum, nullptr, nullptr), kNoErr);

    for (int i = 0; i < 2; i++) {  // it is readable once, and stays so
        Listing listing;
        ASSERT_EQ(ContainerRefNumDirList(refnum, listing.names, listing.records, nullptr, kOrderTopLevelFirst, 0), kNoErr);
        EXPECT_EQ(listing.Names(), "b a one.txt");
    }
    ContainedData data;
    ASSERT_EQ(CheckFileInContainer(refnum, name, nullptr, 0, true, &data), kNoErr);
    EXPECT_EQ(TextOf(data.contents), "archived");
    ASSERT_EQ(CheckFileInContainer(refnum, name, nullptr, kInZip, true, &data), kNoErr);
    EXPECT_EQ(TextOf(data.contents), "zipped");
    QuadChar kind = 0;
    CFInfoRec info;
    ASSERT_EQ(ContainerGetInfoInResFile(refnum, name, &kind, &info), kNoErr);
    EXPECT_EQ(kind, kInZip);
    ASSERT_EQ(FileInContainerRefNum(refnum, path, PathOf("/c/app/a"), &kind, nullptr), kNoErr);
    EXPECT_EQ(kind, kInZip);

    gBoundApp = {path, refnum};
    EXPECT_EQ(Extract("/c/app/one.txt"), "zipped");
    EXPECT_EQ(FileInArchive(path, PText("one.txt"), nullptr), kNoErr);
    gBoundApp = {};
    EXPECT_EQ(Extract("/c/app/one.txt"), "error 7");
    RCloseFile(refnum);
}

TEST_F(ZipContainer, RefusesWhatItCannotUnpack)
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

TEST_F(ZipContainer, SurvivesDamage)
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
        (void)ZipDirList(zip, listing.names, listing.records, nullptr, 1);
        ContainedData data;
        const PathRef name("sub/two.txt", PathRef::kStringPlatformIndependent);
        if (!ExtractFromOpenZip(zip, name, nullptr, true, &data))
            DSDisposeHandle(data.contents);
    }
}

TEST_F(ZipContainer, KnowsWhereAFileLiesInside)
{
    const PathRef container = PathOf("/c/a.zip");
    struct InsideCase { const char* file; QuadChar kind; int32_t depth; };
    for (const auto& [file, kind, depth] : {InsideCase{"/c/a.zip/b/c", kInZip, 2}, {"/c/a.zip", kInZip, 0}, {"/c/a.zip", kInArchive, -1}, {"/c/b", kInZip, -1}}) {
        const PathRef inside = ContainerRelativePath(container, PathOf(file), kind);
        EXPECT_EQ(inside.IsValid() ? inside.Depth() : -1, depth) << file;
    }
}

}  // namespace
