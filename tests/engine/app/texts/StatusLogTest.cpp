/*
 * Writes lines with RecordStatusPrintf and reads the log file back from the temporary root. The
 * first line of a run moves the old log to the .bk file, so the tests put their files and
 * preferences in place before it.
 */
#include "app/texts/StatusLog.h"
#include "engine/support/StartedEngine.h"
#include "support/DebugLines.h"
#include "support/PrefFile.h"
#include <filesystem>
#include <fstream>

namespace {

class StatusLog : public StartedEngine {
protected:
    static std::string Text(const char* file)
    {
        std::ifstream in(RootFolder() + file);
        return {std::istreambuf_iterator<char>(in), {}};
    }
    static void Put(const char* file, const char* text) { std::ofstream(RootFolder() + file) << text; }

    DebugLines m_lines;
};

}  // namespace

TEST_F(StatusLog, KeepsThatOfTheRunBefore)
{
    Put("/c/tmp/JQStatus.txt", "before\n");
    Put("/c/tmp/JQStatus.txt.bk", "long before\n");
    RecordStatusPrintf("Loading: %s %d", "a.kq", 7);
    // A line is cut to 1000 characters, and the line end comes on top of them.
    RecordStatusPrintf("%s", std::string(2000, 'x').c_str());
    EXPECT_EQ(Text("/c/tmp/JQStatus.txt"), "Loading: a.kq 7\n" + std::string(1000, 'x') + "\n");
    EXPECT_EQ(Text("/c/tmp/JQStatus.txt.bk"), "before\n");
}

TEST_F(StatusLog, GoesOnWhereItCannotBeMoved)
{
    Put("/c/tmp/JQStatus.txt", "before\n");
    // A folder that isn't empty can't be replaced by a file, so the move fails and the log is
    // continued.
    std::filesystem::create_directories(RootFolder() + "/c/tmp/JQStatus.txt.bk/full");
    RecordStatusPrintf("now");
    EXPECT_EQ(Text("/c/tmp/JQStatus.txt"), "before\nnow\n");
}

TEST_F(StatusLog, CanBeOff)
{
    PutPrefs("[jqrt]\nwriteToStatusLogFile=False\n");
    RecordStatusPrintf("now");
    EXPECT_FALSE(std::filesystem::exists(RootFolder() + "/c/tmp/JQStatus.txt"));
    // Without the file the line must still reach the debug output.
    EXPECT_FALSE(m_lines.Take().empty());
}
