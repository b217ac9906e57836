/*
 * Runs the timed loop services against a test module, which the fixture copies as jqalarms.dll
 * into the resource folder. One alarm record, one error cluster and one data node are shared by
 * most calls, so what a reserve leaves in the record decides what the next release does. Results
 * are checked twice: in the answers of the services, and in variables that the module exports,
 * such as its counts of sources and alarms. Calls that need the module are also made before it is
 * loaded, to see their error.
 */
#include "services/timedloops/TimedLoops.h"
#include "core/Guarded.h"
#include "core/memory/MemoryManager.h"
#include "exec/dataspace/DSHeader.h"
#include "external/ExtCode.h"
#include "external/Installed.h"
#include "files/manager/SystemDirs.h"
#include "support/DebugLines.h"
#include "support/FailingMemory.h"
#include "support/Sequences.h"
#include "support/SettingsServices.h"
#include "text/strings/StringUtils.h"
#include <array>
#include <ctime>
#include <numeric>
#include <random>

namespace {

class TimedLoops : public testing::Test {
protected:
    TimedLoops()
    {
        EXPECT_EQ(InitExtCode(), kNoErr);
        Path folder = nullptr;
        EXPECT_EQ(FResDir(&folder), kNoErr);
        // The text is taken while the path still exists; the path belongs to the caller and is
        // destroyed right after.
        const std::string place = RootFolder() + PathRef(folder).ToString(PathRef::kStringUnix);
        FDestroyPath(&folder);
        std::filesystem::create_directories(place);
        std::filesystem::copy_file(TEST_MODULES "/alarms.out", place + "/jqalarms.dll");
    }
    // Unloads the library for every test, also for those that never loaded it. The clusters are
    // plain structs that free nothing themselves, so each string handle that a test may have
    // filled is disposed here.
    ~TimedLoops() override
    {
        TimedLoopUnloadLibrary();
        for (const LStrHandle text : {m_error.source, m_node.error.source, m_node.sourceName, m_node.name, m_node.primary, m_node.secondary})
            DSDisposeHandle(text);
    }

    // Reserves a loop, or releases it if `reserves` is false, with the same record and error
    // cluster each time. A result of 0 isn't proof of success: some errors are only put into
    // `m_error`. A `sourceArgument` of ~0u lets the making of a source fail.
    int32_t Reserve(const char* kind, bool reserves = true, uint32_t sourceArgument = 0)
    {
        return TimedLoopReserveUnreserveProc("Loop", &m_alarm, &m_error, 0, 12, sourceArgument, kind, false, reserves, 0);
    }
    // Finds a variable exported by the module. The reference points into the module's own storage,
    // so a test looks it up once and sees each later change. `T` must be the type that the module
    // gave the variable.
    template <class T> static T& Of(const char* name)
    {
        void* place = nullptr;
        ExtLib_t* program = nullptr;
        (void)LoadExternalLibFromResDir("jqalarms.dll", &program);
        EXPECT_EQ(LoadExternalFunc(name, &program, &place), kNoErr);
        return *static_cast<T*>(place);
    }

    SettingsServices m_services;
    DebugLines m_lines;
    TimedLoopAlarmRecord m_alarm{};
    ErrorIOClust m_error{};
    TimedLoopDataNode m_node{};
};

TEST_F(TimedLoops, NeedTheirLibrary)
{
    EXPECT_EQ(ScheduleWait(&m_node, 0, 1, 2, 3, 4), kTimedLoopsNotLoadedErr);
    EXPECT_EQ(Reserve("1"), 7);
    EXPECT_EQ(m_error.code, kTimedLoopsNotLoadedErr);
    TimedLoopLoadLibrary();
    TimedLoopLoadLibrary();
    // Two loads and one unload must leave the library usable, so loads are counted.
    TimedLoopUnloadLibrary();
    EXPECT_EQ(ScheduleWait(&m_node, 0, 1, 0, 3, 4), 0);
    // The test module hands back the fourth argument, so 55 and then 66 play the part of errors.
    EXPECT_EQ(ScheduleWait(&m_node, 0, 1, 55, 3, 4), 55);
    EXPECT_EQ(ScheduleWait(&m_node, 0, 1, 66, 3, 4), 66);
    EXPECT_EQ(m_node.error.code, 55) << "a later error replaced the first one";
}

TEST_F(TimedLoops, ReserveASourceAndAnAlarm)
{
    TimedLoopLoadLibrary();
    int32_t &sources = Of<int32_t>("gSources"), &alarms = Of<int32_t>("gAlarms");
    // Each kind of timing source is listed with the count that `gSources` must show after a
    // reserve. Kinds 0 and 3 make an alarm but no source.
    const struct { const char* kind; int32_t sources; } cases[] = {{"0", 0}, {"1", 1}, {"2", 10}, {"3", 0}, {"8", 1}};
    for (const auto& c : cases) {
        // The counts start anew for each case, because kind 2 doesn't end at zero.
        sources = alarms = 0;
        EXPECT_EQ(Reserve(c.kind), 0);
        EXPECT_EQ(sources, c.sources) << c.kind;
        EXPECT_EQ(alarms, 1);
        EXPECT_STREQ(&Of<char>("gAlarmName"), "12Loop");
        EXPECT_EQ(Reserve(c.kind, false), 0);
        // A release takes one off the count if there was a source: 10 becomes 9 for kind 2, 1
        // becomes 0 for kinds 1 and 8, and 0 stays 0.
        EXPECT_EQ(sources, c.sources - (c.sources > 0)) << c.kind;
        EXPECT_EQ(alarms, 0);
    }
    // Kind 9 is refused through the error cluster alone while the result stays 0. Kind 5 gives a
    // result of 7 instead.
    EXPECT_EQ(Reserve("9"), 0);
    EXPECT_EQ(m_error.code, kBadTimingSourceErr);
    EXPECT_EQ(Reserve("5"), 7) << "this timing source needs a controller engine, which is missing";
    sources = alarms = 0;
    EXPECT_EQ(Reserve("1", true, ~0u), 0);
    EXPECT_EQ(m_alarm.reference, -2);
    EXPECT_EQ(Reserve("1", false), 0);
    EXPECT_EQ(sources + alarms, 0) << "a timing source or alarm was made";
}

// After a release, the library may give the same reference to another loop. So a second release must do nothing.
TEST_F(TimedLoops, AreReleasedOnce)
{
    EXPECT_EQ(Reserve("1"), 7);  // the library isn't loaded yet
    TimedLoopLoadLibrary();
    int32_t &sources = Of<int32_t>("gSources"), &alarms = Of<int32_t>("gAlarms");
    sources = alarms = 0;
    // This record comes from a reserve that failed, so there is nothing to release. A wrong
    // release would leave a count at -1, which the checks in the loop below would notice.
    EXPECT_EQ(Reserve("1", false), 0);
    for (const char* refused : {"9", "5"}) {
        EXPECT_EQ(Reserve("1"), 0);
        // The first pass brings the counts from 1 to 0. The second must find an emptied record, or
        // they would become -1.
        for (int32_t times = 0; times < 2; times++)
            EXPECT_EQ(Reserve("1", false), 0);
        (void)Reserve(refused);
        EXPECT_EQ(m_error.status, 1);
        EXPECT_EQ(Reserve(refused, false), 0);
        EXPECT_EQ(sources, 0) << refused;
        EXPECT_EQ(alarms, 0) << refused;
    }
}

// If an allocation fails, releasing the loop releases everything that was made before.
TEST_F(TimedLoops, LeaveNothingWithoutMemory)
{
    TimedLoopLoadLibrary();
    const int32_t &sources = Of<int32_t>("gSources"), &alarms = Of<int32_t>("gAlarms");
    for (const char* const kind : {"0", "1", "8", "9"})
        ForEachFailingAllocation([&] {
            // Both the result and the status are needed, since a refused source can come with a
            // result of 0.
            const bool isMade = Guarded<&TimedLoopReserveUnreserveProc, kErrorCode>("The loop with the longest name of all", &m_alarm, &m_error, 0, 12, 0, kind, false, true, 0) == 0 && !m_error.status;
            // The release follows each attempt, whether it made the loop, a part of it or nothing.
            EXPECT_EQ(Reserve(kind, false), 0);
            EXPECT_EQ(sources + alarms, 0) << kind;
            // Kind 9 is refused even with enough memory, so its attempts count as done; otherwise
            // none of them could ever succeed.
            return isMade || kind[0] == '9';
        });
}

// Programs reserve and release their loops in random order, with valid and invalid sources of all kinds.
TEST_F(TimedLoops, HaveWhatTheyReservedAndNothingElse)
{
    // The expected state of one loop. The sums over all loops are compared with the counts in the
    // module.
    struct Loop {
        TimedLoopAlarmRecord alarm{};
        std::string kind;
        bool isReserved = false;
        int32_t alarms = 0, sources = 0;
    };
    TimedLoopLoadLibrary();
    const int32_t &sources = Of<int32_t>("gSources"), &alarms = Of<int32_t>("gAlarms");
    std::mt19937 random;
    // The loops live longer than a sequence, just like the module's counts. Making them anew for
    // each sequence would forget alarms that are still reserved.
    std::array<Loop, 4> loops;
    const auto step = [&] {
        Loop& loop = loops[random() % loops.size()];
        // A loop is reserved on its first use, and later in three of four cases if it isn't
        // reserved. Otherwise it is released, so some loops are released twice in a row. `fails`
        // only matters for a reserve.
        const bool reserves = loop.kind.empty() || (!loop.isReserved && random() % 4), fails = random() % 5 == 0;
        // A release keeps the kind of the last reserve. Kind 2 is left out because its count of 10
        // isn't undone by one release.
        if (reserves)
            loop.kind = "013456789"[random() % 9];
        const char kind = loop.kind[0];
        const bool hasSource = kind == '1' || kind == '8', isBad = kind == '5' || kind == '9';
        const int32_t answer = TimedLoopReserveUnreserveProc("Loop", &loop.alarm, &m_error, 0, 1, reserves && fails ? ~0u : 0, loop.kind.c_str(), false, reserves, 0);
        EXPECT_EQ(answer, reserves && kind == '5' ? 7 : 0);
        // A failing source argument only hurts kinds that make a source: kind 0 with ~0u still
        // gets its alarm, while kind 1 gets nothing at all.
        const bool isWhole = reserves && !isBad && !(fails && hasSource);
        EXPECT_EQ(m_error.status, reserves && !isWhole);
        // This is also set after a failed reserve, so that the next step for this loop releases a
        // record that holds nothing.
        loop.isReserved = reserves;
        loop.alarms = isWhole;
        loop.sources = isWhole && hasSource;
        EXPECT_EQ(alarms, std::accumulate(loops.begin(), loops.end(), 0, [](int32_t sum, const Loop& each) { return sum + each.alarms; }));
        EXPECT_EQ(sources, std::accumulate(loops.begin(), loops.end(), 0, [](int32_t sum, const Loop& each) { return sum + each.sources; }));
    };
    RunSequences(10, [&](const Sequence& sequence) {
        random.seed(sequence.Seed());
        for (int32_t i = 0; i < 300 && !HasFailure(); i++) {
            SCOPED_TRACE(i);
            step();
        }
    });
}

TEST_F(TimedLoops, AreActivatedWithTheirSources)
{
    TimedLoopLoadLibrary();
    DSHeader header{};
    DSHeader* dataSpace = &header;
    const int32_t* const seen = &Of<int32_t>("gActivation");
    // `first` and `second` are the first two numbers that the module must receive, followed by the
    // mode and 0. For example, sources 4 and 6 in mode 2 arrive as -1, 1, 2, 0.
    const struct { const char *primary, *secondary; int32_t mode, first, second; } cases[] = {
        {"1", "", 0, 0, 4}, {"3", "", 1, -2, 3}, {"4", "6", 2, -1, 1}, {"5", "7", 1, 0, 2}, {"7", "", 2, 2, 3}};
    for (const auto& c : cases) {
        // The single | makes both conversions run, and an error of either one stops the test.
        ASSERT_EQ(CToLHStr(c.primary, &m_node.primary) | CToLHStr(c.secondary, &m_node.secondary), kNoErr);
        EXPECT_EQ(TimedLoopActivateAlarm(&m_alarm, &m_node, c.mode, &dataSpace, 0), 0);
        EXPECT_EQ((std::vector<int32_t>{seen[0], seen[1], seen[2], seen[3]}), (std::vector<int32_t>{c.first, c.second, c.mode, 0})) << &c - cases;
    }
    EXPECT_EQ(StdStringFromLStr(m_node.sourceName), "Synchronize to Scan Engine");
    // The primary source is still "7" from the last case. Kind 1 is refused as a secondary source,
    // though 6 and 7 were accepted above.
    ASSERT_EQ(CToLHStr("1", &m_node.secondary), kNoErr);
    EXPECT_EQ(TimedLoopActivateAlarm(&m_alarm, &m_node, 1, &dataSpace, 0), kBadTimingSourceErr);
}

TEST_F(TimedLoops, AreStoppedByTheirLibrary)
{
    EXPECT_EQ(TimedLoopAbortAlarm(1, 2, 3, 4, 5, 6), kTimedLoopsNotLoadedErr);
    EXPECT_EQ(TimedLoopDeActivateAlarm(7, 8), kTimedLoopsNotLoadedErr);
    TimedLoopLoadLibrary();
    EXPECT_EQ(TimedLoopAbortAlarm(1, 2, 3, 4, 5, 6), 0);
    EXPECT_EQ(TimedLoopDeActivateAlarm(7, 8), 0);
    // The numbers all differ, so swapped arguments would show. The extra parentheses keep the
    // macro from splitting at the comma of the template.
    EXPECT_EQ((Of<std::array<int32_t, 6>>("gAbort")), (std::array{1, 2, 3, 4, 5, 6}));
    EXPECT_EQ((Of<std::array<int32_t, 2>>("gDeactivation")), (std::array{7, 8}));
}

TEST_F(TimedLoops, CopyWhatATurnLeaves)
{
    TimedLoopDataNode from{}, to{};
    from.times[10] = 5, from.wordsA[0] = 6, from.error.code = 3;
    ASSERT_EQ(CToLHStr("pump", &from.error.source), kNoErr);
    // Without the last flag, the times and the error are copied but `wordsA` stays as it was.
    EXPECT_EQ(DataNodeSpecialCopy(&from, &to, false), 0);
    EXPECT_EQ(to.times[10], 5u);
    EXPECT_EQ(to.wordsA[0], 0u);
    EXPECT_EQ(StdStringFromLStr(to.error.source), "pump");
    from.error.code = 0;
    EXPECT_EQ(DataNodeSpecialCopy(&from, &to, true), 0);
    EXPECT_EQ(to.wordsA[0], 6u);
    // The source still holds "pump", but its code is 0 now, so the text in the copy must be
    // cleared.
    EXPECT_EQ(StdStringFromLStr(to.error.source), "");
    // The copy has a string handle of its own, so both are disposed.
    DSDisposeHandle(from.error.source), DSDisposeHandle(to.error.source);
}

}  // namespace
