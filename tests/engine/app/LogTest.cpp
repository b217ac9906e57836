// People search the engine's log for faults: a day without faults must leave nothing there that looks like one.
#include "engine/support/Pumps.h"
#include "engine/support/RunningEngine.h"
#include "support/Program.h"
#include <algorithm>
#include <fstream>
#include <gmock/gmock.h>
#include <sstream>

namespace fs = std::filesystem;

namespace {

// The engine in the test's process only makes the files of classes. A second engine runs for the day and writes the log.
class LogOfADay : public RunningEngine {
protected:
    // The base comes first because the classes are written below its root folder. The resource
    // file goes to the other disk, the one the second engine runs on.
    void SetUp() override
    {
        RunningEngine::SetUp();
        SetMeaningsOfClassFiles();
        WritePumps(fs::path(RootFolder()) / "c");
        fs::create_directories(m_disk / "c/fq-rt/system");
        fs::copy_file(ENGINE_TEXTS, m_disk / "c/fq-rt/system/rtapp.rsc");
    }

    // Copies the whole folder to /c/app of the second engine and writes its settings, so it must
    // be called before that engine starts. Extra settings go last, into the same [jqrt] section,
    // and each needs its own line break.
    void Install(const fs::path& folder, const std::string& program, const std::string& settings = "")
    {
        fs::copy(folder, m_disk / "c/app", fs::copy_options::recursive);
        std::ofstream(m_disk / "c/fq-rt.ini")
            << "[jqrt]\ndebugging=True\nDPrintfConsole=False\nDPrintfLogging=True\nRTTarget.LaunchAppAtBoot=True\nRTTarget.ApplicationPath=/c/app/" << program
            << "\nRTTarget.TcpAccess=+127.0.0.1\nRT_FPProtocol.Port=0\nserver.tcp.enabled=True\nserver.tcp.port=0\n" << settings;
    }
    // Reads the first file whose name ends with _cur.txt. The iterator throws if the engine has
    // not made /c/tmp, so call this only after a run.
    std::string Log() const
    {
        for (const fs::directory_entry& file : fs::directory_iterator(m_disk / "c/tmp"))
            if (file.path().string().ends_with("_cur.txt")) {
                std::ifstream log(file.path());
                return {std::istreambuf_iterator<char>(log), {}};
            }
        return "there is no log";
    }
    // Returns the lines that look like faults to a reader.
    static std::vector<std::string> Alarms(const std::string& log)
    {
        // The search is for parts of words and minds the case, hence the pairs such as "fail" and
        // "Fail". The equals signs let a line mention an error in passing, but "err = 0" still
        // counts as an alarm, because a reader who searches for "err =" would stop there too.
        constexpr const char* kAlarming[] = {
            "DWarn", "DAbort", "err =", "err=", "error =", "error=", "errno =", "errno=", "Err=", "fail", "Fail", "leak", "Leak", "couldn't", "Couldn't",
            "could not", "Could not", "didn't", "Didn't", "shouldn't", "Shouldn't", "not exist", "lost", "bad", "remaining", "still allocated",
        };
        std::vector<std::string> lines;
        std::istringstream in(log);
        for (std::string line; std::getline(in, line);)
            if (std::ranges::any_of(kAlarming, [&](const char* word) { return line.find(word) != line.npos; }))
                lines.push_back(line);
        return lines;
    }

    // The root of the second engine, inside that of the first but beside its /c. Installing from
    // the first engine's /c therefore never copies a folder into itself.
    const fs::path m_disk = fs::path(RootFolder()) / "day";
};

TEST_F(LogOfADay, HasNoFalseAlarms)
{
    Install(fs::path(EXAMPLES) / "count", "count.kq");
    Program engine(ENGINE_PROGRAM, m_disk.c_str());
    ASSERT_TRUE(engine.WaitFor("count.kq has ended")) << engine.Seen();
    // The log is read only after the end, so the lines written while shutting down are judged as
    // well.
    EXPECT_EQ(engine.End(SIGTERM), 0) << engine.Seen();
    EXPECT_THAT(Alarms(Log()), testing::IsEmpty()) << Log();
}

TEST_F(LogOfADay, HasNoneWithClassesEither)
{
    // The unit joins the class files that SetUp wrote to this folder, so that Install carries them
    // over together.
    fs::copy(fs::path(UNIT_FILES) / "station.kq", RootFolder() + "/c");
    Install(RootFolder() + "/c", "station.kq");
    Program engine(ENGINE_PROGRAM, m_disk.c_str());
    ASSERT_TRUE(engine.WaitFor("station.kq has ended")) << engine.Seen();
    EXPECT_EQ(engine.End(SIGTERM), 0) << engine.Seen();
    EXPECT_THAT(Alarms(Log()), testing::IsEmpty()) << Log();
}

// The file named by lost is relative to /c of the first engine and is removed before the install;
// why is the text that the log must then contain. The name becomes the end of the test's name.
struct BrokenClass {
    const char *name, *lost, *why;
};
class LogOfBrokenClass : public LogOfADay, public testing::WithParamInterface<BrokenClass> {};

TEST_P(LogOfBrokenClass, SaysWhatIsMissing)
{
    fs::copy(fs::path(UNIT_FILES) / "station.kq", RootFolder() + "/c");
    fs::remove(RootFolder() + "/c/" + GetParam().lost);
    Install(RootFolder() + "/c", "station.kq");
    Program engine(ENGINE_PROGRAM, m_disk.c_str());
    // The unit cannot run without its class, so there is no "has ended" to wait for, and the
    // greeting has to do.
    ASSERT_TRUE(engine.WaitFor("Welcome")) << engine.Seen();
    EXPECT_EQ(engine.End(SIGTERM), 0);
    const std::string log = Log();
    EXPECT_THAT(log, testing::HasSubstr(GetParam().why));
    EXPECT_THAT(log, testing::Not(testing::HasSubstr("has ended")));
    // The log must stay readable text, without control characters other than line breaks and tabs.
    // The cast matters where char is signed: a byte 0xC3 would be -61 there and count as a control
    // character, while as uint8_t it is 195 and passes.
    EXPECT_TRUE(std::ranges::none_of(log, [](char c) { return uint8_t(c) < ' ' && c != '\n' && c != '\t'; })) << log;
}

INSTANTIATE_TEST_SUITE_P(Ways, LogOfBrokenClass, testing::Values(
    BrokenClass{"Class", "Pump.jqclass", "station.kq needs the library Pump.jqclass, which was not found"},
    BrokenClass{"Method", "flow.kq", "Pump.jqclass needs the unit Pump.jqclass:flow.kq, which was not found"}),
    [](const auto& info) { return info.param.name; });

TEST_F(LogOfADay, NamesTheResourceFileThatIsMissing)
{
    std::ofstream(RootFolder() + "/c/built.zip") << "PK";
    Install(RootFolder() + "/c", "built.zip");
    // SetUp put this file there for the other tests, so it has to go before the engine starts.
    fs::remove(m_disk / "c/fq-rt/system/rtapp.rsc");
    Program engine(ENGINE_PROGRAM, m_disk.c_str());
    EXPECT_TRUE(engine.WaitFor("/c/fq-rt/system/rtapp.rsc is missing")) << engine.Seen();
    EXPECT_EQ(engine.End(SIGTERM), 0) << engine.Seen();
}

// The program is named without ".kq", since the name also serves as the test's name, where a dot
// is not allowed. Each entry of modules is the full rest of a line after "needs the module ".
struct MissingModules {
    const char* program;
    std::vector<std::string> modules;
};
class LogOfMissingModules : public LogOfADay, public testing::WithParamInterface<MissingModules> {};

// The program only gets error numbers.
TEST_P(LogOfMissingModules, NamesEachOnce)
{
    const std::string unit = GetParam().program + std::string(".kq");
    fs::copy(fs::path(UNIT_FILES) / unit, RootFolder() + "/c");
    Install(RootFolder() + "/c", unit);
    Program engine(ENGINE_PROGRAM, m_disk.c_str());
    ASSERT_TRUE(engine.WaitFor(unit + " has ended")) << engine.Seen();
    EXPECT_EQ(engine.End(SIGTERM), 0) << engine.Seen();
    // The same messages must be in the engine's output and in its log, so each is checked by
    // itself.
    for (const std::string& told : {engine.Seen(), Log()}) {
        const std::string before = "needs the module ";
        std::vector<std::string> modules;
        std::istringstream in(told);
        // Keeps what follows the searched words up to the end of the line. They are 17 characters
        // long, so when found at place 9 the kept text starts at 26.
        for (std::string line; std::getline(in, line);)
            if (const size_t place = line.find(before); place != line.npos)
                modules.push_back(line.substr(place + before.size()));
        // The order is free but the number is not: a module reported twice would be one element
        // too many and fail the test.
        EXPECT_THAT(modules, testing::UnorderedElementsAreArray(GetParam().modules)) << told;
    }
}

// The first uses one of the modules for two variables, the second has a script.
INSTANTIATE_TEST_SUITE_P(Of, LogOfMissingModules, testing::Values(
    MissingModules{"loops", {"rtvarsup.out, which is missing. Copy it to /c/fq-rt/system", "nbfifo.dll, which is missing. Copy it to /c/fq-rt/system",
                             "fqtagjq.out, which is missing. Copy it to /c/fq-rt/system"}},
    MissingModules{"recites", {"/c/fq-rt/system/script/halves.out, which is missing"}}),
    [](const auto& info) { return info.param.program; });

TEST_F(LogOfADay, HasTheUnitThatCrashedTheEngine)
{
    fs::copy(fs::path(UNIT_FILES) / "crashes.kq", RootFolder() + "/c");
    Install(RootFolder() + "/c", "crashes.kq");
    std::ofstream(m_disk / "c/crash.txt") << "trap";
    Program engine(ENGINE_PROGRAM, m_disk.c_str());
    EXPECT_TRUE(engine.WaitFor("The engine crashed in crashes.kq, clump 2")) << engine.Seen();
    // No signal is meant to end this engine. It goes down by the crash, so the result is -1 and
    // not the 0 of an orderly end.
    EXPECT_EQ(engine.End(), -1);
    // The line break belongs to the searched text, so that "clump 21" would not pass for clump 2.
    EXPECT_THAT(Log(), testing::HasSubstr("M  The engine crashed in crashes.kq, clump 2\n"));
}

}  // namespace
