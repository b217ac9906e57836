/*
 * Checks recording events into the log and reading them back through EventLoggingEnumLogEntry. A
 * log needs InitEventLoggingMgr first; events are then recorded while recording is enabled, and
 * can be read once it is disabled again. UserEvents reads the whole log and keeps the engine's own
 * events, among them the 2 and the 4 that mark the beginning and the end of a recording. The log
 * is shared by the whole process, so the fixture gives it up after each test.
 */
#include "diagnostics/EventLogging.h"
#include "core/memory/MemoryManager.h"
#include "diagnostics/EventLogReader.h"
#include "diagnostics/TraceTasks.h"
#include "platform/EventLog.h"
#include "platform/Tasks.h"
#include "support/DebugLines.h"
#include "support/SettingsServices.h"
#include <vector>

namespace {

class EventLogging : public testing::Test {
protected:
    ~EventLogging() { EventLoggingUninit(); }

    // Returns the engine's own events, each with the first word of its data.
    static std::vector<std::pair<uint32_t, uint32_t>> UserEvents(bool restart = true)
    {
        std::vector<std::pair<uint32_t, uint32_t>> events;
        auto data = NewHandleOf<Int32Array>();
        uint32_t id, words;
        int32_t thread;
        // Only the first call may restart the reading; the later ones have to go on from there.
        for (; EventLoggingEnumLogEntry(restart, &id, nullptr, nullptr, &thread, &words, data); restart = false) {
            // The array has one element more than there are words of data, and that last one is
            // zero.
            EXPECT_EQ((*data)->count, int32_t(words + 1));
            EXPECT_EQ((*data)->elements[words], 0);
            // Leaves out what the system adds by itself, such as task switches (6) and the events
            // from 500 on, because their number depends on how threads happen to run.
            if (id < 0x80000500 && id != 0x80000006 && (id & 0xFF) != 8) {
                events.push_back({id & 0xFFFF, words ? (*data)->elements[0] : 0});
                EXPECT_EQ(thread, LookupThreadIdFromTaskId(taskIdSelf()));
            }
        }
        // The call that finds no further entry leaves the array empty.
        EXPECT_EQ((*data)->count, 0);
        DSDisposeHandle(data);
        return events;
    }

    DebugLines m_lines;
};

using Events = std::vector<std::pair<uint32_t, uint32_t>>;

TEST_F(EventLogging, RecordsAndReadsBackAsOftenAsAsked)
{
    EventLoggingEnable(true);
    // There is no log yet. Recording has to do nothing here, without a warning.
    EventLoggingLogUserEvent(7, 1, 5);
    EXPECT_EQ(UserEvents(), Events());
    InitEventLoggingMgr(1);
    EventLoggingLogUserEvent(7, 1, 5);  // isn't recorded: recording is still off
    EventLoggingEnable(true);
    // Only the lower 16 bits of the id count, so this comes back as event 7.
    EventLoggingLogUserEvent(0x10007, 2, 5, 6);
    EventLoggingLogUserBuffer(9, 4, "\0\0\0\1");
    // A length without data records nothing, so event 10 is missing in kAll.
    EventLoggingLogUserBuffer(10, 4, nullptr);
    EXPECT_EQ(UserEvents(), Events()) << "events must not be readable while they are recorded";
    EventLoggingEnable(false);
    EventLoggingLogUserEvent(11, 0);
    const Events kAll = {{2, 0}, {7, 5}, {9, 1}, {4, 0}};
    EXPECT_EQ(UserEvents(), kAll);
    EXPECT_EQ(UserEvents(), kAll);
    // The reading before this one reached the end, so even without a restart it begins again at
    // the first event.
    EXPECT_EQ(UserEvents(false), kAll);
    EXPECT_TRUE(m_lines.Take().empty());
}

TEST_F(EventLogging, TakesFourArguments)
{
    InitEventLoggingMgr(1);
    EventLoggingEnable(true);
    EventLoggingLogUserEvent(7, 6, 1, 2, 3, 4, 5, 6);
    EventLoggingEnable(false);
    EXPECT_EQ(m_lines.Take(), (std::vector<DebugLine>{{kDWarnInternal, "EventLoggingLogUserEvent: Too many arguments passed in"}}));
    uint32_t id = 0, words = 0;
    // Null is allowed for each result that isn't wanted. The loop stops at event 7, so that words
    // still holds its length: four of the six arguments.
    while (EventLoggingEnumLogEntry(0, &id, nullptr, nullptr, nullptr, &words, nullptr) && id != 0x80000007) {
    }
    EXPECT_EQ(words, 4u);
}

TEST_F(EventLogging, FixesTheSizeOnceThereIsALog)
{
    InitEventLoggingMgr(0);
    // The size goes in and out. 40000 is raised to the minimum of 65536, and once the log exists,
    // asking for 1048576 just returns the size it has.
    int32_t size = 40000;
    EventLoggingConfigure(0, 1, 0, &size);
    EXPECT_EQ(size, 65536);
    EXPECT_EQ(m_lines.Take(), (std::vector<DebugLine>{{kDWarn, "User supplied buffer size is below the minimum 65536 bytes.  "
                                                               "Rounding up to minimum size."}}));
    size = 1048576;
    EventLoggingConfigure(1, 1, 0, &size);
    EXPECT_EQ(size, 65536);
}

TEST_F(EventLogging, StopsAndForgetsWhenNothingIsTraced)
{
    InitEventLoggingMgr(0);
    EventLoggingConfigure(0, 0, 1, nullptr);
    EventLoggingEnable(true);
    EventLoggingClearLog();  // recording goes on
    EventLoggingLogUserEvent(7, 0);
    // With nothing left to trace, this stops the recording and empties the log. Reading it
    // afterwards therefore reports an unexpected end, and event 7 doesn't come back in the next
    // recording.
    EventLoggingConfigure(0, 0, 0, nullptr);
    // None of the calls so far may warn, and each warning is shown as a failure of its own.
    for (const DebugLine& line : m_lines.Take())
        ADD_FAILURE() << line.text;
    UserEvents();
    EXPECT_EQ(m_lines.Take().at(0).text, "Tracetool Parser: Unexpected end of tracetool log encountered.");
    EventLoggingConfigure(0, 1, 0, nullptr);
    EventLoggingEnable(true);
    EventLoggingLogUserEvent(9, 0);
    EventLoggingEnable(false);
    EXPECT_EQ(UserEvents(), (Events{{2, 0}, {9, 0}, {4, 0}}));
}

TEST_F(EventLogging, AnswersWithoutALog)
{
    InitEventLoggingMgr(0);
    // Both start at 1, so that a sum of 0 proves that the call has set them.
    uint32_t id = 1, high = 1;
    EXPECT_EQ(EventLoggingEnumLogEntry(0, &id, &high, nullptr, nullptr, nullptr, nullptr), 0);
    EXPECT_EQ(id + high, 0u);
    EXPECT_EQ(m_lines.Take(), (std::vector<DebugLine>{{kDWarn, "Tracetool Parser: Null Ring Buffer!"}}));
}

TEST_F(EventLogging, SelectsClassesByFlags)
{
    // Flags that select something always read back as the two full masks, others as 0. 0x2000 lies
    // within the mask 0xF8003FFF and selects, 0x4000 lies outside and doesn't.
    static constexpr struct {
        uint32_t subsystem, realtime, classes;
    } kCases[] = {{0, 2, 1}, {0x00040000, 0, 7}, {0x00080000, 0x80000000, 7}, {0, 0, 0}, {0x00200000, 0, 1}, {0, 0x2000, 7}, {0, 0x4000, 0}};
    uint32_t subsystem = 1, realtime = 1;
    EventLoggingGetFlags(&subsystem, &realtime);
    EXPECT_EQ(subsystem + realtime, 0u);
    InitEventLoggingMgr(0);
    for (auto& c : kCases) {
        EventLoggingSetFlags(c.subsystem, c.realtime);
        EXPECT_EQ(wvEvtClassGet(), c.classes);
        EventLoggingGetFlags(&subsystem, &realtime);
        EXPECT_EQ(subsystem, c.classes ? 0x003F0000u : 0);
        EXPECT_EQ(realtime, c.classes ? 0xF8003FFFu : 0);
    }
}

TEST_F(EventLogging, FollowsTheSettings)
{
    SettingsServices services("EventLogging.EnableThreadTracing=True\nEventLogging.RealtimeFlags=2\nEventLogging.BufferSize=131072\n");
    InitEventLoggingMgr(0);
    int32_t size = 0;
    // The size from the settings counts, not the 0 that is passed in. The flag 2 selects class 1,
    // as in the table above.
    EventLoggingConfigure(0, 1, 1, &size);
    EXPECT_EQ(size, 131072);
    EXPECT_EQ(wvEvtClassGet(), 1u);
    EventLoggingEnable(true);
    EventLoggingLogThreadInfo();
    EventLoggingEnable(false);
    Events events = UserEvents();
    // The beginning, the information about threads, and the end.
    ASSERT_EQ(events.size(), 3u);
    EXPECT_EQ(events[1].first, uint32_t(kEventThreadInfo));
}

}  // namespace
