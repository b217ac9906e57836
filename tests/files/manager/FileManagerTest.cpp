/*
 * Checks the calls that open, read, seek, copy, move and remove files, make folders and answer
 * questions about paths. Many tests walk through a table of arguments with the results they must
 * give. Put and Get each open and close the file themselves, so a test closes its own handle
 * before it compares the contents. Text makes paths comparable, also a null one. The last tests
 * ask for standard folders and volumes, and for names whose case differs from the one on disk.
 */
#include "files/manager/FileManager.h"
#include "files/paths/PathFunctions.h"
#include "files/manager/SystemDirs.h"
#include "files/paths/PathTesting.h"
#include "files/paths/UnixPath.h"
#include "platform/FileSystem.h"
#include "platform/Modules.h"
#include "support/EngineThread.h"
#include <gtest/gtest.h>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <thread>

namespace {

// Each test has a fresh root folder of the target, in which "/c" exists.

void Put(const std::string& path, const std::string& text)
{
    File file = nullptr;
    PathRef p = Unix(path);
    ASSERT_EQ(FCreateAlways(&file, &p, 0, kFMReadWrite, kFMDenyNone, nullptr), 0);
    ASSERT_EQ(FMWrite(file, int32_t(text.size()), nullptr, text.data()), 0);
    ASSERT_EQ(FMClose(file), 0);
}

std::string Get(const std::string& path)
{
    File file = nullptr;
    PathRef p = Unix(path);
    char buffer[20000];
    int32_t count = 0;
    if (FMOpen(&file, &p, kFMReadOnly, kFMDenyNone))
        return "<cannot open>";
    // Reading more than there is must end in kEndOfFileErr, so Get suits only files of less than
    // 20,000 bytes.
    EXPECT_EQ(FMRead(file, sizeof(buffer), &count, buffer), kEndOfFileErr);
    FMClose(file);
    return std::string(buffer, size_t(count));
}

std::string Text(ConstPath path) { return path ? path->ToString(PathRef::kStringUnix) : "<null>"; }

}  // namespace

TEST(FileManager, OpensOnlyWhatItsModesAllow)
{
    Put("/c/a.txt", "0123456789");
    PathRef there = Unix("/c/a.txt"), missing = Unix("/c/b.txt"), relative("b.txt", PathRef::kStringUnix), evil = Unix("/c");
    // A single name that contains slashes and dots, which could lead back to a.txt if it were
    // copied into the path as it is.
    evil.Append(std::string_view("x/../a.txt"));
    struct { const PathRef* path; FileOpenMode mode; FileDenyMode deny; MgErr result; } cases[] = {
        {&there, kFMReadOnly, kFMDenyAll, 0}, {&there, kFMReadWrite, kFMDenyNone, 0}, {&there, FileOpenMode(8), kFMDenyAll, kArgErr},
        {&there, kFMReadOnly, FileDenyMode(3), kArgErr}, {&missing, kFMReadOnly, kFMDenyAll, kNotFoundErr},
        {&relative, kFMReadOnly, kFMDenyAll, kArgErr}, {&evil, kFMReadOnly, kFMDenyAll, kArgErr}, {nullptr, kFMReadOnly, kFMDenyAll, kArgErr},
    };
    for (auto& c : cases) {
        // Not null, to show that a failed FMOpen sets it to null.
        File file = reinterpret_cast<File>(1);
        EXPECT_EQ(FMOpen(&file, c.path, c.mode, c.deny), c.result) << Text(c.path) << ", " << c.mode;
        EXPECT_EQ(file != nullptr, c.result == 0);
        if (file)
            FMClose(file);
    }
    File file = nullptr;
    EXPECT_EQ(FCreate(&file, &there, 0, kFMReadWrite, kFMDenyAll, nullptr), kExistsErr);
    EXPECT_EQ(Get("/c/a.txt"), "0123456789");
    EXPECT_EQ(FMOpen(&file, &there, kFMTruncate, kFMDenyAll), 0);
    FMClose(file);
    EXPECT_EQ(Get("/c/a.txt"), "");
}

TEST(FileManager, SeeksAndSizes)
{
    Put("/c/a", "0123456789");
    PathRef path = Unix("/c/a");
    File file = nullptr;
    ASSERT_EQ(FMOpen(&file, &path, kFMReadWrite, kFMDenyAll), 0);
    // Each row starts where the one before it ended. A goal outside the 10 bytes gives error 4 and
    // moves to the nearer end: 11 leads to 10, and -11 from the end to 0. INT64_MAX from the end
    // would overflow when added to 10, and still has to end at 10.
    struct { int64_t offset; FileSeekMode mode; MgErr result; int32_t position; } seeks[] = {
        {4, kFMFromStart, 0, 4},   {3, kFMFromCurrent, 0, 7},   {0, kFMFromCurrent, 0, 7}, {-2, kFMFromEnd, 0, 8},
        {11, kFMFromStart, 4, 10}, {-11, kFMFromEnd, 4, 0},     {10, kFMFromStart, 0, 10}, {INT64_MAX, kFMFromEnd, 4, 10},
        {INT64_MIN, kFMFromCurrent, 4, 0},
    };
    for (auto& c : seeks) {
        int32_t position = -1;
        EXPECT_EQ(FMSeek64(file, c.offset, c.mode), c.result) << c.offset << ", " << c.mode;
        EXPECT_EQ(FMTell(file, &position), 0);
        EXPECT_EQ(position, c.position) << c.offset << ", " << c.mode;
    }
    int32_t size = 0, position = 0, count = 0;
    char buffer[20];
    EXPECT_EQ(FMSeek(file, 6, kFMFromStart), 0);
    // Growing the file from 10 to 12 bytes adds zeros and leaves the position at 6, so the read
    // gets 6 bytes: 6789 and two zeros.
    EXPECT_EQ(FSetEOF(file, 12), 0);
    EXPECT_EQ(FMRead(file, 20, &count, buffer), kEndOfFileErr);
    EXPECT_EQ(std::string(buffer, size_t(count)), std::string("6789\0\0", 6));
    EXPECT_EQ(FMRead(file, 0, &count, buffer), 0);
    // The position was 12 and has to come back to the new end, 3. The refused calls below don't
    // move it, so the printed "42." lands right behind "012".
    EXPECT_EQ(FSetEOF(file, 3), 0);
    EXPECT_EQ(FGetEOF(file, &size), 0);
    EXPECT_EQ(FMTell(file, &position), 0);
    EXPECT_EQ(size, 3);
    EXPECT_EQ(position, 3);
    EXPECT_EQ(FSetEOF(file, -1), kArgErr);
    EXPECT_EQ(FMRead(file, -1, &count, buffer), kArgErr);
    EXPECT_EQ(FPrintf(file, "%d.", 42), 3);
    FMClose(file);
    EXPECT_EQ(Get("/c/a"), "01242.");
}

// The file is empty, so each read of either thread has to report the end, even while the other one
// is reading through the same File.
TEST(FileManager, TellsTheEndToEachThreadThatReads)
{
    Put("/c/a", "");
    const PathRef path = Unix("/c/a");
    File file = nullptr;
    ASSERT_EQ(FMOpen(&file, &path, kFMReadOnly, kFMDenyAll), 0);
    const auto read = [file] {
        int32_t missed = 0;
        char c;
        for (int i = 0; i < 20000; i++)
            missed += FMRead(file, 1, nullptr, &c) != kEndOfFileErr;
        EXPECT_EQ(missed, 0);
    };
    std::thread other(read);
    read();
    other.join();
    FMClose(file);
}

TEST(FileManager, CopiesAndMovesWithoutReplacing)
{
    // The largest text that Get can read back.
    std::string large(20000 - 1, 'x');
    Put("/c/from", large);
    Put("/c/taken", "keep");
    PathRef from = Unix("/c/from"), to = Unix("/c/to"), taken = Unix("/c/taken"), missing = Unix("/c/missing"), moved = Unix("/c/moved");
    FileInfoRec info{};
    ASSERT_EQ(FGetInfo(&from, &info), 0);
    // Larger than a signed 32-bit number can hold (2,147,483,647), so passing the time through one
    // would show.
    info.modified = 3'000'000'000;
    ASSERT_EQ(FSetInfo(&from, &info), 0);

    EXPECT_EQ(FCopy(&from, &to), 0);
    EXPECT_EQ(Get("/c/to"), large);
    ASSERT_EQ(FGetInfo(&to, &info), 0);
    EXPECT_EQ(info.modified, 3'000'000'000);
    EXPECT_EQ(info.size, 19999);
    EXPECT_EQ(FCopy(&from, &taken), kExistsErr);
    EXPECT_EQ(FMove(&from, &taken), kExistsErr);
    EXPECT_EQ(FCopy(&missing, &moved), kNotFoundErr);
    EXPECT_EQ(FExists(&moved), kNothingThere);
    EXPECT_EQ(FMove(&from, &moved), 0);
    EXPECT_EQ(FExists(&from), kNothingThere);
    EXPECT_EQ(Get("/c/taken"), "keep");
}

TEST(FileManager, MakesAndRemovesFolders)
{
    PathRef deep = Unix("/c/x/y/z"), x = Unix("/c/x"), file = Unix("/c/x/file"), below = Unix("/c/x/file/y"), root = Unix("/");
    EXPECT_EQ(FNewDirAndParents(&deep), 0);
    EXPECT_EQ(FNewDirAndParents(&deep), 0);
    EXPECT_EQ(FExists(&deep), kFolderThere);
    Put("/c/x/file", "");
    // Neither the last name nor a parent may be a file, and /c/x/file is one.
    EXPECT_EQ(FNewDirAndParents(&file), kFailureErr);
    EXPECT_EQ(FNewDirAndParents(&below), kFailureErr);
    EXPECT_EQ(FNewDirAndParents(&root), 0);
    // The folder still holds y and file, which are also the 2 entries that it reports as its size.
    EXPECT_NE(FRemove(&x), 0);
    FileInfoRec info{};
    EXPECT_EQ(FGetInfo(&x, &info), 0);
    EXPECT_EQ(info.size, 2);
    EXPECT_EQ(info.isFolder, 1);
    EXPECT_EQ(info.type, MakeQuadChar("????"));
    EXPECT_EQ(FRemove(&file), 0);
    EXPECT_EQ(FRemove(&deep), 0);
}

TEST(FileManager, MakesFoldersOfAnyDepthOnASmallStack)
{
    std::string text = "/c";
    // Makes 2 + 500 * 2 = 1,002 characters, which is still short enough for a path; only the depth
    // is unusual.
    for (int i = 0; i < 500; i++)
        text += "/n";
    const PathRef deep = Unix(text);
    EngineThread([&] { EXPECT_EQ(FNewDirAndParents(&deep), 0); }).Join();
    EXPECT_EQ(FExists(&deep), kFolderThere);
}

TEST(FileManager, RefusesPathsThatAreTooLong)
{
    PathRef path = Unix("/c");
    // Eight names with their slashes make 2 + 8 * 201 = 1,610 characters. FExists answers this
    // like a missing file, the other calls with kArgErr.
    for (int i = 0; i < 8; i++)
        path.Append(std::string(200, 'n'));
    File file = nullptr;
    EXPECT_EQ(FExists(&path), kNothingThere);
    EXPECT_EQ(FMOpen(&file, &path, kFMReadOnly, kFMDenyAll), kArgErr);
    EXPECT_EQ(FNewDir(&path, 0), kArgErr);
}

TEST(FileManager, AnswersWhatPathsAsk)
{
    Put("/c/p", "abc");
    PathRef path = Unix("/c/p"), folder = Unix("/c"), missing = Unix("/c/q");
    EXPECT_TRUE(path.Exists() && path.IsFile() && !path.IsDirectory() && !path.IsSpecialFile());
    EXPECT_TRUE(folder.IsDirectory());
    EXPECT_FALSE(missing.Exists());
    EXPECT_EQ(path.Size(1), 3);
    EXPECT_THROW((void)folder.Size(1), std::exception);
    EXPECT_EQ(Text(&folder), "/c");
    EXPECT_TRUE(path.Volume().IsDirectory());
}

TEST(SystemDirs, KnowsTheStandardFolders)
{
    struct { int32_t kind; MgErr result; const char* text; } cases[] = {
        {5, 0, "/c/tmp"}, {9, 0, "/c/fq-rt/system"}, {12, 0, "/c"}, {14, kArgErr, nullptr}, {-1, kArgErr, nullptr},
    };
    for (auto& c : cases) {
        Path path = nullptr;
        EXPECT_EQ(GetSystemDir(c.kind, 1, &path), c.result) << c.kind;
        EXPECT_EQ(Text(path), c.text ? c.text : "<null>") << c.kind;
        FDestroyPath(&path);
    }
    Path none = nullptr;
    // Kind 0 succeeds, but what it gives doesn't count as a path.
    EXPECT_EQ(GetSystemDir(0, 1, &none), 0);
    EXPECT_FALSE(FIsAPath(none));
    FDestroyPath(&none);

    // Only the drive has to exist: a path with missing folders still gets the numbers of its
    // volume.
    PathRef missing = Unix("/c/not/there/yet");
    uint64_t free = 0, total = 0;
    EXPECT_EQ(FMGetVolInfo64(&missing, &free, &total, nullptr), 0);
    EXPECT_GE(total, free);  // the disk may be empty
    const PathRef drive = Unix("/usb/log.txt");
    EXPECT_EQ(FMGetVolInfo64(&drive, &free, &total, nullptr), kNotFoundErr) << "a missing drive must not be taken for the root";
}

TEST(SystemDirs, NamesTheModuleThatHoldsAnAddress)
{
    char name[kMaxUnixPath] = "";
    EXPECT_EQ(FindModulePathOfAddress(name, name), 0) << "the stack is no module";
    EXPECT_EQ(FindModulePathOfAddress(name, reinterpret_cast<const void*>(FindModulePathOfAddress)), 1);
    EXPECT_TRUE(moduleFindByName(name)) << name;
}

TEST(FileManager, KnowsHowNamesAreWrittenAndWhatTheyLeadTo)
{
    std::filesystem::create_directories(RootFolder() + "/c/Data/Deep");
    // The link leads to Data by way of a name in the wrong case, so the parts of its target have
    // to be looked up without regard to case as well.
    std::filesystem::create_directory_symlink("Data/DEEP/..", RootFolder() + "/c/Link");
    Put("/c/Data/Name.txt", "text");
    // Null means that nothing was corrected and the path stays as it is: it was right already, or
    // something on the way is missing or no folder. A link gets its proper name but isn't
    // followed.
    struct { const char *path, *onDisk; } const cases[] = {
        {"/C/data/NAME.txt", "/c/Data/Name.txt"}, {"/c/LINK/name.TXT", "/c/Link/Name.txt"}, {"/c/Data/Name.txt", nullptr},
        {"/c/data/none.txt", nullptr},            {"/c/data/name.txt/x", nullptr},         {"/", nullptr}};
    for (const auto& c : cases) {
        PathRef path = Unix(c.path);
        EXPECT_EQ(FCorrectCase(&path), c.onDisk != nullptr) << c.path;
        EXPECT_EQ(Text(&path), c.onDisk ? c.onDisk : c.path);
    }
    const PathRef folder = Unix("/c/Data"), link = Unix("/c/Link"), other = Unix("/c/Data/Deep"), none = Unix("/c/none");
    EXPECT_EQ(FGetFileId(&link), FGetFileId(&folder));
    PathRef located;
    // Points to an existing path, which FGetCanonicalPath fills in. Unlike FCorrectCase it follows
    // the link.
    Path place = &located;
    const PathRef name = Unix("/c/LINK/Name.txt");
    EXPECT_EQ(FGetCanonicalPath(&name, &place), kNoErr);
    EXPECT_EQ(Text(&located), "/c/Data/Name.txt");
    EXPECT_NE(FGetFileId(&folder), FGetFileId(&other));
    EXPECT_EQ(FGetFileId(&none), FileId{});
}
