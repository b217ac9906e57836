/*
 * Runs the target's file calls on a root folder of the host and compares the results with what the
 * host's own calls see. Most tests write and read through the helpers Write and Read, and take
 * errors through ErrorOf; RootFolder gives the host's path where a test must make links, change
 * files from outside or check exact names. The subjects are paths that must stay inside the root,
 * names found whatever their case or encoding, error numbers, renaming, large offsets, and
 * remembered folder contents when several tasks or other programs make changes.
 */
#include "platform/Clock.h"
#include "platform/FileBytes.h"
#include "platform/FileSystem.h"
#include "platform/FolderNames.h"
#include "platform/TestTasks.h"
#include "support/FailingFiles.h"
#include "support/TempRoot.h"
#include <filesystem>
#include <fstream>
#include <atomic>
#include <fcntl.h>
#include <gtest/gtest.h>
#include <sched.h>
#include <set>
#include <sys/mount.h>
#include <sys/stat.h>
#include <unistd.h>

namespace fs = std::filesystem;
using namespace target;

// Each number is 0x8000 plus the Linux errno value, such as 0x8000 + 39 (0x27) for a folder that
// isn't empty.
static constexpr int32_t kNotFound = 0x8002, kBadDescriptor = 0x8009, kNoPermission = 0x800D, kBusy = 0x8010, kExists = 0x8011,
                         kNoFolder = 0x8014, kInvalid = 0x8016, kNotEmpty = 0x8027;

// A failed ASSERT leaves only this helper, and the test goes on. The result of fclose counts
// because buffered bytes may reach the disk only there.
static void Write(const char* path, const std::string& text)
{
    FILE* file = target::fopen(path, "wb");
    ASSERT_NE(file, nullptr) << path;
    ::fwrite(text.data(), 1, text.size(), file);
    ASSERT_EQ(target::fclose(file), 0);
}

// Gives at most the first 100 bytes. A file that can't be opened gives "(none)", so that it
// differs from an empty one.
static std::string Read(const char* path)
{
    FILE* file = target::fopen(path, "rb");
    if (!file)
        return "(none)";
    char text[100];
    size_t length = ::fread(text, 1, sizeof text, file);
    target::fclose(file);
    return {text, length};
}

// The error number is read only after a failure and must be fetched before another call can change
// it, so the call stands directly in the argument.
static int32_t ErrorOf(int32_t result) { return result == -1 ? errnoGet() : 0; }

TEST(FileSystem, RootHoldsTheStandardFolders)
{
    FileStatus status;
    // The last two paths are relative and start at /c, the current folder.
    for (const char* path : {"/", "/c", "/c/tmp", "/c/fq-rt/system", "/C/FQ-RT", "/tmp", ".", "fq-rt"}) {
        ASSERT_EQ(target::stat(path, &status), 0) << path;
        EXPECT_TRUE(status.IsFolder()) << path;
    }
    Write("/tmp/log.txt", "one place");
    EXPECT_EQ(Read("/c/tmp/log.txt"), "one place");
    char folder[1024];
    EXPECT_STREQ(target::getcwd(folder, sizeof folder), "/c");
}

TEST(FileSystem, AVolumeKeepsItsPlace)
{
    Write("/c/here", "here");
    EXPECT_EQ(ErrorOf(target::rename("/c", "/d")), kBusy);
    EXPECT_EQ(ErrorOf(target::remove("/c")), kBusy);
    // A path that ends in ".." is refused for its form, before it matters that it leads to the
    // volume /c.
    EXPECT_EQ(ErrorOf(target::rmdir("/c/tmp/..")), kInvalid);
    ASSERT_EQ(target::mkdir("/e"), 0);
    Write("/e/here", "there");
    EXPECT_EQ(Read("/c/../e/here"), "there");
    EXPECT_EQ(Read("/e/../c/here"), "here");
    EXPECT_EQ(Read("here"), "here");
}

// No path may lead out of the root folder.
TEST(FileSystem, NoPathLeadsOutOfTheRoot)
{
    // The outer folder's path begins with the whole path of the root, so a check that merely
    // compares beginnings would let it through.
    const fs::path root = RootFolder(), outside = root.string() + "-outside";
    fs::create_directory(outside);
    std::ofstream(outside / "secret") << "secret";
    fs::create_directory(root / "c/inside");
    std::ofstream(root / "c/inside/file") << "inside";
    fs::create_symlink(outside, root / "c/out");
    fs::create_symlink(outside / "secret", root / "c/outfile");
    // Seen from the folder c, the first step up is the root and the second its parent, so the host
    // would follow this link to the outer folder.
    fs::create_symlink("../../" + outside.filename().string(), root / "c/up");
    fs::create_symlink("inside", root / "c/in");
    // The target reads an absolute link from its own root, so this one leads to c/inside/file in
    // the root folder and must work.
    fs::create_symlink("/c/inside/file", root / "c/infile");
    fs::create_symlink("loop", root / "c/loop");

    const std::string name = outside.filename();
    for (const std::string& path : {"/../" + name + "/secret", "../../../" + name + "/secret", std::string("/c/out/secret"),
                                    std::string("/c/outfile"), std::string("/c/up/secret"), std::string("/c/in/../../../" + name + "/secret"),
                                    outside.string() + "/secret", std::string("")}) {
        EXPECT_EQ(Read(path.c_str()), "(none)") << path;
        EXPECT_EQ(target::open(path.c_str(), kWriteOnly, 0), -1) << path;
        FileStatus status;
        EXPECT_EQ(target::stat(path.c_str(), &status), -1) << path;
        target::unlink(path.c_str());  // may delete a link in the root, but not the link's target
    }
    // A link to itself has no end; the search must give up and report kNoPermission.
    EXPECT_EQ(target::fopen("/c/loop", "r"), nullptr);
    EXPECT_EQ(errnoGet(), kNoPermission);
    EXPECT_EQ(Read("/c/in/file"), "inside");
    EXPECT_EQ(Read("/c/infile"), "inside");
    // A ".." at the root stays at the root, so the two surplus steps do nothing.
    EXPECT_EQ(Read("/../../c/inside/./file"), "inside");
    EXPECT_TRUE(fs::exists(outside / "secret"));
    fs::remove_all(outside);
}

TEST(FileSystem, KnowsWherePathsReallyLead)
{
    const fs::path root = RootFolder();
    fs::create_directories(root / "c/Deep/Down");
    std::ofstream(root / "c/Deep/units") << "a file that holds others";
    // The names inside a link are also found whatever their case: DOWN is Down, and the step back
    // makes /c/short lead to /c/Deep.
    fs::create_symlink("Deep/DOWN/..", root / "c/short");
    fs::create_symlink("/c/Deep/units", root / "e-units");
    fs::create_symlink("..", root / "c/Deep/out");
    // /c/short/out/deep/none goes by short to /c/Deep, by out back to /c, and by deep to Deep
    // again; the missing last name stays as written. A missing folder is taken back by the ".."
    // after it, and names behind a file are simply appended.
    const std::pair<const char*, const char*> paths[] = {
        {"/", "/"}, {"/..", "/"}, {"/../c", "/c"}, {"/tmp/x", "/c/tmp/x"}, {"/c/short/down", "/c/Deep/Down"}, {"/C/Short/None/../x.kq", "/c/Deep/x.kq"},
        {"/c/short/out/deep/none", "/c/Deep/none"}, {"/e-units/In.lib/sum.kq", "/c/Deep/units/In.lib/sum.kq"}, {"/none/../../c/Deep", "/c/Deep"}};
    for (const auto& [path, location] : paths)
        EXPECT_EQ(target::location(path), location) << path;
}

TEST(FileSystem, OpensPrivateFilesForTheirOwnerAndNeverThroughALink)
{
    Write("/c/settings", "settings");
    fs::create_symlink("/c/settings", fs::path(RootFolder()) / "c/tmp/log");
    EXPECT_EQ(target::fopenPrivate("/tmp/log", "a"), nullptr);
    EXPECT_EQ(errnoGet(), kNoPermission);
    // Renaming and removing act on the link itself. If they followed it, the settings would be
    // gone below.
    EXPECT_EQ(target::rename("/tmp/log", "/tmp/old"), 0);
    EXPECT_EQ(target::remove("/tmp/old"), 0);
    EXPECT_EQ(Read("/c/settings"), "settings");

    FILE* file = target::fopenPrivate("/tmp/own", "w");
    ASSERT_NE(file, nullptr);
    EXPECT_EQ(target::fclose(file), 0);
    FileStatus status;
    ASSERT_EQ(target::stat("/tmp/own", &status), 0);
    EXPECT_EQ(status.mode & 0777, 0600u);
}

TEST(FileSystem, FindsNamesWhateverTheirCase)
{
    ASSERT_EQ(target::mkdir("/c/Data"), 0);
    Write("/c/data/Name.TXT", "first");
    EXPECT_EQ(Read("/C/DATA/name.txt"), "first");
    EXPECT_EQ(ErrorOf(target::mkdir("/c/DATA")), kExists);
    EXPECT_EQ(ErrorOf(target::open("/c/data/NAME.TXT", kWriteOnly | kCreate | kExclusive, 0777)), kExists);
    // This overwrites Name.TXT, since the name is already there in another case. A second file
    // that differs only in case can therefore come only from the host, as in the next step.
    Write("/c/data/name.txt", "second");
    std::ofstream(RootFolder() + "/c/Data/name.txt") << "exact";
    // The exact spelling wins over one that differs in case, so both files stay reachable.
    EXPECT_EQ(Read("/c/data/name.txt"), "exact");
    EXPECT_EQ(Read("/c/data/Name.TXT"), "second");
}

// Programs have their names in Windows-1252, and files that were copied from a PC in UTF-8.
TEST(FileSystem, FindsNamesInUtf8)
{
    // The literal is split because a hex escape takes in all hex digits that follow, and the f of
    // "fung" is one.
    const fs::path folder = RootFolder() + "/c/Pr\xC3\xBC" "fung";
    fs::create_directory(folder);
    // Each file holds its own name, so reading it shows which of the similar names was found.
    for (const char* name : {"Gr\xC3\xB6\xC3\x9F" "e 5 \xE2\x82\xAC", "GR\xC3\xB6\xC3\x9F" "E 5 \xE2\x82\xAC", "Ma\xC3\x9F"})
        std::ofstream(folder / name) << name;
    // The one byte 0x80 is the € of Windows-1252 and has to match the three bytes E2 82 AC on the
    // disk.
    EXPECT_EQ(Read("/c/Pr\xFC" "fung/Gr\xF6\xDF" "e 5 \x80"), "Gr\xC3\xB6\xC3\x9F" "e 5 \xE2\x82\xAC");
    EXPECT_EQ(Read("/c/PR\xFC" "FUNG/GR\xF6\xDF" "E 5 \x80"), "GR\xC3\xB6\xC3\x9F" "E 5 \xE2\x82\xAC");
    // The spelling comes back in the program's encoding, with the disk's upper and lower case.
    EXPECT_EQ(target::spelling("/c/PR\xFC" "fung/ma\xDF"), "/c/Pr\xFC" "fung/Ma\xDF");

    // The file keeps its form when it is written or renamed. A file whose name is in the program's own form comes first.
    Write("/c/pr\xFC" "fung/MA\xDF", "new");
    // The old name in the very same spelling counts as taken, while a change of case alone is
    // allowed.
    EXPECT_EQ(ErrorOf(target::rename("/c/pr\xFC" "fung/Ma\xDF", "/c/pr\xFC" "fung/Ma\xDF")), kExists);
    EXPECT_EQ(target::rename("/c/pr\xFC" "fung/Ma\xDF", "/c/pr\xFC" "fung/ma\xDF"), 0);
    EXPECT_TRUE(fs::exists(folder / "ma\xC3\x9F"));
    std::ofstream(folder / "ma\xDF") << "own";
    EXPECT_EQ(Read("/c/pr\xFC" "fung/ma\xDF"), "own");
}

TEST(FileSystem, ErrorsHaveTheTargetsNumbers)
{
    Write("/c/file", "text");
    ASSERT_EQ(target::mkdir("/c/full"), 0);
    Write("/c/full/file", "text");
    Write("/c/locked", "text");
    fs::permissions(RootFolder() + "/c/locked", fs::perms::owner_read);
    FileStatus status;
    VolumeStatus volume;
    // The calls run while the table is filled, in the order of its rows, and each error is fetched
    // before the next call.
    struct { const char* name; int32_t error, expected; } const cases[] = {
        {"stat", ErrorOf(target::stat("/c/none", &status)), kNotFound},
        {"statfs", ErrorOf(target::statfs("/c/none", &volume)), kNotFound},
        {"through a file", ErrorOf(target::stat("/c/file/x", &status)), kNoFolder},
        {"missing folder", ErrorOf(target::open("/c/none/file", kReadWrite | kCreate, 0777)), kNotFound},
        {"locked", ErrorOf(target::open("/c/locked", kReadWrite | kTruncate, 0777)), kNoPermission},
        {"rmdir", ErrorOf(target::rmdir("/c/full")), kNotEmpty},
        {"unlink", ErrorOf(target::unlink("/c/none")), kNotFound},
        {"remove", ErrorOf(target::remove("/c/none")), kNotFound},
        {"utime", ErrorOf(target::utime("/c/none", 0, 0)), kNotFound},
        {"close", ErrorOf(target::close(12345)), kBadDescriptor},
        {"fstat", ErrorOf(target::fstat(12345, &status)), kBadDescriptor},
        {"ioctl", ErrorOf(target::ioctl(1, 99, 0)), kInvalid},
    };
    for (const auto& c : cases)
        EXPECT_EQ(c.error, c.expected) << c.name;
    // The refused open asked for kTruncate; the text must not have been cut off before the
    // refusal.
    EXPECT_EQ(Read("/c/locked"), "text");
    EXPECT_EQ(target::opendir("/c/file"), nullptr);
    EXPECT_EQ(errnoGet(), kNoFolder);
    EXPECT_STREQ(target::strerror(kNotFound), "No such file or directory");
}

TEST(FileSystem, RenameRefusesWhatExistsAndReplaceTakesItsPlace)
{
    Write("/c/one", "1");
    Write("/c/two", "2");
    EXPECT_EQ(ErrorOf(target::rename("/c/one", "/c/TWO")), kExists);
    EXPECT_EQ(ErrorOf(target::rename("/c/none", "/c/three")), kNotFound);
    EXPECT_EQ(Read("/c/two"), "2");
    ASSERT_EQ(target::replace("/c/one", "/c/TWO"), 0);
    EXPECT_EQ(Read("/c/two"), "1");
    EXPECT_EQ(Read("/c/one"), "(none)");
    // The name that is found is the file itself, so a new spelling is no conflict.
    ASSERT_EQ(target::rename("/c/two", "/c/Two"), 0);
    EXPECT_TRUE(fs::exists(RootFolder() + "/c/Two"));
    EXPECT_EQ(ErrorOf(target::rename("/c/Two", "/c/Two")), kExists);
    ASSERT_EQ(target::rename("/c/Two", "/c/tmp/three"), 0);
    EXPECT_EQ(Read("/c/tmp/three"), "1");
}

// Network disks and sticks with NTFS can't rename with the flag "only if the name is free".
TEST(FileSystem, RenamesOnDisksThatDontCheckNames)
{
    Write("/c/new", "new");
    Write("/c/old", "old");
    ASSERT_EQ(target::mkdir("/c/folder"), 0);
    const std::tuple<const char*, const char*, int32_t> cases[] = {
        {"/c/new", "/c/OLD", kExists}, {"/c/folder", "/c/folder/inside", kInvalid}, {"/c/new", "/c/free", 0}};
    for (const auto& [name, newName, error] : cases) {
        // The host's rename gives EINVAL both for a flag the disk doesn't know and for a folder
        // moved into itself. The retry has to tell these apart: a taken name still gives kExists,
        // and a free one succeeds. The fault is set anew for each case.
        FileFaults::FailNext(FileStep::kRenameIfFree, EINVAL);
        EXPECT_EQ(ErrorOf(target::rename(name, newName)), error) << newName;
    }
    FileFaults::Stop();
    EXPECT_EQ(Read("/c/free") + Read("/c/old"), "newold");
}

TEST(FileSystem, StartsOnDisksWithoutLinks)
{
    // The fault must be set before the root exists, as making the root is what needs the link.
    // Without it, /tmp must still work.
    FileFaults::FailNext(FileStep::kMakeLink, EPERM);
    const TempRoot root;
    FileFaults::Stop();
    Write("/tmp/log.txt", "log");
    EXPECT_EQ(Read("/tmp/LOG.txt"), "log");
    EXPECT_EQ(SetRootFolder(root.HostPath()), 0);  // the next start
}

TEST(FileSystem, ReplaceKeepsTheOldFilesOwnerAndGroup)
{
    Write("/c/old", "old");
    Write("/c/new", "new");
    const std::string path = RootFolder() + "/c/old";
    if (::chown(path.c_str(), 1234, 5678) != 0)
        GTEST_SKIP() << "only root can give files to others";
    fs::permissions(path, fs::perms(0664));
    ASSERT_EQ(target::replace("/c/new", "/c/old"), 0);
    struct ::stat status;
    ASSERT_EQ(::stat(path.c_str(), &status), 0);
    // The content comes from the new file, but user, group and mode stay those of the file it
    // replaced.
    EXPECT_EQ(std::tuple(status.st_uid, status.st_gid, status.st_mode & 0777), std::tuple(1234u, 5678u, 0664u));
    EXPECT_EQ(Read("/c/old"), "new");
}

TEST(FileSystem, BytesAndStatusAgree)
{
    const int32_t descriptor = target::open("/c/data", kReadWrite | kCreate | kTruncate, 0777);
    char bytes[4] = {};
    EXPECT_EQ(target::pwrite(descriptor, "0123456789", 10, 0), 10);
    EXPECT_EQ(target::ioctl(descriptor, kSyncRequest, 0), 0);
    EXPECT_EQ(target::ftruncate(descriptor, 4), 0);
    EXPECT_EQ(ErrorOf(target::pwrite(descriptor, "!", 1, -1)), kInvalid);
    // The offset is beyond 32 bits, so a shortened one would write elsewhere. The file grows to
    // 5000000001 bytes, with zeros in the gap.
    EXPECT_EQ(target::pwrite(descriptor, "!", 1, 5000000000), 1);
    // Only two of the four bytes exist from here: the last zero of the gap and the "!".
    EXPECT_EQ(target::pread(descriptor, bytes, 4, 4999999999), 2);
    EXPECT_EQ(bytes[1], '!');
    FileStatus status;
    ASSERT_EQ(target::fstat(descriptor, &status), 0);
    EXPECT_TRUE(status.IsFile());
    EXPECT_EQ(status.size, 5000000001);
    EXPECT_EQ(target::close(descriptor), 0);
    ASSERT_EQ(target::utime("/c/data", 1, 1000000000), 0);
    ASSERT_EQ(target::stat("/c/data", &status), 0);
    EXPECT_EQ(status.modified, 1000000000u);
    VolumeStatus volume;
    ASSERT_EQ(target::statfs("/c/data", &volume), 0);
    EXPECT_GE(volume.blocks, volume.freeBlocks);
    EXPECT_GT(volume.blockSize, 0);
}

TEST(FileSystem, TellsTheRoomOfAMountedDisk)
{
    constexpr char kNoRight[] = "this user can't mount disks";
    // No other process sees the disk, nor does a root folder that was opened before.
    if (unshare(CLONE_NEWNS) != 0 || ::mount("none", "/", nullptr, MS_REC | MS_PRIVATE, nullptr) != 0)
        GTEST_SKIP() << kNoRight;
    const TempRoot root;
    ASSERT_EQ(target::mkdir("/c/data"), 0);
    const std::string disk = root.HostPath() / "c/data";
    if (::mount("none", disk.c_str(), "tmpfs", 0, "size=3m") != 0)
        GTEST_SKIP() << kNoRight;
    Write("/c/data/file", "");
    for (const char* path : {"/c/data", "/c/data/", "/c/data/file", "/c/data/../DATA"}) {
        VolumeStatus volume{};
        EXPECT_EQ(target::statfs(path, &volume), 0) << path;
        // The disk has 3 MiB, 3145728 bytes, for instance 768 blocks of 4096. The size of the disk
        // below would show that the mount was overlooked.
        EXPECT_EQ(volume.blocks * uint32_t(volume.blockSize), 3u << 20) << path;
    }
    // MNT_DETACH takes the disk out of the tree even if a file or folder on it is still open.
    EXPECT_EQ(umount2(disk.c_str(), MNT_DETACH), 0);
}

TEST(FileSystem, BytesLieAtTheirPlaces)
{
    const int32_t files[] = {target::open("/c/one", kReadWrite | kCreate, 0777), target::open("/c/two", kReadWrite | kCreate, 0777)};
    EXPECT_EQ(target::pwrite(files[0], "abcdef", 6, 0), 6);
    // Writing at 2 in an empty file leaves two zero bytes in front, so the file has 5 bytes and a
    // read from 3 gives just "23".
    EXPECT_EQ(target::pwrite(files[1], "123", 3, 2), 3);
    EXPECT_EQ(target::pwrite(files[0], "X", 1, 4), 1);
    char text[8] = {};
    EXPECT_EQ(target::pread(files[0], text, 3, 3), 3);
    EXPECT_STREQ(text, "dXf");
    EXPECT_EQ(target::pread(files[1], text, 8, 3), 2);
    EXPECT_EQ(std::string(text, 2), "23");
    // Reading behind the end gives 0 bytes and is no error, unlike the bad descriptor in the next
    // check.
    EXPECT_EQ(target::pread(files[1], text, 8, 9), 0);
    EXPECT_LT(target::pread(12345, text, 1, 0), 0);
    for (const int32_t file : files)
        EXPECT_EQ(target::close(file), 0);
    EXPECT_EQ(Read("/c/one"), "abcdXf");
}

TEST(FileSystem, TellsHowNamesAreSpelled)
{
    ASSERT_EQ(target::mkdir("/c/Spelled"), 0);
    Write("/c/Spelled/File", "");
    EXPECT_EQ(target::spelling("/C/SPELLED/file"), "/c/Spelled/File");
    EXPECT_EQ(target::spelling("/c/spelled"), "/c/Spelled");
    // A missing name gives an empty string, not the spelling that was asked for.
    EXPECT_EQ(target::spelling("/c/spelled/none"), "");
}

TEST(FileSystem, OthersFindItsFilesByTheHostsPaths)
{
    Write("/tmp/Site.txt", "the target's");
    for (const char* path : {"/tmp/Site.txt", "/c/TMP/site.txt", "tmp/site.txt", "/c/../tmp/./site.txt"}) {
        const std::string found = hostPath(path);
        std::string text;
        // The host's own stream opens the path, so it must carry the exact spelling on the disk
        // and no link that only the target understands.
        std::getline(std::ifstream(found), text);
        EXPECT_EQ(text, "the target's") << path << " " << found;
        EXPECT_EQ(pathOfHost(found.c_str()), "/c/tmp/Site.txt");
    }
    // The way there and back also works for a file that doesn't exist yet, which a caller needs to
    // create one.
    EXPECT_EQ(pathOfHost(hostPath("/c/new.txt").c_str()), "/c/new.txt");
    EXPECT_FALSE(fs::exists(hostPath("/../etc/passwd")));
    // A host path outside the root has no counterpart and gives an empty string.
    EXPECT_EQ(pathOfHost("/etc/passwd"), "");
}

TEST(FileSystem, ListsTwoFoldersSideBySide)
{
    for (const char* path : {"/c/left", "/c/right"})
        ASSERT_EQ(target::mkdir(path), 0);
    Write("/c/left/l", "");
    Write("/c/right/r", "");
    Folder *const left = target::opendir("/c/left"), *const right = target::opendir("/c/right");
    const char *l = nullptr, *r = nullptr, *end = nullptr;
    EXPECT_EQ(target::readdir(left, &l), 0);
    EXPECT_EQ(target::readdir(right, &r), 0);
    // Both names are compared only after both reads, so a buffer shared between the folders would
    // show "r" twice.
    EXPECT_STREQ(l, "l");
    EXPECT_STREQ(r, "r");
    for (Folder* folder : {left, right}) {
        // The end of a folder is a success with a null name; a loop must check both the result and
        // the name.
        EXPECT_EQ(target::readdir(folder, &end), 0);
        EXPECT_EQ(end, nullptr);
        EXPECT_EQ(target::closedir(folder), 0);
    }
}

TEST(FileSystem, ListsWhatAFolderHolds)
{
    ASSERT_EQ(target::mkdir("/c/list"), 0);
    Write("/c/list/b", "");
    Write("/c/list/.a", "");
    Folder* folder = target::opendir("/c/list");
    ASSERT_NE(folder, nullptr);
    std::set<std::string> names;
    for (const char* name; target::readdir(folder, &name) == 0 && name;)
        names.insert(name);
    EXPECT_EQ(target::closedir(folder), 0);
    // Names with a leading dot are listed, but "." and ".." are not.
    EXPECT_EQ(names, (std::set<std::string>{".a", "b"}));
}

TEST(FileSystem, KnowsTheNamesThatSeveralTasksMakeInOneFolder)
{
    constexpr int32_t kFolders = 60, kTasks = 4, kFiles = 30;
    int32_t missing = 0;
    for (int32_t folder = 0; folder < kFolders; folder++) {
        const std::string path = "/c/busy" + std::to_string(folder) + "/";
        ASSERT_EQ(target::mkdir(path.c_str()), 0);
        int32_t tasks[kTasks];
        // The number i is copied because the loop changes it. The path is shared by reference,
        // which holds because the tasks are awaited before it goes.
        for (int32_t i = 0; i < kTasks; i++)
            tasks[i] = Spawn([&, i] {
                // Each task has its own range, such as file60 to file89 for task 2, so no two
                // tasks make the same name.
                for (int32_t file = 0; file < kFiles; file++)
                    (void)target::close(target::open((path + "file" + std::to_string(i * kFiles + file)).c_str(), kReadWrite | kCreate, 0777));
            });
        for (const int32_t task : tasks)
            AwaitGone(task);
        FileStatus status;
        // The names are asked for in capitals, so the exact spelling finds nothing and the search
        // must know every name the tasks made.
        for (int32_t file = 0; file < kTasks * kFiles; file++)
            missing += target::stat((path + "FILE" + std::to_string(file)).c_str(), &status) != 0;
    }
    EXPECT_EQ(missing, 0);
}

// Some disks have dates in whole seconds: the folder's date doesn't show what another program makes there in the same second.
TEST(FileSystem, FindsWhatOthersMakeInTheSameSecond)
{
    for (const std::string folder : {"/c/read", "/c/changed"}) {
        ASSERT_EQ(target::mkdir(folder.c_str()), 0);
        // Searching in vain makes the engine look at the folder's names before the other program
        // adds one.
        EXPECT_EQ(Read((folder + "/order.txt").c_str()), "(none)");
        if (folder == "/c/changed")
            Write((folder + "/log.txt").c_str(), "");
        const fs::path onHost = RootFolder() + folder;
        const fs::file_time_type date = fs::last_write_time(onHost);
        std::ofstream(onHost / "ORDER.TXT") << "5";
        // Setting the date back makes the folder look unchanged, as on a disk with whole seconds.
        fs::last_write_time(onHost, date);
        // After these 2 seconds the engine must look again instead of relying on the equal date.
        AdvanceClock(2000);
        EXPECT_EQ(Read((folder + "/order.txt").c_str()), "5") << folder;
    }
}

// While a network disk doesn't answer, a change on it lasts. The system's own folders play the other disks. One of these may share the lock.
TEST(FileSystem, ChangesFoldersWhileAnotherDiskIsSilent)
{
    std::atomic<int32_t> changed = 0;
    std::vector<int32_t> tasks;
    const int own = ::open(RootFolder().c_str(), O_PATH);
    {
        // This change lasts until the end of the block and plays the disk that doesn't answer.
        const FolderChange silent(own);
        for (const char* disk : {"/proc", "/sys", "/dev/pts", "/dev/shm"})
            tasks.push_back(Spawn([&changed, folder = ::open(disk, O_PATH)] {
                (void)FolderChange(folder);
                // The change above is a temporary that ends with its statement, so the count rises
                // only after it has begun and ended.
                changed++;
                ::close(folder);
            }));
        // Waits up to 10000 ticks for two of the four tasks, so that a blocked change fails the
        // test instead of hanging it.
        for (int32_t i = 0; i < 10000 && changed < 2; i++)
            taskDelay(1);
        EXPECT_GE(changed, 2);
    }
    ::close(own);
    // The tasks are awaited only after the long change has ended, since one that shares its lock
    // can't finish earlier.
    for (const int32_t task : tasks)
        AwaitGone(task);
}

// The engine remembers the names in a folder. They change by the engine's own calls, and once from outside.
TEST(FileSystem, KnowsWhatNamesAFolderHolds)
{
    ASSERT_EQ(target::mkdir("/c/many"), 0);
    Write("/c/many/First", "1");
    Write("/c/many/second", "2");
    // The file First takes this text and keeps its spelling, so there is still one file.
    Write("/c/many/FIRST", "one");
    EXPECT_EQ(Read("/c/many/first"), "one");
    ASSERT_EQ(target::rename("/c/many/second", "/c/many/Third"), 0);
    Write("/c/many/THIRD", "3");
    // The name "second" was freed by the rename, so this makes a new file in the spelling given
    // here.
    Write("/c/many/SECOND", "new");
    ASSERT_EQ(target::unlink("/c/many/first"), 0);
    Write("/c/many/first", "again");
    fs::rename(RootFolder() + "/c/many/Third", RootFolder() + "/c/many/Outside");
    fs::last_write_time(RootFolder() + "/c/many", fs::file_time_type::clock::now() + std::chrono::hours(1));  // dates are coarse
    // The later date tells the engine to read the folder again; it then finds Outside and writes
    // there instead of making a second file.
    Write("/c/many/outside", "4");
    std::set<std::string> names;
    for (const auto& entry : fs::directory_iterator(RootFolder() + "/c/many"))
        names.insert(entry.path().filename());
    EXPECT_EQ(names, (std::set<std::string>{"Outside", "SECOND", "first"}));
}
