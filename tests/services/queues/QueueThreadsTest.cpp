// Threads enqueue, dequeue, preview and release, all with the same queue. An element is a string, so that a lost one is noticed as a leak.
#include "services/queues/Waiters.h"
#include "support/DebugLines.h"
#include "support/EngineThread.h"
#include "support/LeakCheck.h"
#include <atomic>
#include <chrono>
#include <list>
#include <thread>

namespace {

constexpr int32_t kElements = 3000;  // from each writing thread

// Waits without a clump: the thread checks the record until another thread ends its wait.
class WaitingThread {
public:
    explicit WaitingThread(TimeOutRoutine timedOut) { InitRelaunchData(&m_record, nullptr, 0, 0, timedOut, nullptr, 0, 0); }
    ~WaitingThread()
    {
        UninitRelaunchData(&m_record);
        DSDisposeHandle(m_text);
    }
    WaitingThread(const WaitingThread&) = delete;

    // Returns whether the call succeeded, perhaps after a wait.
    template <class Call> bool Do(Call call)
    {
        const MgErr err = call(&m_text, &m_record);
        if (err)
            return err == kCompletedErr;
        while (!IsOver()) {
            ProcessThreadOccurrences();  // the timeout is reported to the waiting thread
            std::this_thread::sleep_for(std::chrono::microseconds(50));  // a mere yield would take the processor from the threads that this one waits for
        }
        return !m_record.unsatisfied;
    }
    bool Waited() const { return m_record.state == kRelaunched; }

    void SetNumber(int32_t number) { EXPECT_EQ(SetLStrHandleText(&m_text, &number, sizeof number), kNoErr); }
    int32_t Number() const
    {
        int32_t number;
        memcpy(&number, LHStrBuf(m_text), sizeof number);
        return number;
    }

private:
    bool IsOver()
    {
        const ThMutexHolder holder(m_record.lock);
        return m_record.state == kRelaunched;
    }

    RelaunchData m_record;
    LStrHandle m_text = nullptr;
};

class QueueThreadsTest : public QueuesTest {
protected:
    QueueThreadsTest() { EXPECT_EQ(m_types.AddEntry({GetStringTD(), 0}), kNoErr); }

    uint32_t Obtain()
    {
        const Text name("shared");
        LStrHandle handle = name.handle;
        uint32_t queue = 0;
        EXPECT_EQ(QueueObtain(nullptr, &handle, &m_types, 0, 1, nullptr, &queue, 5, nullptr), kNoErr);
        return queue;
    }
    static void Release(uint32_t queue) { EXPECT_EQ(QueueRelease1(nullptr, queue, 0, nullptr, nullptr, -1, nullptr, nullptr), kNoErr); }

    void Put(int32_t from)
    {
        const uint32_t queue = Obtain();
        WaitingThread node(QueueTimeoutWrite);
        for (int32_t i = 0; i < kElements; i++) {
            node.SetNumber(from + i);
            const auto enqueue = [=](void* text, RelaunchData* record) { return QueueEnqueue(nullptr, queue, kAtBack, text, i % 3 - 1, record); };
            do {
                while (!node.Do(enqueue)) {
                }
            } while (node.Waited());  // if the call had to wait, it is repeated now that there is room
        }
        Release(queue);
    }
    void Take(uint32_t queue)
    {
        WaitingThread node(QueueTimeoutRead);
        while (m_left > 0)
            if (node.Do([=](void* text, RelaunchData* record) { return QueueDequeue(nullptr, queue, text, 1, record, 0); })) {
                m_sum += node.Number();
                m_left--;
            }
    }
    // Makes and releases refnums, with waits that end with them.
    void Look()
    {
        while (m_left > 0) {
            const uint32_t queue = Obtain();
            WaitingThread node(QueueTimeoutRead);
            const bool got = node.Do([=](void* text, RelaunchData* record) { return QueuePreview(nullptr, queue, text, 2, record, 1); });
            EXPECT_TRUE(!got || node.Number() > 0);
            Release(queue);
        }
    }

    DSTM m_types;
    DebugLines m_lines;
    std::atomic<int32_t> m_left = 3 * kElements;
    std::atomic<int64_t> m_sum = 0;
};

}  // namespace

TEST_F(QueueThreadsTest, NothingIsLostOrLeftBehind)
{
    const uint32_t queue = Obtain();
    const uint32_t handles = HandlesInUse();
    {
        std::list<EngineThread> threads;
        for (int32_t i = 0; i < 3; i++) {
            threads.emplace_back([=, this] { Put(1 + i * kElements); });
            threads.emplace_back([=, this] { Take(queue); });
        }
        for (int32_t i = 0; i < 2; i++)
            threads.emplace_back([this] { Look(); });
    }
    EXPECT_EQ(m_sum, int64_t(3 * kElements) * (3 * kElements + 1) / 2);
    int32_t readers, writers, count;
    EXPECT_EQ(QueueStatus(nullptr, queue, nullptr, &readers, &writers, &count, nullptr, nullptr, -1, nullptr, 0, nullptr), kNoErr);
    EXPECT_EQ(readers + writers + count, 0);
    Release(queue);
    EXPECT_LE(HandlesInUse(), handles);
}

// A reader is woken when its queue is released, also if it was just about to wait.
TEST_F(QueueThreadsTest, NobodyWaitsForAQueueThatHasGone)
{
    for (int round = 0; round < 200; round++) {
        const uint32_t kept = Obtain(), queue = Obtain();
        EngineThread reader([=] {
            WaitingThread node(QueueTimeoutRead);
            EXPECT_FALSE(node.Do([=](void* text, RelaunchData* record) { return QueueDequeue(nullptr, queue, text, -1, record, 0); }));
        });
        Release(queue);
        Release(kept);
    }
}
