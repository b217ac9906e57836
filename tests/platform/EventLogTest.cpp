/*
 * Records events into a ring of 16384-byte buffers, uploads the log into memory and checks the
 * bytes. A test calls Start, causes events, then calls Upload, which stops the recording and fills
 * m_uploaded; Events cuts that into ids and payloads. The order matters, since the upload works on
 * a stopped log and Events reads whatever the last upload left. The tests cover the order of task
 * events, the names of tasks, and a full ring with and without dropping.
 */
#include "platform/EventLog.h"
#include "platform/Clock.h"
#include "platform/FileSystem.h"
#include "platform/Semaphores.h"
#include "platform/TestTasks.h"
#include <algorithm>
#include <cstring>
#include <gtest/gtest.h>
#include <map>
#include <vector>

// Puts four bytes together with the highest first, as the log stores them. The vector must reach
// at least to at + 3.
static uint32_t Word(const std::vector<uint8_t>& bytes, uint32_t at)
{
    return bytes[at] << 24 | bytes[at + 1] << 16 | bytes[at + 2] << 8 | bytes[at + 3];
}

class EventLogRecording : public testing::Test {
protected:
    ~EventLogRecording() override
    {
        // Recording has to stop before its log list goes. This also runs after a failed ASSERT, so
        // the next test finds no list and a running clock.
        wvEvtLogStop();
        (void)wvLogListDelete(wvCurrentLogListGet());  // there is none if the test has deleted it
        HoldClock(false);
    }
    void Start(int32_t buffers, int32_t options, uint32_t classes)
    {
        const RingBufferParams params = {memSysPartId, 4, buffers, 16384, 16384, wvRBuffErrorHandler, options};
        ASSERT_EQ(wvLogListCreate(), 0);
        EXPECT_EQ(wvLogListCreate(), -1);
        ASSERT_NE(wvLogCreate(rBuffCreate(&params)), nullptr);
        // The room is the whole ring plus 4096 bytes, 69632 for four buffers. The added bytes are
        // zero, and Events takes an id of zero as the end.
        m_uploaded.resize(buffers * 16384 + 4096);
        wvEvtClassSet(classes);
        for (int32_t type : {1, 2, 6, 18})
            wvObjInst(type, nullptr, 1);
        gRolloverFirstRun = 1;
        ASSERT_EQ(wvEvtLogStart(), 0);
    }

    // Returns 0 if the whole log fitted.
    int32_t Upload(uint32_t room)
    {
        wvEvtLogStop();
        // The memory device lies directly on m_uploaded, so the upload writes into the vector and
        // nothing has to be copied. A room smaller than the vector makes the upload run out of
        // space.
        EXPECT_EQ(memDevCreate("/tmpram/log", reinterpret_cast<char*>(m_uploaded.data()), room), 0);
        UploadPath* path = wvFileUploadPathCreate("/tmpram/log/0", 0);
        int32_t result = wvUploadStop(wvUploadStart(wvCurrentLogGet(), path, 0));
        wvFileUploadPathClose(path);
        EXPECT_EQ(memDevDelete("/tmpram/log"), 0);
        return result;
    }

    // An event from the log. Ids say how long events are; zero bytes end the log.
    struct Event {
        uint32_t id;
        std::vector<uint8_t> payload;
    };
    std::vector<Event> Events() const
    {
        static const std::map<uint32_t, uint32_t> lengths = {{2, 4}, {4, 4}, {52, 12}, {10000, 24}, {10001, 12},
                                                             {10002, 8}, {10003, 16}, {10012, 16}, {10015, 16}};
        std::vector<Event> events;
        for (uint32_t at = 0; at + 2 < m_uploaded.size();) {
            const uint32_t id = m_uploaded[at] << 8 | m_uploaded[at + 1];
            if (!id)
                break;
            at += 2;
            // Two kinds carry their own length. An event 40007 with 6 bytes of data has the 6 at
            // offset 8 and is 12 + 6 = 18 bytes long. For an unlisted id below 40000, at() throws,
            // because the start of the next event would be unknown.
            const uint32_t length = id == 3 ? 28 + Word(m_uploaded, at + 24) : id >= 40000 ? 12 + Word(m_uploaded, at + 8) : lengths.at(id);
            events.push_back({id, {m_uploaded.begin() + at, m_uploaded.begin() + at + length}});
            at += length;
        }
        return events;
    }

    std::vector<uint8_t> m_uploaded;
};

TEST_F(EventLogRecording, TellsWhatTasksDo)
{
    objNameSet(0, "tMain");
    Start(4, 1, 7);
    SEM_ID signal = semBCreate(kSemQueueFifo, kSemEmpty);
    int32_t task = Spawn([&] { semTake(signal, kWaitForever); }, 90, "tOther");
    // The task must be blocked before its priority and name change, or its own events could fall
    // between those of this task.
    AwaitBlocked(task);
    taskPrioritySet(task, 80);
    objNameSet(task, "tNew");
    evtLogPoint(7, taskIdSelf(), 6, "abcdef");
    semGive(signal);
    AwaitGone(task);
    ASSERT_EQ(Upload(m_uploaded.size()), 0);

    const uint32_t self = taskIdSelf(), other = task;
    std::vector<uint32_t> ids;
    std::map<uint32_t, std::vector<uint8_t>> last;
    uint32_t running = 0;
    for (const Event& event : Events()) {
        // Event 52 tells which task runs from here on. It stays out of the list of ids, as do the
        // records of this task's own name.
        if (event.id == 52)
            running = Word(event.payload, 4);
        else if (event.id != 3 || Word(event.payload, 12) != self)
            ids.push_back(event.id);
        if (event.id == 10002 || event.id == 10015 || event.id == 10001) {
            EXPECT_EQ(running, other) << event.id;
        }
        if (event.id == 10003 || event.id == 10000 || event.id == 10012) {
            EXPECT_EQ(running, self) << event.id;
        }
        last[event.id] = event.payload;
    }
    // The other task's name record, id 3, stands before 10000, the first event about that task,
    // yet it holds the later name and priority. Its place in the log thus says nothing about when
    // the name was given. 40007 is the user event 7 from above.
    EXPECT_EQ(ids, (std::vector<uint32_t>{4, 3, 10000, 10015, 10002, 10003, 40014, 40007, 10012, 10001}));
    EXPECT_EQ(Word(last[3], 4), 80u) << "the event must show the task as it was when it got its name";
    EXPECT_EQ(Word(last[3], 12), other);
    EXPECT_EQ(memcmp(&last[3][28], "tNew", 4), 0);
    EXPECT_EQ(Word(last[10000], 20), other);
    EXPECT_EQ(Word(last[10003], 4), 90u);
    EXPECT_EQ(Word(last[10003], 8), 80u);
    EXPECT_EQ(Word(last[40014], 12), other);
    EXPECT_EQ(memcmp(&last[40014][20], "tNew", 4), 0);
    EXPECT_EQ(Word(last[40007], 4), self);
    EXPECT_EQ(memcmp(&last[40007][12], "abcdef", 6), 0);
}

TEST_F(EventLogRecording, KnowsTheNamesOfTasksWhateverItRecords)
{
    Start(4, 1, 0);
    const int32_t task = Spawn([] {}, 90, "tBornLater");
    AwaitGone(task);
    ASSERT_EQ(Upload(m_uploaded.size()), 0);
    const std::vector<Event> events = Events();
    EXPECT_TRUE(std::ranges::any_of(events, [&](const Event& event) {
        return event.id == 3 && Word(event.payload, 12) == uint32_t(task) && memcmp(&event.payload[28], "tBornLater", 10) == 0;
    }));
}

TEST_F(EventLogRecording, DropsTheOldestButNoRollover)
{
    HoldClock(true);
    Start(4, 1, 0);
    const std::vector<uint8_t> data(10000, 'x');
    constexpr uint32_t kEvents = 30;
    for (uint32_t i = 0; i < kEvents; ++i) {
        ASSERT_EQ(evtLogPoint(i, taskIdSelf(), data.size(), data.data()), 0);
        // Moves the time stamp just past 2^32 counts; the 1 makes up for what the division rounds
        // off. Its lower 32 bits thus wrap between any two events, 29 times for 30 events.
        AdvanceClock(uint32_t((1ull << 32) * 1000 / fqTimestampFreq() + 1));
    }
    // The first size exceeds the ring's 65536 bytes. With the second, adding 14 bytes for id and
    // header would wrap to 5 in 32 bits and seem to fit.
    for (uint32_t tooLarge : {100000u, UINT32_MAX - 8})
        EXPECT_EQ(evtLogPoint(99, 1, tooLarge, data.data()), -1);
    ASSERT_EQ(Upload(m_uploaded.size()), 0);
    uint32_t rollovers = 0, users = 0, lastUser = 0;
    for (const Event& event : Events()) {
        rollovers += event.id == 2;
        if (event.id >= 40000) {
            ++users;
            lastUser = event.id;
        }
    }
    EXPECT_GE(rollovers, kEvents - 1);
    // Each event takes 10014 bytes with id and header. Six need 60084 of the 65536 bytes, and a
    // seventh no longer fits.
    EXPECT_EQ(users, 6u);
    EXPECT_EQ(lastUser, 40000 + kEvents - 1);
}

TEST_F(EventLogRecording, EndsWhenTheRingIsFullAndNothingMayBeDropped)
{
    Start(1, 0, 0);
    const std::vector<uint8_t> data(7000, 'x');
    EXPECT_EQ(evtLogPoint(1, 1, data.size(), data.data()), 0);
    EXPECT_EQ(evtLogPoint(2, 1, data.size(), data.data()), 0);
    // Two events take 14028 of 16384 bytes, so the third is refused. That ends the recording: the
    // empty event after it is refused too, although its 14 bytes would fit.
    EXPECT_EQ(evtLogPoint(3, 1, data.size(), data.data()), -1);
    EXPECT_EQ(evtLogPoint(4, 1, 0, nullptr), -1);
    EXPECT_EQ(Upload(10000), -1);
    EXPECT_EQ(wvLogDelete(wvCurrentLogListGet(), wvCurrentLogGet()), 0);
    EXPECT_EQ(wvCurrentLogGet(), nullptr);
    EXPECT_EQ(wvEvtLogStart(), -1);
    EXPECT_EQ(wvLogListDelete(wvCurrentLogListGet()), 0);
}
