/*
 * Lists, makes, deletes, copies and moves files and folders through the primitives and checks what
 * is left on the disk. Each test starts from the same small tree in "work": the files "one" and
 * "two", the folder "deep" with "three", and the empty folder "deep/deeper". The files hold "1",
 * "2" and "3", so their contents tell where each one came from. Listings are turned into short
 * texts, and a copy or move leaves the path it reported in m_place for the next check. Several
 * tests make single file steps fail and then check that the error is reported and nothing is lost.
 */
#include "services/files/Folders.h"
#include "files/resources/ResourceManager.h"
#include "loading/containers/ArchiveDirectory.h"
#include "services/files/Datalogs.h"
#include "services/files/FileFacts.h"
#include "services/files/FilesFixture.h"
#include "support/FailingFiles.h"
#include <functional>
#include <pthread.h>

class FoldersTest : public FilesFixture {
protected:
    FoldersTest()
    {
        std::filesystem::create_directories(HostPath("work/deep/deeper"));
        Put("work/one", "1");
        Put("work/two", "2");
        Put("work/deep/three", "3");
    }
    // Returns the error and the names as one text: the files, a slash, the folders and another
    // slash, with a space after each name. The tree's folder "work" gives "one two /deep /", and a
    // failed call that returns no names gives "//".
    std::pair<MgErr, std::string> List(const std::string& name, const char* pattern = "", int32_t type = -1)
    {
        LStrArrayHandle files = nullptr, folders = nullptr;
        const PathRef path = At(name);
        const LText wanted(pattern);
        const MgErr err = FPListFolder(&path, wanted.h, &m_map, type, &files, &folders);
        std::string text;
        for (LStrArrayHandle* const names : {&files, &folders}) {
            for (int32_t i = 0; *names && i < (**names)->count; i++)
                text.append(reinterpret_cast<const char*>(LHStrBuf((**names)->elements[i])), LHStrLen((**names)->elements[i])) += ' ';
            text += '/';
            EXPECT_EQ(LStrArrayResize(names, 0), kNoErr);
        }
        return {err, text};
    }
    MgErr Copy(const std::string& from, const std::string& to, int32_t overwrite = 0) { return Run(FPCopy, from, to, overwrite); }
    MgErr Move(const std::string& from, const std::string& to, int32_t overwrite = 0) { return Run(FPMove, from, to, overwrite); }

    // The tests pass 0 and 1 as types, which are indexes into this map.
    SomeMap m_map{GetiL(), GetStringTD()};
    std::string m_place;  // the path of the result, or of the failure

private:
    // Copy and Move differ only in the function they pass. The result must be a path exactly when
    // the call succeeds, so m_place is taken from the result then and from the failure otherwise.
    template <class Operation> MgErr Run(Operation operation, const std::string& from, const std::string& to, int32_t overwrite)
    {
        const PathRef source = At(from), target = At(to);
        PathRef result, failed;
        const MgErr err = operation(&source, &target, &result, overwrite, &failed);
        EXPECT_EQ(FIsAPath(&result), !err);
        m_place = (err ? failed : result).ToString(PathRef::kStringUnix);
        return err;
    }
};

using Listed = std::pair<MgErr, std::string>;

TEST_F(FoldersTest, AreListed)
{
    EXPECT_EQ(List("work"), Listed(kNoErr, "one two /deep /"));
    // The pattern applies to folders as well: "deep" has no "o" and disappears.
    EXPECT_EQ(List("work", "*o*"), Listed(kNoErr, "one two //"));
    EXPECT_EQ(List("work/deep/deeper", "*"), Listed(kNoErr, "//"));
    EXPECT_EQ(List("none"), Listed(kNotFoundErr, "//"));
    EXPECT_EQ(List("work/one"), Listed(kNotResourceFileErr, "//"));
    const PathRef relative("a", PathRef::kStringUnix), log = At("work/log");
    // The lists may be null here, as the path is refused before there is anything to return.
    EXPECT_EQ(FPListFolder(&relative, nullptr, nullptr, -1, nullptr, nullptr), kNotAbsolutePathErr);
    EXPECT_EQ(FPListFolder(nullptr, nullptr, nullptr, -1, nullptr, nullptr), kNotFoundErr);
    uint32_t refnum;
    ASSERT_EQ(RTFPOpen(&log, kCreateFile, kFMReadWrite, kFMDenyAll, &m_map, 0, &refnum, 0, nullptr), kNoErr);
    EXPECT_EQ(FPClose(refnum), kNoErr);
    // With a type, only datalogs whose records have that type are listed as files, so "one" and
    // "two" are missing. Folders stay whatever the type is. The log was made with type 0, so type
    // 1 finds no file.
    EXPECT_EQ(List("work", "", 0), Listed(kNoErr, "log /deep /"));
    EXPECT_EQ(List("work", "", 1), Listed(kNoErr, "/deep /"));
}

// Returns the directory of an archive: a header, and a record for each file, followed by the file's name.
static std::string Directory(std::initializer_list<std::string> names)
{
    const ArchiveHeader header = {0, MakeQuadChar("adir"), kArchiveVersion, {}, int32_t(names.size())};
    std::string bytes(reinterpret_cast<const char*>(&header), sizeof header);
    for (const std::string& name : names) {
        const ADEntry entry{1, kUnitFileType, 0, 0, {}, 0, 0};
        // The length is stored in a single byte before the name, so names must be short.
        bytes.append(reinterpret_cast<const char*>(&entry), sizeof entry) += char(name.size());
        bytes += name;
        // The next record begins at a multiple of four, counted from the start of the header. A
        // length of 13 becomes 16 and 12 stays 12.
        bytes.resize((bytes.size() + 3) & ~size_t(3));
    }
    return bytes;
}

TEST_F(FoldersTest, ArchivesAreListedToo)
{
    const PathRef path = At("work/units");
    // The names are out of order on purpose of the check below, which expects them sorted.
    const std::string directory = Directory({"sum.kq", "add.kq", "notes"});
    UHandle handle = nullptr;
    ASSERT_EQ(DSCopyBlockToHandle(&handle, directory.data(), directory.size()), kNoErr);
    int32_t refnum;
    ASSERT_EQ(RCreateFile(&path, 1, kArchiveFileType, kArchiveCreator, 0), kNoErr);
    ASSERT_EQ(ROpenFile(&path, kFMReadWrite, &refnum, nullptr, nullptr), kNoErr);
    ASSERT_EQ(RAdd(handle, refnum, kArchiveDirectory, 0, nullptr), kNoErr);
    ASSERT_EQ(RCloseFile(refnum), kNoErr);
    EXPECT_EQ(List("work/units"), Listed(kNoErr, "add.kq notes sum.kq //"));
    EXPECT_EQ(List("work/units", "*.kq"), Listed(kNoErr, "add.kq sum.kq //"));
}

TEST_F(FoldersTest, AreMadeAndDeleted)
{
    const PathRef made = At("new/a/b"), there = At("work"), file = At("work/one"), root(PathRef::kAbsolute);
    // Neither "new" nor "new/a" exists, so the call must make the parents too.
    EXPECT_EQ(FPCreateFolder(&made), kNoErr);
    EXPECT_TRUE(made.IsDirectory());
    EXPECT_EQ(FPCreateFolder(&there), kExistsErr);
    EXPECT_EQ(FPCreateFolder(&root), kNotAbsolutePathErr);
    EXPECT_EQ(FPDeleteWithContents(&root, 1), kNotAbsolutePathErr);
    // A filled folder needs the flag. The listing after it shows that the refused call deleted
    // nothing.
    EXPECT_EQ(FPDeleteWithContents(&there, 0), kIOErr);
    EXPECT_EQ(List("work"), Listed(kNoErr, "one two /deep /"));
    EXPECT_EQ(FPDeleteWithContents(&file, 0), kNoErr);
    EXPECT_EQ(FPDeleteWithContents(&file, 0), kNotFoundErr);
    EXPECT_EQ(FPDeleteWithContents(&there, 1), kNoErr);
    EXPECT_FALSE(there.Exists());
}

TEST_F(FoldersTest, DeletingALinkLeavesWhatItLeadsTo)
{
    // Three links that a deletion must not follow: one to a filled folder outside, one to the
    // folder that holds it, which would lead round in circles, and one to nothing, which must
    // still be removed.
    std::filesystem::create_directory(HostPath("old"));
    std::filesystem::create_directory_symlink("../work", HostPath("old/link"));
    std::filesystem::create_directory_symlink(".", HostPath("old/loop"));
    std::filesystem::create_symlink("nowhere", HostPath("old/lost"));
    const PathRef old = At("old");
    // Lets the first removal fail. The error must come back, and the second call must be able to
    // finish what is left.
    FileFaults::FailNext(FileStep::kRemove, EACCES);
    EXPECT_EQ(FPDeleteWithContents(&old, 1), kPermissionErr);
    EXPECT_EQ(List("work"), Listed(kNoErr, "one two /deep /"));
    EXPECT_EQ(FPDeleteWithContents(&old, 1), kNoErr);
    EXPECT_FALSE(old.Exists());
    EXPECT_EQ(List("work"), Listed(kNoErr, "one two /deep /"));
}

TEST_F(FoldersTest, FilesAreCopiedAndMoved)
{
    EXPECT_EQ(Copy("work/one", "work/copy"), kNoErr);
    EXPECT_EQ(m_place, "/c/work/copy");
    // The target is a folder, so the file goes into it under its own name.
    EXPECT_EQ(Copy("work/one", "work/deep"), kNoErr);
    EXPECT_EQ(m_place, "/c/work/deep/one");
    EXPECT_EQ(Copy("work/one", "work/two"), kExistsErr);
    // If the target exists, the reported path is the target. If the source is missing, as further
    // below, it is the source.
    EXPECT_EQ(m_place, "/c/work/two");
    // A file can't replace itself even with the flag, or its contents could be lost. The next line
    // reaches the same file by way of its folder: "work" stands for "work/one" there.
    EXPECT_EQ(Copy("work/one", "work/one", 1), kExistsErr);
    EXPECT_EQ(Copy("work/one", "work", 1), kExistsErr);
    EXPECT_EQ(Contents("work/one"), "1");
    EXPECT_EQ(Copy("work/one", "none/at/all"), kArgErr);
    EXPECT_EQ(Copy("none", "work"), kNotFoundErr);
    EXPECT_EQ(m_place, "/c/none");
    EXPECT_EQ(Copy("work/one", "work/two", 1), kNoErr);
    EXPECT_EQ(Contents("work/two"), "1");
    EXPECT_EQ(Move("work/two", "work/copy"), kExistsErr);
    EXPECT_EQ(Move("work/deep/three", "work/copy", 1), kNoErr);
    EXPECT_EQ(Contents("work/copy"), "3");
    // A name that differs only in case is a new name, so this move must work, while the one to the
    // identical name is refused.
    EXPECT_EQ(Move("work/copy", "work/Copy"), kNoErr);
    EXPECT_EQ(Move("work/Copy", "work/Copy"), kExistsErr);
    EXPECT_EQ(List("work"), Listed(kNoErr, "Copy one two /deep /"));
    EXPECT_EQ(List("work/deep"), Listed(kNoErr, "one /deeper /"));
}

TEST_F(FoldersTest, FoldersAreCopiedAndMoved)
{
    EXPECT_EQ(Copy("work", "other"), kNoErr);
    EXPECT_EQ(Contents("other/deep/three"), "3");
    EXPECT_EQ(Copy("work", "work/deep/inside"), kArgErr);
    // The target is an existing folder, so this means "work/deep/work", which lies inside the
    // source.
    EXPECT_EQ(Move("work", "work/deep"), kArgErr);
    // Marks the copy, so that the end of the test can tell its "one" from the original.
    Put("other/one", "new");
    std::filesystem::create_directory(HostPath("into"));
    EXPECT_EQ(Move("other", "into"), kNoErr);
    EXPECT_EQ(m_place, "/c/into/other");
    EXPECT_EQ(List("other").first, kNotFoundErr);
    EXPECT_EQ(List("into/other"), Listed(kNoErr, "one two /deep /"));
    // With the same name as the original, the folder meets it when it is copied into "/c", which
    // the empty name stands for. Without the flag this is refused. With it the folders are merged
    // and "one" is replaced.
    std::filesystem::rename(HostPath("into/other"), HostPath("into/work"));
    EXPECT_EQ(Copy("into/work", ""), kExistsErr);
    EXPECT_EQ(Copy("into/work", "", 1), kNoErr);
    EXPECT_EQ(Contents("work/one"), "new");
    EXPECT_EQ(List("work"), Listed(kNoErr, "one two /deep /"));
}

// Otherwise the empty folder would be deleted, although the call claims to have moved it there.
TEST_F(FoldersTest, AFolderNeverReplacesAFile)
{
    // The source is empty, so there is no file inside whose copying could fail and reveal the
    // mistake.
    EXPECT_EQ(Move("work/deep/deeper", "work/one", 1), kExistsErr);
    EXPECT_EQ(m_place, "/c/work/one");
    EXPECT_EQ(Copy("work/deep/deeper", "work/one", 1), kExistsErr);
    EXPECT_EQ(List("work/deep"), Listed(kNoErr, "three /deeper /"));
    EXPECT_EQ(Contents("work/one"), "1");
}

// Files that are added to the folder while it is moved file by file must not be deleted.
TEST_F(FoldersTest, MovingDeletesOnlyWhatItMoved)
{
    FileFaults::FailNext(FileStep::kRename, EXDEV);  // the same error as for a move to another disk
    EXPECT_EQ(Move("work", "moved"), kNoErr);
    EXPECT_EQ(List("moved"), Listed(kNoErr, "one two /deep /"));
    EXPECT_EQ(Contents("moved/deep/three"), "3");
    EXPECT_EQ(List("work").first, kNotFoundErr);

    ForEachFailingFileStep([&] {
        const MgErr err = Move("moved", "work");
        // The faults must end before the checks, which use files themselves.
        FileFaults::Stop();
        // A missing file reads as empty, so the sum is right only if the file is in exactly one
        // place. For "one", a lost file would give "" and one left in both places "11".
        for (const auto& [name, text] : {std::pair("one", "1"), std::pair("two", "2"), std::pair("deep/three", "3")})
            EXPECT_EQ(Contents(std::string("moved/") + name) + Contents(std::string("work/") + name), text) << name << ", " << err;
        // After success the folder is moved back, so "moved" exists again for the next use.
        EXPECT_EQ(err ? kNoErr : Move("work", "moved"), kNoErr);
        return err == kNoErr;
    });
}

TEST_F(FoldersTest, AListingThatBreaksOffIsAnError)
{
    ForEachFailingFileStep([&] {
        const auto [err, names] = List("work");
        // A listing may fail, but it must not return some of the names and claim success.
        for (const char* name : {"one ", "two ", "deep "})
            EXPECT_TRUE(err || names.find(name) != names.npos) << names;
        return err == kNoErr;
    });
    ForEachFailingFileStep([&] {
        const MgErr err = Copy("work", "copy");
        FileFaults::Stop();
        EXPECT_TRUE(err || Contents("copy/one") + Contents("copy/two") + Contents("copy/deep/three") == "123");
        // Without this, the next copy would find the folder "copy" and go inside it instead of
        // making it.
        std::filesystem::remove_all(HostPath("copy"));
        return err == kNoErr;
    });
}

TEST_F(FoldersTest, MovesALinkToAnotherDiskAndLeavesWhatItLeadsTo)
{
    std::filesystem::create_directory(HostPath("old"));
    // The link is relative. "old" and "new" have the same parent, so it leads to "work" from both.
    std::filesystem::create_directory_symlink("../work", HostPath("old/link"));
    // The rename fails, so the folder is copied and the original deleted. Following the link
    // during the deletion would empty "work".
    FileFaults::FailNext(FileStep::kRename, EXDEV);
    EXPECT_EQ(Move("old", "new"), kNoErr);
    EXPECT_EQ(Contents("new/link/deep/three"), "3");
    EXPECT_EQ(List("work"), Listed(kNoErr, "one two /deep /"));
    EXPECT_EQ(List("old").first, kNotFoundErr);
}

// A folder can't be copied into itself, even if the path goes through a link.
TEST_F(FoldersTest, NeverHoldTheirOwnCopies)
{
    // Leads into the source: "door/copy" is really "work/deep/copy", which a comparison of the
    // names alone wouldn't show.
    std::filesystem::create_directory_symlink("work/deep", HostPath("door"));
    EXPECT_EQ(Copy("work", "door/copy"), kArgErr);
    EXPECT_EQ(Move("work", "door/copy"), kArgErr);
    EXPECT_EQ(List("work/deep"), Listed(kNoErr, "three /deeper /"));
    // This link inside "work" leads back to "work" itself. A copy that followed it would never
    // end, so it must be refused before "up" appears in the copy.
    std::filesystem::create_directory_symlink("..", HostPath("work/deep/up"));
    EXPECT_EQ(Copy("work", "copy"), kArgErr);
    EXPECT_EQ(List("copy/deep/up").first, kNotFoundErr);
}

// The folder may be named by a link, as "/tmp" sometimes is. The link itself stays.
TEST_F(FoldersTest, AreEmptiedByTheirLinks)
{
    std::filesystem::create_directory_symlink("work", HostPath("way"));
    const PathRef way = At("way");
    EXPECT_EQ(FPDeleteWithContents(&way, 0), kIOErr);
    // The contents can't even be listed. The next call, without the fault, then empties the folder
    // that the link leads to.
    FileFaults::FailNext(FileStep::kList, EACCES);
    EXPECT_EQ(FPDeleteWithContents(&way, 1), kPermissionErr) << "the call must report that nothing could be deleted";
    EXPECT_EQ(FPDeleteWithContents(&way, 1), kNoErr);
    EXPECT_EQ(FPDeleteWithContents(&way, 0), kPermissionErr) << "the folder itself couldn't be deleted, which must be reported";
    EXPECT_EQ(List("work"), Listed(kNoErr, "//"));
    EXPECT_TRUE(std::filesystem::is_symlink(HostPath("way")));
}

// Runs the body in a thread with a stack of 128 KB, so that code which needs much stack for each
// level of folders overflows it. The thread is joined before the function returns, which is why
// the body and the variables it refers to can be passed by address.
static void RunOnSmallStack(std::function<void()> body)
{
    pthread_attr_t attributes;
    pthread_attr_init(&attributes);
    ASSERT_EQ(pthread_attr_setstacksize(&attributes, 128 << 10), 0);
    pthread_t thread;
    // The lambda captures nothing, so it can be used as the plain function that pthread_create
    // needs. The body comes through the pointer.
    const auto run = [](void* body) -> void* { return (*static_cast<std::function<void()>*>(body))(), nullptr; };
    ASSERT_EQ(pthread_create(&thread, &attributes, run, &body), 0);
    pthread_join(thread, nullptr);
    pthread_attr_destroy(&attributes);
}

TEST_F(FoldersTest, MayBeDeep)
{
    std::string deep = "a";
    // Makes 201 nested folders. On the small stack that leaves about 650 bytes for each level, if
    // a function calls itself once per folder.
    for (int i = 0; i < 200; i++)
        deep += "/d";
    std::filesystem::create_directories(HostPath(deep));
    Put(deep + "/file", "1");
    RunOnSmallStack([&] {
        const PathRef copy = At("b");
        EXPECT_EQ(Copy("a", "b"), kNoErr);
        // Without its first letter, "a/d/d" becomes "/d/d", which gives the same place below "b".
        EXPECT_EQ(Contents("b" + deep.substr(1) + "/file"), "1");
        EXPECT_EQ(FPDeleteWithContents(&copy, 1), kNoErr);
        EXPECT_FALSE(copy.Exists());
    });
}

TEST_F(FoldersTest, TellFacts)
{
    const PathRef folder = At("work"), file = At("work/one"), missing = At("none");
    PathRef resolved;
    uint8_t isFolder, isShortcut;
    int64_t size;
    ATime128 modified;
    EXPECT_EQ(FPInfo(&folder, &isFolder, &size, &modified, &resolved, &isShortcut), kNoErr);
    EXPECT_EQ(isFolder, 1);
    // The size of a folder is the number of its entries, here "one", "two" and "deep". For a file
    // it is the number of bytes.
    EXPECT_EQ(size, 3);
    // The tree was made a moment ago. The wide tolerance leaves room for slow machines.
    EXPECT_NEAR(double(modified), TimeInSecs(), 1000);
    EXPECT_TRUE(resolved.IsEqual(folder, kExactCase));
    EXPECT_EQ(FPInfo(&file, &isFolder, &size, nullptr, nullptr, nullptr), kNoErr);
    EXPECT_EQ(isFolder, 0);
    EXPECT_EQ(size, 1);
    EXPECT_EQ(FPInfo(&missing, &isFolder, &size, &modified, &resolved, nullptr), kNotFoundErr);
    // After an error the results must be cleared, not left as the earlier calls set them. The same
    // is expected of the volume's numbers and the access rights below.
    EXPECT_EQ(modified, ATime128());
    EXPECT_FALSE(FIsAPath(&resolved));
    EXPECT_EQ(FPInfo(nullptr, nullptr, nullptr, nullptr, nullptr, &isShortcut), kNotFoundErr);

    uint64_t total, used, free;
    uint32_t block;
    EXPECT_EQ(FPGetVolumeInfo(&folder, &resolved, &total, &used, &free, &block), kNoErr);
    EXPECT_TRUE(total == used + free && total && block);
    const PathRef root(PathRef::kAbsolute);
    EXPECT_EQ(FPGetVolumeInfo(&root, &resolved, &total, &used, &free, &block), kNotAbsolutePathErr);
    EXPECT_FALSE(total || used || free || block || FIsAPath(&resolved));

    LText type, creator, owner, group;
    int16_t rights;
    const LText three("abc"), four("abcd");
    EXPECT_EQ(FPTypeAndCreator(&file, nullptr, nullptr, &type.h, &creator.h), kNoErr);
    // A file without a known type and creator gets four question marks for each.
    EXPECT_EQ(type.Str() + creator.Str(), "????????");
    // A type needs four characters, so three are a wrong argument. Four are accepted as a type,
    // but this file can't be given one, which is a different error.
    EXPECT_EQ(FPTypeAndCreator(&file, three.h, nullptr, &type.h, &creator.h), kArgErr);
    EXPECT_EQ(type.h, nullptr);
    EXPECT_EQ(FPTypeAndCreator(&file, four.h, nullptr, &type.h, &creator.h), kFileTypeErr);
    EXPECT_EQ(FPAccessRights(&file, nullptr, nullptr, nullptr, &owner.h, &group.h, &rights), kNoErr);
    EXPECT_NE(rights, 0);
    EXPECT_EQ(FPAccessRights(&missing, nullptr, nullptr, nullptr, &owner.h, &group.h, &rights), kNotFoundErr);
    EXPECT_EQ(rights, 0);

    LText text;
    EXPECT_EQ(DateLStr(&text.h, 3155673600u, DateStyle(9)), kNoErr);
    // Only the year and the length of the time are checked, so the order of day and month doesn't
    // matter.
    EXPECT_NE(text.Str().find("2003"), std::string::npos);
    EXPECT_EQ(TimeLStr(&text.h, 3155673600u, 0), kNoErr);
    EXPECT_EQ(text.Str().size(), 8u);
}
