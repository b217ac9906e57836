// Programs write and read texts with the functions that the unit tool offers, also on full disks.
#include "core/memory/AutoDeletor.h"
#include "engine/support/GuestContext.h"
#include "engine/support/RunningEngine.h"
#include "platform/FileFaults.h"
#include "text/strings/StringUtils.h"
#include <algorithm>
#include <atomic>
#include <fstream>
#include <map>

namespace {

// A disk that takes this many more bytes, from any thread. After that, writes fail with the host's error.
class SmallDisk {
public:
    SmallDisk(uint32_t room, int error)
    {
        s_room = room;
        s_error = error;
        gFileRefuseProc = [](FileStep step, uint32_t* size) {
            if (step != FileStep::kWrite || !*size)
                return 0;
            const uint32_t left = s_room;
            *size = std::min(*size, left);
            s_room = left - *size;
            return left ? 0 : s_error.load();
        };
    }
    ~SmallDisk() { gFileRefuseProc = nullptr; }

private:
    static inline std::atomic<uint32_t> s_room;
    static inline std::atomic<int> s_error;
};

// Records how files are saved from now on, on any thread.
class StepsOfSaving {
public:
    StepsOfSaving()
    {
        s_seen = 0;
        gFileRefuseProc = [](FileStep step, uint32_t*) {
            if (step == FileStep::kSync || step == FileStep::kRename)
                s_seen = s_seen * 10 + (step == FileStep::kSync ? 1 : 2);
            return 0;
        };
    }
    ~StepsOfSaving() { gFileRefuseProc = nullptr; }
    uint32_t Seen() const { return s_seen; }  // a digit for each step: 1 a file is written to the disk itself, 2 it gets another name

private:
    static inline std::atomic<uint32_t> s_seen;
};

// Takes the file away as soon as a new one has been written for it, as a program does that waits for files in a folder.
class WhoTakesFiles {
public:
    explicit WhoTakesFiles(const std::string& file)
    {
        s_file = file;
        s_isWritten = false;
        gFileRefuseProc = [](FileStep step, uint32_t*) {
            s_isWritten = s_isWritten || step == FileStep::kSync;
            if (step == FileStep::kOpen && s_isWritten && !unlink(s_file.c_str()))
                s_isWritten = false;
            return 0;
        };
    }
    ~WhoTakesFiles() { gFileRefuseProc = nullptr; }

private:
    static inline std::string s_file;
    static inline std::atomic<bool> s_isWritten;
};

class TextFilesRun : public RunningEngine {
protected:
    enum { kLine, kAppends, kError, kSize, kLines, kBytes };

    void SetUp() override
    {
        RunningEngine::SetUp();
        m_jots = Load("jots.kq");
        std::ofstream(FilePath()) << "before\n";
    }
    static std::string FilePath() { return RootFolder() + "/c/jots.txt"; }
    static std::string Contents()
    {
        std::ifstream in(FilePath(), std::ios::binary);
        return {std::istreambuf_iterator<char>(in), {}};
    }
    int32_t Jot(const std::string& line, bool appends = true)
    {
        const AutoDSHandle<LStrHandle> text(NewLStrFromStdString(line));
        Set(m_jots, kLine, text.Get());
        Set(m_jots, kAppends, appends);
        RunToEnd(m_jots);
        return Get(m_jots, kError);
    }

    Gexon* m_jots = nullptr;
};

}  // namespace

TEST_F(TextFilesRun, WhatTheDiskRefusesLeavesNothing)
{
    constexpr int32_t kDiskIsFull = 9, kDiskFails = 6;
    for (const size_t length : {10, 5000, 20000}) {
        const std::string line = std::string(length, 'x') + '\n';
        for (const auto& [error, answer] : {std::pair(ENOSPC, kDiskIsFull), {EIO, kDiskFails}}) {
            const SmallDisk disk(3, error);
            EXPECT_EQ(Jot(line), answer) << length;
            EXPECT_EQ(Contents(), "before\n");
        }
        const SmallDisk disk(3, ENOSPC);
        EXPECT_EQ(Jot(line, false), kDiskIsFull) << length;
        EXPECT_EQ(Contents(), "before\n") << "the file must change only when the new text is complete";
    }
    EXPECT_EQ(Jot("next\n"), kNoErr);
    EXPECT_EQ(Contents(), "before\nnext\n");
}

// Otherwise a power cut could leave zeros in the file's place, or the former text after the program was told that the new one is saved.
TEST_F(TextFilesRun, ASavedTextIsOnTheDisk)
{
    const StepsOfSaving steps;
    EXPECT_EQ(Jot("row\n"), kNoErr);
    EXPECT_EQ(steps.Seen(), 0u) << "AppendText doesn't wait for the disk";
    EXPECT_EQ(Jot("state\n", false), kNoErr);
    EXPECT_EQ(steps.Seen(), 121u) << "the text first, then its place, then the name";
}

// As the log of a server with workers. The programs belong to two applications.
TEST_F(TextFilesRun, ClumpsAndProgramsWriteToOneFileInTurn)
{
    enum { kTimes, kAppendsIt, kErrors };
    constexpr int32_t kRows = 300, kSaves = 10;
    JQContext* guest = OpenGuestContext();
    MgErr err = kNoErr;
    Gexon* const programs[] = {Load("scribbles.kq"), LoadUnitFile("scribbles.kq", guest, &err)};
    ASSERT_EQ(err, kNoErr) << Lines();
    const auto write = [&](int32_t times, bool appends) {
        for (Gexon* const program : programs) {
            Set(program, kTimes, times);
            Set(program, kAppendsIt, appends);
            ASSERT_EQ(ContextRunKQ(program, 0, false, 0), kNoErr);
        }
        RunUntil([&] { return std::ranges::none_of(programs, IsActive); });
        for (Gexon* const program : programs)
            EXPECT_EQ(Get(program, kErrors), 0);
    };
    const auto rows = [] {
        std::map<std::string, int32_t> found;
        std::ifstream in(RootFolder() + "/c/scribbles.txt");
        for (std::string row; std::getline(in, row);)
            found[row]++;
        return found;
    };
    write(kRows, true);
    EXPECT_EQ(rows(), (std::map<std::string, int32_t>{{"one", 2 * kRows}, {"the other", 2 * kRows}}));
    write(kSaves, false);
    EXPECT_EQ(rows().size(), 1u);
    EXPECT_EQ(rows().begin()->second, 1);
    for (Gexon* const program : programs)
        RemoveUnit(program);
    EXPECT_EQ(CloseJQContextObj(&guest), kNoErr);
}

TEST_F(TextFilesRun, BytesStayAsTheyAre)
{
    const std::string bytes("\r\n\r\0\n", 5);
    EXPECT_EQ(Jot(bytes, false), kNoErr);
    EXPECT_EQ(Contents(), bytes);
    EXPECT_EQ(Get(m_jots, kSize), 5);
    EXPECT_EQ(Get(m_jots, kBytes), 5);
    EXPECT_EQ(Get(m_jots, kLines), 3);
}

TEST_F(TextFilesRun, AFileThatSomebodyTakesAtOnceIsWritten)
{
    for (const bool isThereBefore : {false, true}) {
        if (isThereBefore) {
            EXPECT_EQ(Jot("the former text", false), kNoErr);
        }
        const WhoTakesFiles taker(RootFolder() + "/c/jots.txt");
        EXPECT_EQ(Jot("the text", false), kNoErr) << isThereBefore;
    }
}

// The program keeps a position in the text, not a view of it, as the text may change or end while packets are taken from it.
TEST_F(TextFilesRun, PacketsAreTakenOffALongText)
{
    enum { kText, kCutAt, kKeepsOne, kPackets, kBytes, kLeft, kPairs };
    Gexon* const takes = Load("takes.kq");
    std::string line;
    for (int i = 0; i < 1000; i++)
        line += "4 abcd";
    const struct { const char* name; std::string text; int32_t cutAt, packets, bytes, left; bool keepsOne = false; } cases[] = {
        {"all", line, 0, 1000, 4000, 0},
        {"what is no packet stays", line + "x5 abcde", 0, 1000, 4000, 8},
        {"the last one is short", line + "9 ab", 0, 1001, 4002, 0},
        {"the text becomes a short one", line, 500, 500, 2000, 0},
        {"none", "", 0, 0, 0, 0},
        {"the packet takes the text's place", "4 abcd" + line, 0, 1, 0, 0, true},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        const AutoDSHandle<LStrHandle> text(NewLStrFromStdString(c.text));
        Set(takes, kText, text.Get());
        Set(takes, kCutAt, c.cutAt);
        Set(takes, kKeepsOne, c.keepsOne);
        RunToEnd(takes);
        EXPECT_EQ(Get(takes, kPackets), c.packets);
        EXPECT_EQ(Get(takes, kBytes), c.bytes);
        EXPECT_EQ(Get(takes, kLeft), c.left);
        EXPECT_EQ(Get(takes, kPairs), (c.left + 1) / 2);
    }
}
