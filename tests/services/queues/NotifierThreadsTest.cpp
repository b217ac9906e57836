// Threads wait for two notifiers at once, while other threads send to these, one after the other or at the same moment.
#include "services/queues/Waiters.h"
#include "support/DebugLines.h"
#include "support/EngineThread.h"
#include <array>
#include <list>
#include <map>

namespace {

constexpr int32_t kSends = 2000;

class NotifierThreadsTest : public QueuesTest {
protected:
    NotifierThreadsTest()
    {
        EXPECT_EQ(m_types.AddEntry({GetiL(), 0}), kNoErr);
        for (uint32_t& notifier : m_notifiers)
            EXPECT_EQ(NotifierObtain(nullptr, nullptr, &m_types, 0, 1, nullptr, &notifier, nullptr), kNoErr);
    }

    // Numbers rise from 1 to kSends, so a receiver can tell a repeated notification from a new
    // one. The call overwrites its datum, hence the fresh copy in each step.
    void Send(uint32_t notifier)
    {
        for (int32_t i = 1; i <= kSends; i++) {
            int32_t value = i;
            EXPECT_EQ(NotifierSend(nullptr, notifier, &value, &m_types, 0, nullptr), kNoErr);
        }
    }
    void SeeTheLastOfBoth();

    DSTM m_types;
    DebugLines m_lines;
    std::array<uint32_t, 2> m_notifiers{};
};

// Another thread ends the wait, so the state is read under the record's lock.
bool IsOver(const RelaunchData& record)
{
    const ThMutexHolder holder(record.lock);
    return record.state == kRelaunched;
}

// Returns once kSends has arrived from both notifiers. The waits have no time limit, so if a last
// notification were missed, the loop would never end.
void NotifierThreadsTest::SeeTheLastOfBoth()
{
    RelaunchData record;
    int32_t value = 0;
    InitRelaunchData(&record, nullptr, 0, 1, NotifierTimeout, &value, 0, 0);
    SeqCountMap* history = nullptr;
    UHandle notifications = nullptr;
    Int32ArrayHandle refnums = nullptr, keys = NewHandleOf<Int32Array>(3);
    (*keys)->count = 2;
    std::ranges::copy(m_notifiers, (*keys)->elements);

    std::map<uint32_t, int32_t> last;
    const auto see = [&](uint32_t notifier, int32_t number) {
        // Gaps are allowed, since a new notification replaces one that nobody fetched: 9 may
        // follow 7, but not another 7. A notifier without an entry starts at 0, below the first
        // number sent.
        EXPECT_GT(number, last[notifier]) << "the same notification was received twice";
        last[notifier] = number;
    };
    while (last[m_notifiers[0]] < kSends || last[m_notifiers[1]] < kSends) {
        const MgErr err = NotifierWaitManyWithHist(nullptr, m_notifiers.data(), 2, -1, &m_types, 0, &notifications, &record, 0, &history, keys, &refnums);
        if (err == kCompletedErr) {
            for (int32_t i = 0; i < (*refnums)->count; i++)
                see(uint32_t((*refnums)->elements[i]), (*reinterpret_cast<Int32ArrayHandle>(notifications))->elements[i]);
            continue;
        }
        ASSERT_EQ(err, kNoErr);
        // There is no clump to be woken, so this thread polls the record.
        while (!IsOver(record))
            ThSleep(0);
        EXPECT_EQ(record.unsatisfied, 0);
        see(record.key, value);
        // Must come before the next wait, which would otherwise deliver the same notification
        // again.
        SetSeqNumIntoSeqCountMap(record.key, record.sequence, &history);
        // Ends the record's part in both notifiers before the loop uses it for another wait.
        for (const uint32_t notifier : m_notifiers)
            EXPECT_EQ(NotifierSpecialTimeoutForMultiple(notifier, record.occurrence), kNoErr);
    }
    UninitRelaunchData(&record);
    UninitSeqCountMap(&history);
    for (void* const handle : {static_cast<void*>(notifications), static_cast<void*>(refnums), static_cast<void*>(keys)})
        DSDisposeHandle(handle);
}

}  // namespace

TEST_F(NotifierThreadsTest, AWaitForSeveralMissesNoLastNotification)
{
    // Three receivers wait for the same two notifiers, so each send may have several records to
    // serve while others are just being set up.
    std::list<EngineThread> threads;
    for (int32_t i = 0; i < 3; i++)
        threads.emplace_back([this] { SeeTheLastOfBoth(); });
    for (const uint32_t notifier : m_notifiers)
        threads.emplace_back([=, this] { Send(notifier); });
}
