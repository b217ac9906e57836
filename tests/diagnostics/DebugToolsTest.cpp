/*
 * Checks the way of a debug message from DbgOutput through CallDbgInfo to the log, the console,
 * the warning cache and the mirror of printed lines. A DebugTools object sets up that way and
 * takes it down again; Report then sends a message, and the test compares what NewInLog and
 * Console return. Which outputs a message reaches depends on the settings text, on fields of
 * gDbgInfoSettings that a test changes afterwards, and on gDebugging. These are global, so a test
 * that switches on gDebugging switches it off again. Some tests replace the log's output to delay
 * a write or to report during one.
 */
#include "diagnostics/DebugTools.h"
#include "diagnostics/AlwaysLogged.h"
#include "diagnostics/BreadCrumbs.h"
#include "diagnostics/Console.h"
#include "diagnostics/RepeatedLines.h"
#include "platform/Console.h"
#include "platform/FileSystem.h"
#include "support/EngineThread.h"
#include "support/HeldClock.h"
#include "support/SettingsServices.h"
#include "support/TestApp.h"
#include "support/TimeLimit.h"
#include "text/times/TimeZone.h"
#include <atomic>
#include <fstream>
#include <gmock/gmock.h>
#include <latch>
#include <thread>

namespace {

// Runs the debug tools with the given settings, in the state after start-up.
class DebugTools {
public:
    explicit DebugTools(const std::string& settings = "") : m_services(settings)
    {
        // Connects DbgOutput with CallDbgInfo, so that what Report sends gets there. The
        // destructor disconnects them last, after Uninit.
        SetDbgOutputHandler(CallDbgInfo);
        EXPECT_EQ(DBGService()->Init(), kNoErr);
        // Warnings are logged in all tests that use this class. Dialogs and traces are left to the
        // test.
        gDbgInfoSettings.dwarnLogging = 1;
    }
    ~DebugTools()
    {
        EXPECT_EQ(DBGService()->Uninit(), kNoErr);
        ReleaseDbgInfoSettings(&gDbgInfoSettings);
        SetDbgOutputHandler(nullptr);
    }

    static std::string Log()
    {
        std::ifstream file(RootFolder() + CurrentLogFile());
        return {std::istreambuf_iterator<char>(file), {}};
    }
    static std::string NewInLog()  // since the last call
    {
        // The mark is static and outlives the log it was taken from. If the next log is shorter,
        // say 200 bytes after a mark of 500, std::min starts at 200 and gives an empty text, where
        // substr(500) would throw. Tests therefore call this once at the start, to set the mark
        // behind the log's heading.
        std::string log = Log(), fresh = log.substr(std::min(s_seen, log.size()));
        s_seen = log.size();
        return fresh;
    }

private:
    static inline size_t s_seen = 0;
    TestApp m_app;
    SettingsServices m_services;
};

// File and line stay the same unless a test passes another line, which matters where alerts are
// counted by place.
void Report(int32_t severity, const char* text, int32_t line = 12) { DbgOutput("source/a/File.cpp", line, "", _DebugOutputLevel(severity), text); }

struct MessageCase {
    const char* settings;
    int32_t DbgInfoSettings::*on;  // another setting that the application switches on
    int32_t severity;
    const char* text;
    // An empty text means that nothing may be logged.
    const char* logged;  // the text that the log contains afterwards
    bool alerted;
};

TEST(CallDbgInfo, LogsAndAlertsAsTheSettingsSay)
{
    // The constructor of DebugTools has already set this field to 1, so setting it again changes
    // nothing.
    static constexpr auto kNone = &DbgInfoSettings::dwarnLogging;
    static constexpr auto kDialog = &DbgInfoSettings::dwarnDialog, kPrints = &DbgInfoSettings::dprintfLogging;
    // An internal warning is logged by default and not with debugkeys=False, but
    // promoteDWarnInternals decides over debugkeys if it is given. Skip lists are split at
    // semicolons and match any part of the line without regard to case: "BAD thing" covers "a bad
    // thing", and "File.cpp(12)" covers a place. A limit of 0 for the log doesn't stop the alert.
    static constexpr MessageCase kCases[] = {
        {"", kNone, kDWarn, "bad", "source/a/File.cpp(12) : DWarn: bad\n", false},
        {"", kNone, kDWarnInternal, "odd", "source/a/File.cpp(12) : DWarnInternal: odd\n", false},
        {"debugkeys=False\n", kNone, kDWarnInternal, "odd", "", false},
        {"promoteDWarnInternals=False\n", kNone, kDWarnInternal, "odd", "", false},
        {"debugkeys=False\npromoteDWarnInternals=True\n", kNone, kDWarnInternal, "odd", "DWarnInternal: odd\n", false},
        {"", kNone, kDPrintf, "trace", "", false},
        {"", kPrints, kDPrintf, "trace", "trace\n", false},
        {"DebugLogSkipList=\"none;BAD thing\"\n", kNone, kDWarn, "a bad thing", "", false},
        {"", kDialog, kDWarn, "bad", "DWarn: bad\n", true},
        {"", kDialog, kDWarnInternal, "odd", "DWarnInternal: odd\n", true},
        {"DebugDlgSkipList=\"File.cpp(12)\"\n", kDialog, kDWarn, "bad", "DWarn: bad\n", false},
        {"MaxDWarnsLogged=0\n", kDialog, kDWarn, "bad", "", true},
        {"createLogFile=False\n", kNone, kDWarn, "bad", "", false},
    };
    for (const MessageCase& c : kCases) {
        SCOPED_TRACE(std::string(c.settings) + c.text);
        // Must come before DebugTools, whose constructor sets dwarnLogging; the other way round,
        // the reset would undo that.
        gDbgInfoSettings = {};
        DebugTools tools(c.settings);
        gDbgInfoSettings.*c.on = 1;
        DebugTools::NewInLog();
        std::string console = Console([&c] { Report(c.severity, c.text); });
        EXPECT_EQ(console.empty(), !c.alerted) << console;
        std::string logged = DebugTools::NewInLog();
        EXPECT_THAT(logged, testing::HasSubstr(c.logged));
        // HasSubstr finds an empty text everywhere, so the cases that log nothing need this second
        // check.
        EXPECT_EQ(logged.empty(), !*c.logged) << logged;
    }
}

TEST(CallDbgInfo, WritesAFailureWithItsDateAndWhatTheThreadWasDoing)
{
    DebugTools tools;
    DebugTools::NewInLog();
    struct Crumb : DbgInfoBreadCrumb {
        void Dump(StringOutput* output) const override { DumpField(output, nullptr, nullptr, "Testing"); }
    } crumb;
    Report(kDWarn, "bad");
    // The single dots in the pattern stand for parentheses and asterisks, which would otherwise
    // have a meaning in it.
    EXPECT_THAT(DebugTools::NewInLog(),
                testing::MatchesRegex("\n[^\n]+\nsource/a/File.cpp.12. : DWarn: bad\n\n"
                                      "... Dumping Bread Crumb Stack ...\n#   Testing\n... End Dump ...\n"));
    // The crumb belongs to the test's thread. A failure on another thread is logged without a
    // dump, so the log ends right after the message.
    EngineThread([] { Report(kDWarn, "elsewhere"); }).Join();
    EXPECT_THAT(DebugTools::NewInLog(), testing::EndsWith("DWarn: elsewhere\n\n"));
}

TEST(CallDbgInfo, CountsWhatItLogs)
{
    DebugTools tools("MaxDWarnsLogged=2\nMaxDPrintfsLogged=1\n");
    gDbgInfoSettings.dprintfLogging = 1;
    DebugTools::NewInLog();
    // Warnings and traces have separate limits. "one" is logged twice, "two" only as a warning
    // because the single trace is used up, and "three" not at all.
    for (const char* text : {"one", "two", "three"}) {
        Report(kDWarn, text);
        Report(kDPrintf, text);
    }
    std::string log = DebugTools::NewInLog();
    EXPECT_NE(log.find("DWarn: two"), log.npos);
    EXPECT_EQ(log.find("three"), log.npos);
    EXPECT_EQ(log.find("\ntwo\n"), log.npos);
    EXPECT_EQ(gDbgInfoSettings.dwarnsLogged, 2);
}

// Without an answer from another machine, the engine reports the same line again and again.
TEST(CallDbgInfo, CountsRepeatedLinesAndStillHasWhatMatters)
{
    DebugTools tools("MaxDPrintfsLogged=100\nMaxDWarnsLogged=1\n");
    gDbgInfoSettings.dprintfLogging = 1;
    DebugTools::NewInLog();
    for (uint32_t i = 0; i < 2000; i++) {
        char line[40];
        // The product wraps around from i = 340 on, which is well defined for unsigned numbers.
        snprintf(line, sizeof line, "no answer from 0x%08x", 0xC0FFEE * i);  // an address, of which each digit changes
        Report(kDPrintf, line);
    }
    Report(kDPrintf, "another line");
    // Traces are off and the one permitted warning is used up by "first". What TellUser reports
    // must reach the log all the same, both as a trace and as a warning.
    gDbgInfoSettings.dprintfLogging = 0;
    Report(kDWarn, "first");
    Report(kDWarn, "second");
    Console([] { TellUser("pump.kq has ended", kDPrintf), TellUser("mixer.kq has problems", kDWarn); });
    std::string log = DebugTools::NewInLog();
    EXPECT_THAT(log, testing::HasSubstr("(1000 lines like this so far) no answer"));
    EXPECT_THAT(log, testing::HasSubstr("\nanother line\n"));
    EXPECT_THAT(log, testing::Not(testing::HasSubstr("second")));
    EXPECT_THAT(log, testing::ContainsRegex("\n[0-9/]+ [0-9:.]+[^\n]*  pump.kq has ended\n"));
    // The place is that of the call in this test.
    EXPECT_THAT(log, testing::ContainsRegex("\ntests/diagnostics/DebugToolsTest.cpp\\([0-9]+\\) : DWarn: mixer.kq has problems\n"));
    // The replacement is made for the count it returns: of 2000 lines, at most 23 may be in the
    // log.
    EXPECT_LE(StdStringReplaceAll(&log, "no answer", ""), 23);
}

// A client repeats a request that always fails.
TEST(CallDbgInfo, HasRoomForOtherFailuresAfterManyOfOneKind)
{
    DebugTools tools;
    DebugTools::NewInLog();
    // The number at the end doesn't make the lines different; they count as one kind.
    for (int i = 0; i < 200; i++)
        Report(kDWarn, ("bad request " + std::to_string(i)).c_str());
    // The 200 lines before it must not use up the number of warnings that may be logged, or this
    // one would be missing.
    Report(kDWarn, "a disk is full");
    std::string log = DebugTools::NewInLog();
    EXPECT_THAT(log, testing::HasSubstr("(100 lines like this so far)"));
    EXPECT_THAT(log, testing::HasSubstr("a disk is full"));
    EXPECT_LE(StdStringReplaceAll(&log, "bad request", ""), 12);
}

// A program that connects each second to see whether the engine runs would otherwise fill the log's file within a day.
TEST(CallDbgInfo, CountsEventsThatComeAllTheTime)
{
    DebugTools tools;
    DebugTools::NewInLog();
    const auto report = [](const std::string& text) {
        // While this object exists, a trace is logged although the test doesn't switch on
        // dprintfLogging.
        const AlwaysLogged event;
        Report(kDPrintf, text.c_str());
    };
    for (int i = 0; i < 1000; i++) {
        // The port changes each time, but lines with the same address and event still count as one
        // kind.
        report("10.0.0.5:" + std::to_string(40000 + i) + " is connected");
        report("10.0.0.5:" + std::to_string(40000 + i) + " is disconnected");
    }
    // Another address makes another kind, so this line is written although its port has occurred
    // before.
    report("10.0.0.6:40000 is connected");
    report("pump.kq has ended");
    std::string log = DebugTools::NewInLog();
    EXPECT_THAT(log, testing::HasSubstr("only counted for ten minutes"));
    EXPECT_THAT(log, testing::HasSubstr("10.0.0.6:40000 is connected"));
    EXPECT_THAT(log, testing::HasSubstr("pump.kq has ended"));
    // Twenty lines of each of the two kinds are written, and the other 1960 are only counted.
    EXPECT_EQ(StdStringReplaceAll(&log, "10.0.0.5:", ""), 40);
}

// The crash's signal handler can't ask the C library for the local time.
TEST(CallDbgInfo, ACrashHasTheTimeThatOtherLinesHave)
{
    // In this notation the sign is reversed: local time is five and a half hours ahead of UTC.
    const TimeZone zone("FAR-5:30");
    DebugTools tools;
    // The clock stands still, so that the event and the crash have the same time to compare.
    const HeldClock clock;
    for (int32_t day = 0; day < 4; day++) {
        DebugTools::NewInLog();
        {
            const AlwaysLogged event;
            Report(kDPrintf, "pump.kq has ended");
        }
        WriteToCrashFile("The engine crashed\n");
        std::string log = DebugTools::NewInLog();
        // Everything before the fraction of the second: date, hour, minute and second.
        const std::string time = log.substr(0, log.find('.'));
        // Two replacements mean that both lines began with the same time. What remains of each is
        // its fraction, AM or PM, and the text.
        EXPECT_EQ(StdStringReplaceAll(&log, time + '.', ""), 2) << log;  // the other lines round the fraction in another way
        EXPECT_THAT(log, testing::MatchesRegex("[0-9]+ [AP]M  pump.kq has ended\n[0-9]+ [AP]M  The engine crashed\n"));
        // 31 hours are a day and seven hours, so the four rounds fall on different dates and on
        // both halves of the day.
        AdvanceClock(31 * 3'600'000);
    }
}

TEST(RepeatedEvents, AreWrittenAgainTenMinutesLater)
{
    RepeatedEvents events;
    uint32_t leftOut = 0;
    // Of these 50 events in second 1000, the first 20 are written and 30 left out.
    for (int i = 0; i < 50; i++)
        (void)events.Count("10.0.0.5:" + std::to_string(i) + " is connected", 1000, &leftOut);
    // One second short of the ten minutes, so this is the 31st event left out.
    EXPECT_EQ(events.Count("10.0.0.5:7 is connected", 1599, &leftOut), RepeatedEvents::Place::kLeftOut);
    // 600 seconds after the first event, the kind is written again, and leftOut tells how many
    // were missing in between. The next call starts again from 0.
    EXPECT_EQ(events.Count("10.0.0.5:7 is connected", 1600, &leftOut), RepeatedEvents::Place::kWritten);
    EXPECT_EQ(leftOut, 31u);
    (void)events.Count("10.0.0.5:7 is connected", 1601, &leftOut);
    EXPECT_EQ(leftOut, 0u);
}

TEST(CallDbgInfo, AlertsOnceForEachPlace)
{
    DebugTools tools;
    gDbgInfoSettings.dwarnDialog = 1;
    // The percent sign has to appear as it is: the text of a message must not be used as a format
    // a second time.
    EXPECT_EQ(Console([] { Report(kDWarn, "bad %s"); }),
              "Error Message =Internal Error bad %s: \"File.cpp\", line 12\nQuormex version 10.0.1\n"
              "For assistance in resolving this problem, please exit and relaunch Quormex, or contact Tarsenic.\n"
              "The debug log is " + std::string(CurrentLogFile()) + "\n");
    EXPECT_EQ(Console([] { Report(kDWarn, "bad again"); }), "");
    EXPECT_NE(Console([] { Report(kDWarn, "bad", 13); }), "");
    gDbgInfoSettings.dwarnDialogMultiple = 1;
    EXPECT_NE(Console([] { Report(kDWarn, "bad again"); }), "");
}

TEST(CallDbgInfo, EndsTheProcessAfterAFatalMessage)
{
    DebugTools tools;
    // The statement runs in a child process, and the test goes on in the parent. The file that the
    // child wrote remains, so the next line can read it.
    EXPECT_DEATH(Report(kDAbort, "the end"), "Internal Error the end: \"File.cpp\", line 12(.|\n)*The debug log is /c/tmp/");
    EXPECT_THAT(DebugTools::Log(), testing::HasSubstr("DAbort: the end"));
    // Also works on a thread without a record of the engine.
    EXPECT_DEATH(std::thread([] { Report(kDAbort, "the end"); }).join(), "the end");
}

TEST(CallDbgInfo, DropsWhatIsReportedMeanwhileUnlessItIsFatal)
{
    struct Nested : StringOutputBase {
        int32_t severity = kDWarn;
        // Reports while the outer message is being written. If that were handled like any other
        // message, it would write again and never end.
        void VPrintData(const char*, va_list) override { Report(severity, "nested"); }
    };
    DebugTools tools;
    auto* nested = new Nested;
    // The former output is deleted here, and the new one is left to the settings, so the test
    // doesn't delete it.
    delete std::exchange(gDbgInfoSettings.logOutput, nested);
    Report(kDWarn, "outer");
    // Only the outer message counts. With kDAbort the nested one is no longer dropped and ends the
    // process.
    EXPECT_EQ(gDbgInfoSettings.dwarnsLogged, 1);
    nested->severity = kDAbort;
    EXPECT_DEATH(Report(kDWarn, "outer"), "nested");
}

// While one thread writes to the log, others can report. Their lines follow later.
TEST(CallDbgInfo, LetsNobodyElseWaitForTheLogsDisk)
{
    struct SlowDisk : StringOutputBase {
        explicit SlowDisk(std::string* log) : m_log(log) {}
        void VPrintData(const char* format, va_list args) override
        {
            isBusy.count_down();
            // Keeps the writing thread here until the test lets the disk answer.
            answers.wait();
            char text[2049];
            m_log->append(text, FormatIntoBuffer(text, sizeof text - 1, format, args));
        }
        std::latch isBusy{1}, answers{1};

    private:
        std::string* const m_log;
    };
    DebugTools tools;
    std::string log;
    auto* const disk = new SlowDisk(&log);
    delete std::exchange(gDbgInfoSettings.logOutput, disk);
    EngineThread first([] { Report(kDWarn, "first"); });
    // The second thread may start only when the first is in the middle of its write, or it could
    // be the one that writes.
    disk->isBusy.wait();
    std::atomic<bool> hasReported = false;
    EngineThread other([&] { Report(kDWarn, "other"), hasReported = true; });
    // The wait has a limit, so that a reporter that blocks makes the test fail instead of hanging
    // it.
    for (LongWait wait; !hasReported && wait.GoesOn();)
        std::this_thread::yield();
    // Not an ASSERT: returning here would leave the first thread waiting for an answer that never
    // comes.
    EXPECT_TRUE(hasReported);
    disk->answers.count_down();
    first.Join();
    other.Join();
    EXPECT_THAT(log, testing::ContainsRegex("DWarn: first(.|\n)*DWarn: other"));
}

TEST(GetDbgCache, CollectsWarningsUntilItIsStopped)
{
    DebugTools tools("MaxDWarnsLogged=0\n");
    Report(kDWarn, "before");
    // The first call starts the collection, so "before" isn't in it. Later calls with 0 return the
    // same text again, and a call with 1 ends the collection and empties it. The log's limit of 0
    // has no influence on it, and traces are left out.
    EXPECT_STREQ(GetDbgCache(0), "");
    Report(kDWarn, "one");
    Report(kDPrintf, "trace");
    Report(kDWarnInternal, "two");
    std::string both = "source/a/File.cpp(12) : DWarn: one\nsource/a/File.cpp(12) : DWarnInternal: two\n";
    EXPECT_EQ(GetDbgCache(0), both);
    EXPECT_EQ(GetDbgCache(0), both);
    EXPECT_STREQ(GetDbgCache(1), "");
    Report(kDWarn, "after");
    // This call comes after the end and starts a new collection, hence the empty text. The last
    // line stops it, so that later tests don't collect.
    EXPECT_STREQ(GetDbgCache(0), "");
    GetDbgCache(1);
}

std::string Mirror()
{
    LStrHandle text = gDPrintfMirror->GetText();
    return std::string((*text)->str, (*text)->str + (*text)->cnt);
}

// The engine's own lines don't hide those of a program.
TEST(CallDbgInfo, ShowsOnlyFailuresBesideAProgramsLinesIfTheSettingsSaySo)
{
    DebugTools tools("DPrintfConsole=False\n");
    gDebugging = 1;
    EXPECT_EQ(Console([] {
                  // This trace of the engine is hidden, the program's "1" is shown, and the
                  // failure appears without its place.
                  Report(kDPrintf, "trace");
                  (void)DBPrintf("%d", 1);
                  Report(kDWarn, "bad");
              }),
              "1\nbad\n");
    gDebugging = 0;
    gDbgInfoSettings = {};
}

TEST(DBPrintf, WritesOnTheConsoleWhileDebuggingIsOn)
{
    DebugTools tools;
    // 4096 characters are the longest line that is written whole. With one more, the line is cut
    // to 4070 and the 26 of the notice make it 4096 again.
    const std::string longest(4096, 'x'), end = " ... (the rest is missing)";
    EXPECT_EQ(Console([] { EXPECT_EQ(DBPrintf("%d", 1), 0); }), "");
    gDebugging = 1;
    EXPECT_EQ(Console([&] {
                  // Here %p takes a text that begins with its length. The literal is split because
                  // "abc" would otherwise be read as more digits of \x03.
                  EXPECT_EQ(DBPrintf("%d %p", 7, "\x03" "abc"), 1);
                  Report(kDPrintf, "trace");
                  Report(kDWarn, "bad");
                  // The result is the number of lines so far, including those of Report: 1, then
                  // two reports, then 4.
                  EXPECT_EQ(DBPrintf("%s", longest.c_str()), 4);
                  EXPECT_EQ(DBPrintf("%sx", longest.c_str()), 5);
                  // A zero byte within the counted length is shown as a space.
                  EXPECT_EQ(DBPrintf("%p to %d", "\x03" "a\0b", 7), 6);
              }),
              "7 abc\ntrace\nsource/a/File.cpp(12) : DWarn: bad\n" + longest + "\n" + longest.substr(end.size()) + end + "\na b to 7\n");
    gDebugging = 0;
    EXPECT_THAT(Mirror(), testing::StartsWith("7 abc\ntrace\nsource/a/File.cpp(12) : DWarn: bad\nxxx"));
}

TEST(DBPrintf, MirrorsTheNewestLinesOnly)
{
    DebugTools tools;
    gDebugging = 1;
    Console([] {
        // About a million characters go in and at most 300000 may remain, so older lines have to
        // go.
        for (int i = 0; i < 1000; i++)
            DBPrintf("%s%d", std::string(1000, 'x').c_str(), i);
    });
    gDebugging = 0;
    EXPECT_LE(Mirror().size(), 300000u);
    EXPECT_THAT(Mirror(), testing::EndsWith("xxx999\n"));
}

// Threads with and without a record of the engine report at the same time.
TEST(CallDbgInfo, KeepsTheMessagesOfAllThreadsApart)
{
    // Three threads send 50 messages each. The limit lies far above these 150, so a missing
    // message can't be due to it.
    DebugTools tools("MaxDWarnsLogged=2000\n");
    DebugTools::NewInLog();
    auto report = [] {
        for (int32_t i = 0; i < 50; i++)
            Report(kDWarn, "from all");
    };
    {
        EngineThread own(report);
        std::thread foreign(report);
        report();
        foreign.join();
    }
    // The text includes the line ends that close a message. If another thread wrote in between, it
    // would no longer match and the count would fall below 150.
    std::string log = DebugTools::NewInLog(), message = "DWarn: from all\n\n";
    EXPECT_EQ(StdStringReplaceAll(&log, message, ""), 150);
}

}  // namespace
