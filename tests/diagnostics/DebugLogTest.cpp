/*
 * Checks how the log's file is created, renamed and removed over several runs of the engine. Tests
 * put files with chosen modification times into the log's folder, play a run with Run, and compare
 * the names and contents that remain. From one run to the next, the current log becomes the
 * previous one, and the previous one becomes an archive named after its modification time. The
 * name of the user and the settings are process-wide, so the fixture sets both again for each
 * test.
 */
#include "diagnostics/DebugTools.h"
#include "platform/Clock.h"
#include "support/SettingsServices.h"
#include "support/TestApp.h"
#include <algorithm>
#include <fstream>
#include <gmock/gmock.h>
#include <sys/stat.h>

namespace fs = std::filesystem;

namespace {

class DebugLog : public testing::Test {
protected:
    DebugLog()
    {
        setenv("USER", "op", 1);
        gDbgInfoSettings = {};
    }

    // Plays one run of the engine, from opening the log to its end.
    static void Run(const std::string& settings = "")
    {
        SettingsServices services(settings);
        EXPECT_EQ(DBGService()->Init(), kNoErr);
        EXPECT_EQ(DBGService()->Uninit(), kNoErr);
        ReleaseDbgInfoSettings(&gDbgInfoSettings);
    }

    // The engine sees this folder as /c/tmp; the test's own file functions need RootFolder in
    // front of it.
    static fs::path Folder() { return RootFolder() + "/c/tmp"; }
    static std::string Read(const fs::path& file)
    {
        std::ifstream stream(file);
        return {std::istreambuf_iterator<char>(stream), {}};
    }
    static void Put(const std::string& name, const std::string& text, uint32_t secondsSince1970)
    {
        std::ofstream(Folder() / name) << text;
        // The time decides the archive's name and which archives are the oldest, so it can't be
        // left to the moment of writing. This function takes the path as the engine sees it.
        ASSERT_EQ(target::utime(("/c/tmp/" + name).c_str(), secondsSince1970, secondsSince1970), 0);
    }
    static std::vector<std::string> Names()
    {
        std::vector<std::string> names;
        for (auto& entry : fs::directory_iterator(Folder()))
            names.push_back(entry.path().filename());
        // A directory iterator gives its entries in no particular order, so they are sorted for
        // the comparisons.
        std::ranges::sort(names);
        return names;
    }

    TestApp m_app;
};

constexpr char kCurrent[] = "startup.rtexe_10.0.1_op_cur.txt", kPrevious[] = "startup.rtexe_10.0.1_op_log.txt";
constexpr uint32_t k2005 = 1118836805;  // 2005-06-15 12:00:05

TEST_F(DebugLog, BeginsWithWhatRuns)
{
    m_app.modDate = "yesterday";
    Run();
    EXPECT_STREQ(CurrentLogFile(), (std::string("/c/tmp/") + kCurrent).c_str());
    EXPECT_THAT(Read(Folder() / kCurrent),
                testing::MatchesRegex("####\n#Date: [^\n]+\n#OSName: [^\n]*\n#OSVers: [^\n]*\n#OSBuild: [^\n]*\n"
                                      "#AppName: /c/fq-rt/startup.rtexe\n#Version: 10.0.1\n#AppKind: AppLib\n"
                                      "#AppModDate: yesterday\n\n\n"));
    struct stat status;
    // The mask keeps the permission bits: the owner may read and write the log, and nobody else
    // may do either.
    ASSERT_EQ(stat((Folder() / kCurrent).c_str(), &status), 0);
    EXPECT_EQ(status.st_mode & 0777, 0600u);
}

TEST_F(DebugLog, KeepsThoseOfEarlierRuns)
{
    // The archive's name holds the local time, so the zone must be fixed for k2005 to become
    // 06-15-05-12-00-05.
    setenv("TZ", "UTC", 1);
    // The current log is a minute newer than the previous one. The archive's name ends in 12-00-05
    // and not 12-01-05, which shows that the time comes from the file being archived.
    Put(kCurrent, "last run", k2005 + 60);
    Put(kPrevious, "the one before", k2005);
    Run();
    EXPECT_EQ(Names(), (std::vector<std::string>{"jqlog06-15-05-12-00-05.txt", kCurrent, kPrevious}));
    EXPECT_EQ(Read(Folder() / "jqlog06-15-05-12-00-05.txt"), "the one before");
    EXPECT_EQ(Read(Folder() / kPrevious), "last run");

    // The services of Run ended with it, so the lookup needs new ones. The path it gives is that
    // of the previous log, not of the current one.
    SettingsServices services;
    PathRef path;
    ASSERT_EQ(GetLogFilePath(&path), kNoErr);
    EXPECT_EQ(path.ToString(PathRef::kStringUnix), std::string("/c/tmp/") + kPrevious);
    EXPECT_EQ(GetLogFilePath(nullptr), kArgErr);
}

TEST_F(DebugLog, ArchivesTwoOfTheSameSecondButNoneWithoutADate)
{
    setenv("TZ", "UTC", 1);
    // Both files have the same time, so the second finds its name taken and moves on by one
    // second, from 12-00-05 to 12-00-06.
    for (const char* text : {"first", "second"}) {
        Put(kPrevious, text, k2005);
        Run();
    }
    EXPECT_EQ(Read(Folder() / "jqlog06-15-05-12-00-05.txt"), "first");
    EXPECT_EQ(Read(Folder() / "jqlog06-15-05-12-00-06.txt"), "second");
    fs::remove(Folder() / kCurrent);
    // This is the first second of 1999. A previous log with such a time disappears without an
    // archive, and as the current log was removed just before, no other file takes its place.
    Put(kPrevious, "1999", 915148800);
    Run();
    EXPECT_EQ(Names(), (std::vector<std::string>{"jqlog06-15-05-12-00-05.txt", "jqlog06-15-05-12-00-06.txt", kCurrent}));
}

TEST_F(DebugLog, RemovesTheOldestArchives)
{
    auto putArchives = [] {
        // A higher number means an older file. Of jqlog10 to jqlog49 the 32 newest stay, so
        // jqlog41 is the last one kept and eight are removed.
        for (uint32_t i = 0; i < 40; i++)
            Put("jqlog" + std::to_string(10 + i) + ".txt", "", k2005 - i);
        // Older than all the archives, but it has to stay because its name isn't that of an
        // archive.
        Put("other.txt", "", k2005 - 100);
    };
    putArchives();
    Run();
    std::vector<std::string> names = Names();
    EXPECT_EQ(names.size(), 32u + 2);
    EXPECT_EQ(names[31], "jqlog41.txt");
    putArchives();
    // A negative limit keeps no archive at all, while the current and the previous log stay.
    Run("maxLogNum=-5\n");
    EXPECT_EQ(Names(), (std::vector<std::string>{"other.txt", kCurrent, kPrevious}));
}

// The name of the user comes from outside, and other programs can write to the log's folder.
TEST_F(DebugLog, StaysInItsFolder)
{
    setenv("USER", "../../c/op name", 1);
    std::ofstream(RootFolder() + "/c/program") << "program";
    // Slashes and spaces become underscores and dots stay, so "../../c/op name" turns into
    // ".._.._c_op_name" and can't lead out of the folder.
    std::string start = "startup.rtexe_10.0.1_.._.._c_op_name_";
    // The link stands where the current log belongs. The run has to put a new file there; writing
    // through the link would overwrite the program.
    fs::create_symlink("/c/program", Folder() / (start + "cur.txt"));
    Run();
    EXPECT_EQ(Names(), (std::vector<std::string>{start + "cur.txt", start + "log.txt"}));
    EXPECT_EQ(Read(RootFolder() + "/c/program"), "program");
    EXPECT_FALSE(fs::is_symlink(Folder() / (start + "cur.txt")));
}

TEST_F(DebugLog, GoesWhereTheSettingsSay)
{
    Run("DWarnLogPath=/c/other.log\nDPrintfToFile=True\n");
    EXPECT_STREQ(CurrentLogFile(), "/c/other.log");
    EXPECT_THAT(Read(RootFolder() + "/c/other.log"), testing::StartsWith("####\n"));
    EXPECT_THAT(Read(RootFolder() + "/c/fq-rt/dprintf.txt"), testing::StartsWith("####\n"));
    // The folder doesn't exist, so no log can be opened. Run still expects Init to succeed, and
    // the empty name tells that there is no log.
    Run("DWarnLogPath=/c/missing/other.log\n");
    EXPECT_STREQ(CurrentLogFile(), "");
}

}  // namespace
