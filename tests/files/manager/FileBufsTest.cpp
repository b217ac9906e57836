/*
 * Checks the buffers and the stream that read and write files, and the listing of folders.
 * OpenWith creates a file with known contents and gives it back open at its start; the test has to
 * close it. Tests of reading put a buffer or stream on it, take some data and use Position to see
 * where the file itself stands afterwards, since its next user goes on from there. Listed turns a
 * listing into one line of text to compare.
 */
#include "core/memory/MemoryManager.h"
#include "files/manager/FListDir.h"
#include "files/manager/FileBufs.h"
#include "files/manager/FileByteStream.h"
#include "files/paths/PathFunctions.h"
#include "files/paths/PathTesting.h"
#include "platform/FileSystem.h"
#include "support/FailingFiles.h"
#include "support/Texts.h"
#include "text/strings/CString.h"
#include <cstring>
#include <fstream>
#include <gtest/gtest.h>
#include <map>
#include <random>

namespace {


File OpenWith(const std::string& text)
{
    PathRef path = Unix("/c/bufs");
    File file = nullptr;
    EXPECT_EQ(FCreateAlways(&file, &path, 0, kFMReadWrite, kFMDenyNone, nullptr), 0);
    EXPECT_EQ(FMWrite(file, int32_t(text.size()), nullptr, text.data()), 0);
    EXPECT_EQ(FMSeek(file, 0, kFMFromStart), 0);
    return file;
}

int32_t Position(File file)
{
    int32_t position = -1;
    EXPECT_EQ(FMTell(file, &position), 0);
    return position;
}

std::string Listed(const char* folder, int32_t options = 0, ConstPStr pattern = nullptr)
{
    UHandle names = DSNewHandle(0);
    ListedType** types = NewHandleOf<ListedType>(0);
    PathRef path = Unix(folder);
    std::string text;
    MgErr err = FListDirPat(&path, names, types, options, pattern);
    if (err) {
        text = "error " + std::to_string(err);
    } else {
        int32_t count = *reinterpret_cast<int32_t*>(*names);
        // The names follow the 4 bytes of the count. Each has its length in front, so "b" takes
        // the bytes 1 and 'b', and the next name begins 2 bytes later.
        ConstPStr name = *names + 4;
        for (int32_t i = 0; i < count; i++, name += 1 + name[0])
            text += std::string(reinterpret_cast<const char*>(name + 1), name[0]) + ":" + std::to_string((*types)[i].flags) + " ";
    }
    DSDisposeHandle(names);
    DSDisposeHandle(types);
    return text;
}

}  // namespace

TEST(FileInputBuf, LeavesTheFileBehindWhatWasTaken)
{
    std::string text(10'000, 'a');
    text[5] = 'b';
    File file = OpenWith(text);
    {
        FileInputBuf buffer(file);
        MgErr err = 1;
        EXPECT_EQ(buffer.GetDataPointer(0, err), nullptr);
        EXPECT_EQ(err, 0);
        // The last argument lets the data be seen without being taken: the next call gets the same
        // 6 bytes, and GetBytesRead is 6, not 12.
        EXPECT_EQ(buffer.GetDataPointer(6, err, nullptr, 1)[5], 'b');
        EXPECT_EQ(buffer.GetDataPointer(6, err)[5], 'b');
        EXPECT_EQ(buffer.GetBytesRead(), 6u);
        EXPECT_EQ(buffer.GetSize(), 10'000u);
        EXPECT_NE(buffer.GetDataPointer(9'000, err), nullptr);
        EXPECT_EQ(buffer.GetBytesRead(), 9'006u);
    }
    EXPECT_EQ(Position(file), 9'006);
    {
        FileInputBuf buffer(file);
        EXPECT_EQ(buffer.GetSize(), 994u) << "the size must be what is left in the file";
        MgErr err = 0;
        uint32_t actual = 0;
        // Given a place for the count, a request for 5,000 bytes gets the 994 left (10,000 -
        // 9,006) without an error.
        EXPECT_NE(buffer.GetDataPointer(5'000, err, &actual), nullptr);
        EXPECT_EQ(actual, 994u);
        EXPECT_EQ(err, 0);
        EXPECT_EQ(buffer.GetDataPointer(1, err), nullptr);
        EXPECT_EQ(err, kEndOfFileErr);
        EXPECT_EQ(buffer.GetDataPointer(0xFFFFFFFF, err), nullptr);
    }
    FMClose(file);
}

// The buffer has to return the file's position to what was really used. Otherwise the next reader would miss data or find the end of the file.
TEST(FileInputBuf, GivesBackWhatItReadAheadFromABadDisk)
{
    File file = OpenWith(std::string(10'000, 'a'));
    {
        FileInputBuf buffer(file);
        MgErr err = 1;
        EXPECT_NE(buffer.GetDataPointer(6, err), nullptr);
        FileFaults::FailAfter(0);  // any step that the buffer's destructor takes fails
    }
    FileFaults::Stop();
    EXPECT_EQ(Position(file), 6);
    FMClose(file);
}

TEST(FileOutputBuf, WritesAtTheLatestWhenItEnds)
{
    PathRef path = Unix("/c/out"), missing = Unix("/c/none/out");
    {
        FileOutputBuf buffer(&path);
        for (const char* part : {"first ", "second "}) {
            MgErr err = 0;
            uint8_t* to = buffer.GetDataPointer(uint32_t(std::strlen(part)), err);
            ASSERT_NE(to, nullptr);
            std::memcpy(to, part, std::strlen(part));
        }
        MgErr err = 0;
        std::memset(buffer.GetDataPointer(100'000, err), 'x', 100'000);
        // "first " has 6 bytes and "second " has 7, so with the large block there are 6 + 7 +
        // 100,000.
        EXPECT_EQ(buffer.GetBytesWritten(), 100'013u);
        EXPECT_EQ(buffer.Close(), 0);
        EXPECT_EQ(buffer.GetDataPointer(1, err), nullptr);
    }
    FileInfoRec info{};
    EXPECT_EQ(FGetInfo(&path, &info), 0);
    EXPECT_EQ(info.size, 100'013);

    // The constructor can't return an error, so the missing folder shows at the first request for
    // room.
    FileOutputBuf none(&missing);
    MgErr err = 0;
    EXPECT_EQ(none.GetDataPointer(1, err), nullptr);
    EXPECT_EQ(err, kNotFoundErr);
}

TEST(FileByteStream, MovesWithinTheFile)
{
    File file = OpenWith("abcdef");
    FileByteStream stream;
    ASSERT_EQ(stream.Attach(file), 0);
    uint8_t c = 0;
    EXPECT_EQ(stream.Move(4), 0);
    // 4 - 10 lies before the start: the move fails, but goes as far as it can, to 0.
    EXPECT_EQ(stream.Move(-10), kEndOfFileErr);
    EXPECT_EQ(stream.GetPos(), 0);
    EXPECT_EQ(stream.Remaining(), 6);
    EXPECT_EQ(stream.PeekCh(c), 0);
    EXPECT_EQ(c, 'a');
    // Asking for more than the 6 bytes left takes nothing, so the next call still gets them all.
    EXPECT_EQ(stream.MakeCharBuf(7), nullptr);
    EXPECT_EQ(std::memcmp(stream.MakeCharBuf(6), "abcdef", 6), 0);
    EXPECT_EQ(stream.PeekCh(c), kEndOfFileErr);
    EXPECT_EQ(stream.GetPos(), 6);  // the failed read hasn't moved the position
    EXPECT_EQ(stream.Printf("%d!", 12), 3);
    EXPECT_EQ(Position(file), 9);
    FMClose(file);
}

TEST(FListDir, ListsByNameWithTypes)
{
    for (const char* folder : {"/c/list", "/c/list/Sub"}) {
        PathRef path = Unix(folder);
        ASSERT_EQ(FNewDir(&path, 0), 0);
    }
    for (const char* name : {"/c/list/b", "/c/list/A.x", "/c/list/.dot", "/c/list/c"}) {
        PathRef path = Unix(name);
        ASSERT_EQ(FileOutputBuf(&path).Close(), 0);
    }
    // Files have the flag 1, the folder 0, and the name with a dot in front 8 more. In the order
    // of bytes "Sub" would come before "b".
    EXPECT_EQ(Listed("/c/list"), ".dot:9 A.x:1 b:1 c:1 Sub:0 ");
    EXPECT_EQ(Listed("/c/list", kListTypesOfResourceFiles), ".dot:9 A.x:1 b:1 c:1 Sub:0 ");
    EXPECT_EQ(Listed("/c/list", 0, PText("?")), "b:1 c:1 ");
    EXPECT_EQ(Listed("/c/list/b"), "error 7");
    EXPECT_EQ(Listed("/c/nothing"), "error 7");
}

TEST(FListDir, SortsNamesWhateverTheirCase)
{
    PathRef folder = Unix("/c/sorted");
    ASSERT_EQ(FNewDir(&folder, 0), 0);
    std::mt19937 random(3);
    std::map<std::string, std::string> names;  // by their names in lower case
    for (int i = 0; i < 500; i++) {
        std::string name = std::string("A station's log").substr(0, random() % 16) + "x", lower;
        // The bracket, the underscore and the backquote lie between Z and a, so they sort before
        // letters in lower case but behind them in upper case. This tells which case the listing
        // compares in.
        for (size_t more = random() % 20; more > 0; more--)
            name += "aZz[_@`{1 \xC4\xE4"[random() % 12];
        for (const char c : name)
            lower += char(ToLower(uint8_t(c)));
        // Of names that differ only in case just the first gets a file, since the map has one
        // entry for them.
        if (names.emplace(lower, name).second)
            std::ofstream(RootFolder() + "/c/sorted/" + name);
    }
    std::string expected;
    for (const auto& [lower, name] : names)
        expected += name + ":1 ";
    EXPECT_EQ(Listed("/c/sorted"), expected);
}
