// What the buffered data of a file must look like between two calls.
#include "files/manager/FileManager.h"
#include "files/manager/ReplaceFile.h"
#include "files/paths/PathTesting.h"
#include "platform/FileSystem.h"
#include "support/FailingFiles.h"
#include "support/Sequences.h"
#include <chrono>
#include <filesystem>
#include <fstream>
#include <random>

namespace {


// Reads past the file manager, so data that are still in its buffer are missing here.
std::string OnDisk(const char* name)
{
    std::ifstream file(RootFolder() + name, std::ios::binary);
    return {std::istreambuf_iterator<char>(file), {}};
}

MgErr Replace(const PathRef& path, const std::string& text)
{
    return ReplaceFile(&path, {reinterpret_cast<const uint8_t*>(text.data()), text.size()});
}

// Applies operations in random order to a file, and to a text with the same contents.
class FileAndModel {
public:
    explicit FileAndModel(uint32_t seed) : m_random(seed)
    {
        std::filesystem::remove(RootFolder() + "/c/model");
        Open();
    }
    ~FileAndModel()
    {
        FileFaults::Stop();
        if (m_file)
            FMClose(m_file);
    }

    void Step()
    {
        const int32_t kind = Below(100);
        // Of 100 steps about 34 write, 30 read and 21 seek; the rest set the size, look, reopen or
        // flush. Four in 100 are writes and four are reads of up to 19,999 bytes, the others stay
        // below 60.
        kind < 30 ? Write(Below(40)) : kind < 34 ? Write(Below(20000)) : kind < 60 ? Read(Below(60)) : kind < 64 ? Read(Below(20000))
        : kind < 85 ? Seek() : kind < 90 ? SetSize() : kind < 94 ? Look() : kind < 97 ? Reopen() : Flush();
    }
    void Finish()
    {
        Reopen();
        Compare();
    }

private:
    int32_t Below(int32_t limit) { return int32_t(m_random() % uint32_t(limit)); }

    // Creates the file only if the model is empty and nothing is on disk. Otherwise it opens what
    // is there, so that data written before a reopening stay.
    void Open()
    {
        const PathRef path = Unix("/c/model");
        MgErr err = kNoErr;
        for (int tries = 0; !m_file && tries < 3; tries++)  // one of the steps may fail, so it tries again
            err = m_text.empty() && !path.Exists() ? FCreate(&m_file, &path, 0, kFMReadWrite, kFMDenyAll, nullptr) : FMOpen(&m_file, &path, kFMReadWrite, kFMDenyAll);
        ASSERT_TRUE(m_file) << err;
        m_at = 0;
    }
    void Write(int32_t count)
    {
        std::string text(size_t(count), char('a' + Below(26)));
        int32_t written = -1;
        const MgErr err = FMWrite(m_file, count, &written, text.data());
        // An error and a short count must come together. The model then takes just the bytes that
        // were reported, also after an error.
        EXPECT_EQ(err != 0, written < count);
        // Writing 5 bytes at 8 into a text of 10 first makes it 13 long, then replaces 8 to 12.
        if (written > 0 && m_text.size() < m_at + size_t(written))
            m_text.resize(m_at + size_t(written));
        m_text.replace(m_at, size_t(written), text, 0, size_t(written));
        m_at += size_t(written);
    }
    void Read(int32_t count)
    {
        std::string text(size_t(count) + 1, '\0');
        int32_t read = -1;
        const MgErr err = FMRead(m_file, count, &read, text.data());
        const size_t expected = std::min(size_t(count), m_text.size() - m_at);
        // A failing disk may give fewer bytes, but those that came must still be right.
        if (err != kIOErr) {
            EXPECT_EQ(size_t(read), expected);
            EXPECT_EQ(err, read < count ? kEndOfFileErr : kNoErr);
        }
        ASSERT_LE(size_t(read), expected);
        EXPECT_EQ(text.substr(0, size_t(read)), m_text.substr(m_at, size_t(read)));
        m_at += size_t(read);
    }
    void Seek()
    {
        // About half of the distances are short, -50 to 49; the others go from -5 to size + 4, so
        // that from the start some goals lie just outside the file.
        const int32_t mode = 1 + Below(3), size = int32_t(m_text.size()), distance = Below(2) ? Below(100) - 50 : Below(size + 10) - 5;
        const int64_t goal = distance + (mode == kFMFromStart ? 0 : mode == kFMFromEnd ? size : int64_t(m_at));
        const MgErr err = FMSeek(m_file, distance, FileSeekMode(mode));
        if (err && FileFaults::HasFailed() && err != kEndOfFileErr)
            return;  // the position stays the same
        EXPECT_EQ(err, goal < 0 || goal > size ? kEndOfFileErr : kNoErr);
        // A goal outside gives an error and still moves to the nearer end: 12 in a file of 10
        // bytes leads to 10.
        m_at = size_t(std::clamp<int64_t>(goal, 0, size));
    }
    void SetSize()
    {
        const int32_t size = Below(int32_t(m_text.size()) + 5000);
        // A refused size leaves contents and position as they were. After a success new bytes are
        // zeros, and a position behind the new end moves back to it.
        if (FSetEOF(m_file, size))
            return;
        m_text.resize(size_t(size));
        m_at = std::min(m_at, m_text.size());
    }
    void Look()
    {
        int32_t position = -1, size = -1;
        // FMTell must work even while the disk fails; FGetEOF may return an error, but not a wrong
        // size.
        EXPECT_EQ(FMTell(m_file, &position), 0);
        EXPECT_EQ(size_t(position), m_at);
        const MgErr err = FGetEOF(m_file, &size);
        EXPECT_TRUE(err || size_t(size) == m_text.size());
    }
    void Flush()
    {
        if (!FFlush(m_file))
            Compare();
    }
    void Reopen()
    {
        // Clears the pointer also when the close fails; while it is set, Open wouldn't open
        // anything.
        const MgErr err = FMClose(std::exchange(m_file, nullptr));
        if (err)  // data may be missing only after an error
            m_text = OnDisk("/c/model");
        Compare();
        Open();
    }
    void Compare() { EXPECT_TRUE(OnDisk("/c/model") == m_text); }

    std::mt19937 m_random;
    File m_file = nullptr;
    std::string m_text;
    size_t m_at = 0;
};

void RunSequence(uint32_t seed, int32_t failing, int error)
{
    SCOPED_TRACE("seed " + std::to_string(seed) + ", failing step " + std::to_string(failing) + " with " + std::to_string(error));
    FileAndModel both(seed);
    if (failing >= 0)
        FileFaults::FailAfter(failing, error);
    for (int i = 0; i < 60 && !testing::Test::HasFailure(); i++)
        both.Step();
    FileFaults::Stop();
    both.Finish();
}

}  // namespace

TEST(FileStream, ReadsOnBehindWhatWasWritten)
{
    const PathRef path = Unix("/c/lines");
    ASSERT_EQ(Replace(path, "first\nsecond\nthird\n"), 0);
    File file;
    ASSERT_EQ(FMOpen(&file, &path, kFMReadWrite, kFMDenyAll), 0);
    char line[8] = {};
    EXPECT_EQ(FMWrite(file, 6, nullptr, "FIRST\n"), 0);
    // No seek between the write and the read: the read has to go on at 6, behind data that may
    // still be only in the buffer.
    EXPECT_EQ(FMRead(file, 7, nullptr, line), 0);
    EXPECT_STREQ(line, "second\n");
    EXPECT_EQ(FMClose(file), 0);
    EXPECT_EQ(OnDisk("/c/lines"), "FIRST\nsecond\nthird\n");
}

TEST(FileStream, LosesOnlyWhatAFullDiskRefuses)
{
    const PathRef path = Unix("/c/full");
    File file;
    ASSERT_EQ(FCreateAlways(&file, &path, 0, kFMReadWrite, kFMDenyAll, nullptr), 0);
    FileFaults::LimitDisk(10'000);
    std::string taken;
    for (int i = 0; i < 2000; i++) {
        const std::string line = "line " + std::to_string(i) + "\n";
        // A line counts only as a whole: if FMWrite refuses it, no part of it may turn up in the
        // file later.
        if (!FMWrite(file, int32_t(line.size()), nullptr, line.data()))
            taken += line;
        if (i == 1900)
            FileFaults::LimitDisk(100'000);  // another program makes room on the disk
    }
    FileFaults::Stop();
    EXPECT_EQ(FMClose(file), 0);
    EXPECT_EQ(OnDisk("/c/full"), taken);
    EXPECT_GT(taken.size(), 10'000u);
}

TEST(FileStream, TellsAtTheCloseWhatAFullDiskHasNotTaken)
{
    const PathRef path = Unix("/c/full2");
    File file;
    ASSERT_EQ(FCreateAlways(&file, &path, 0, kFMReadWrite, kFMDenyAll, nullptr), 0);
    // Succeeds because the text only goes into the buffer, which leaves the close as the last call
    // that can tell of the full disk.
    EXPECT_EQ(FMWrite(file, 4, nullptr, "some"), 0);
    FileFaults::LimitDisk(0);
    EXPECT_EQ(FMClose(file), kIOErr);
    FileFaults::Stop();
}

TEST(FileStream, MakesRoomOnAFullDisk)
{
    // Sizes up to the limit of 8 fit, although 16 bytes are waiting. For 9 the call fails and
    // keeps all 16, which reach the disk once the limit is gone. After a success the position is
    // at the new end, where "new" follows.
    const struct { int64_t size; MgErr error; const char* rest; } cases[] = {
        {0, kNoErr, "new"}, {6, kNoErr, "a linenew"}, {8, kNoErr, "a line, new"}, {9, kDiskFullErr, "a line, and more"}};
    for (const auto& [size, error, rest] : cases) {
        const PathRef path = Unix("/c/full3");
        File file;
        ASSERT_EQ(FCreateAlways(&file, &path, 0, kFMReadWrite, kFMDenyAll, nullptr), 0);
        EXPECT_EQ(FMWrite(file, 16, nullptr, "a line, and more"), 0);
        FileFaults::LimitDisk(8);
        EXPECT_EQ(FSetEOF64(file, size), error) << size;
        FileFaults::Stop();
        EXPECT_EQ(error ? kNoErr : FMWrite(file, 3, nullptr, "new"), kNoErr);
        EXPECT_EQ(FMClose(file), 0);
        EXPECT_EQ(OnDisk("/c/full3"), rest);
    }
}

TEST(FileStream, EqualsItsModel)
{
    RunSequences(200, [](const Sequence& sequence) { RunSequence(sequence.Seed(), FileFaults::kNever, 0); });
}

TEST(FileStream, EqualsItsModelWhenAStepFails)
{
    RunSequences(400, [](const Sequence& sequence) {
        const uint32_t seed = sequence.Seed();
        // The seed picks the failing step, 0 to 96, and the error, so a failure can be repeated
        // from the seed alone.
        RunSequence(seed, int32_t(seed % 97), seed % 2 ? EIO : ENOSPC);
    });
}

TEST(FileStream, RefusesSizesThatItsCallCannotTell)
{
    const PathRef path = Unix("/c/large");
    ASSERT_EQ(Replace(path, ""), 0);
    // The lower 32 bits of this size are 3, so a size cut to 32 bits would look like a valid one.
    std::filesystem::resize_file(RootFolder() + "/c/large", (1ull << 32) + 3);
    File file;
    int32_t narrow = 0;
    int64_t wide = 0;
    ASSERT_EQ(FMOpen(&file, &path, kFMReadOnly, kFMDenyAll), 0);
    EXPECT_EQ(FGetEOF(file, &narrow), kIOErr);
    EXPECT_EQ(FGetEOF64(file, &wide), 0);
    EXPECT_EQ(FMSeek(file, 0, kFMFromEnd), 0);
    EXPECT_EQ(FMTell(file, &narrow), kIOErr);
    FMClose(file);
    std::filesystem::remove(RootFolder() + "/c/large");
}

// -- Whole files

static size_t TemporaryFiles()
{
    return size_t(std::distance(std::filesystem::directory_iterator(RootFolder() + "/c/tmp"), {}));
}

TEST(ReplaceFile, WritesTheOneBehindALink)
{
    namespace fs = std::filesystem;
    const fs::path disk = fs::path(RootFolder()) / "c";
    fs::create_directory(disk / "kept");
    // The target doesn't exist yet: the first round has to create it through the link, the second
    // to replace it.
    fs::create_symlink("kept/settings", disk / "link");
    for (const std::string text : {"new", "newer"}) {
        EXPECT_EQ(Replace(Unix("/c/link"), text), kNoErr);
        EXPECT_EQ(fs::file_size(disk / "kept/settings"), text.size());
        EXPECT_TRUE(fs::is_symlink(disk / "link"));
    }
}

TEST(ReplaceFile, LeavesTheOldOneOrTheNewOne)
{
    const PathRef path = Unix("/c/whole"), source = Unix("/c/source"), copy = Unix("/c/copy");
    // They differ in length and letter, so a mixture of both is recognized.
    const std::string before(5000, 'o'), after(9000, 'n');
    ASSERT_EQ(Replace(path, before), 0);
    ASSERT_EQ(Replace(source, after), 0);
    const auto both = [&] {
        const MgErr copied = FCopy(&source, &copy), replaced = Replace(path, after), over = FCopyOver(&source, &path);
        return !copied && !replaced && !over;
    };
    const auto check = [&] {
        // Clears away what an interrupted replacement left, after which nothing may remain in the
        // folder for temporary files. The last two steps restore the state that the next round
        // starts from.
        RemoveLeftReplacements();
        const std::string text = OnDisk("/c/whole");
        EXPECT_TRUE(text == before || text == after);
        EXPECT_TRUE(!copy.Exists() || OnDisk("/c/copy") == after);
        EXPECT_EQ(TemporaryFiles(), 0u);
        (void)FRemove(&copy);
        EXPECT_EQ(Replace(path, before), 0);
    };
    const auto failing = [&](auto task, int error) {
        ForEachFailingFileStep([&] {
            const bool succeeded = task();
            // Has to come before check, which writes files itself and must not meet the faults.
            FileFaults::Stop();
            check();
            return succeeded;
        }, error);
    };
    failing(both, ENOSPC);
    failing([&] { return Replace(path, after) == kNoErr; }, EXDEV);  // fails as if the folder for temporary files were on another disk
    ForEachEndOfProcess(both, check);
}
