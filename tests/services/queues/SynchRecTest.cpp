/*
 * Checks that lists of waiting records wake the right clumps and hand them the right values. Each
 * test puts the records of its waiters on a SynchRec, wakes or times out some of them, and then
 * reads the queue level of their clumps and the fields of their records. Nothing runs a woken
 * clump, so a waiter stays visibly woken until TakeOff takes it off the run queue. The last tests
 * cover records that end while a list or another thread still knows them.
 */
#include "services/queues/SynchRec.h"
#include "services/queues/Waiters.h"
#include "support/EngineThread.h"
#include <array>
#include <atomic>
#include <optional>

namespace {

MgErr IgnoreTimeOut(RelaunchData*) { return kNoErr; }

class SynchRecTest : public QueuesTest {
protected:
    void List(std::initializer_list<Waiter*> waiters)
    {
        for (Waiter* const waiter : waiters) {
            // Passes the record's own fields back in, so what a test set beforehand survives the
            // reset.
            ResetRelaunchData(&waiter->record, waiter->clump, waiter->record.key, waiter->record.preview, waiter->record.destination, waiter->record.keys);
            m_list.AddWaiter(&waiter->record);
        }
    }

    SynchRec m_list;
    std::array<int32_t, 4> m_got{};
    Waiter m_a{NewClump(), IgnoreTimeOut, &m_got[0]}, m_b{NewClump(), IgnoreTimeOut, &m_got[1]}, m_c{NewClump(), IgnoreTimeOut, &m_got[2]};
};

}  // namespace

TEST_F(SynchRecTest, WakesPreviewersAndTheFirstThatTakesTheElement)
{
    m_a.record.preview = m_b.record.preview = 1;
    Waiter last(NewClump(), IgnoreTimeOut, &m_got[3]);
    // m_a is added twice but counts once, so five additions give four waiters.
    List({&m_a, &m_b, &m_c, &last, &m_a});
    EXPECT_EQ(m_list.WaiterCount(), 4);
    int32_t element = 7;
    // The previewers m_a and m_b get copies of 7, and m_c, the first without preview, takes the
    // element. The 5 and the 99 arrive as sequence and key.
    EXPECT_EQ(m_list.WakeNextWithData({GetiL(), nullptr}, &element, 5, 99, {}), kCompletedErr);
    EXPECT_EQ(m_got, (std::array{7, 7, 7, 0}));
    EXPECT_EQ(element, 0);  // was exchanged with the last waiter's value
    EXPECT_TRUE(m_a.TakeOff() && m_b.TakeOff() && m_c.TakeOff());
    EXPECT_FALSE(last.IsWoken());
    EXPECT_EQ(m_c.record.sequence, 5u);
    EXPECT_EQ(m_c.record.key, 99u);
    last.record.preview = 1;
    // A previewer is woken but takes nothing, hence the result 0 with an empty list afterwards.
    EXPECT_EQ(m_list.WakeNext(1), 0);
    EXPECT_EQ(m_list.WaiterCount(), 0);
    EXPECT_TRUE(last.TakeOff());
}

TEST_F(SynchRecTest, WakesThoseWhoWaitThroughARefnum)
{
    // m_b waits for a set of keys that holds just 12, the others for the single key 11, so waking
    // key 12 reaches m_b alone.
    Int32Array several{1, {12}};
    Int32Array* keys = &several;
    m_a.record.key = 11;
    m_b.record.keys = &keys;
    m_c.record.key = 11;
    List({&m_a, &m_b, &m_c});
    m_list.WakeAll(3, 12, true);
    EXPECT_FALSE(m_a.IsWoken() || m_c.IsWoken());
    EXPECT_TRUE(m_b.TakeOff());
    EXPECT_EQ(m_b.record.unsatisfied, 3);
    EXPECT_EQ(m_b.record.invalidated, 3);
    EXPECT_EQ(m_list.WakeNext(0), 1);
    EXPECT_TRUE(m_a.TakeOff());  // the order hasn't changed
    // With false as the last argument the key doesn't matter: m_c waits with key 11 and is woken
    // by 0.
    m_list.WakeAll(0, 0, false);
    EXPECT_TRUE(m_c.TakeOff());
}

TEST_F(SynchRecTest, ATimeOutAfterTheWakeChangesNothing)
{
    List({&m_a, &m_b});
    EXPECT_EQ(m_list.WakeNext(4), 1);
    // m_a was already woken, so its time-out returns 0 and leaves the record alone. m_b still
    // waits, and the same call returns 1.
    EXPECT_EQ(m_list.TimeOutWaiter(m_a.record.occurrence, 5), 0);
    EXPECT_EQ(m_a.record.unsatisfied, 0);
    EXPECT_EQ(m_list.TimeOutWaiter(m_b.record.occurrence, 5), 1);
    EXPECT_EQ(m_b.record.unsatisfied, 1);
    EXPECT_EQ(m_b.record.invalidated, 0);
    EXPECT_TRUE(m_a.TakeOff() && m_b.TakeOff());
}

TEST_F(SynchRecTest, ItsEndWakesAllWithTheValueSetForThat)
{
    {
        SynchRec list;
        list.SetAbandonValue(77);
        list.AddWaiter(&m_a.record);
        list.AddWaiter(&m_b.record);
    }
    for (Waiter* const waiter : {&m_a, &m_b}) {
        EXPECT_TRUE(waiter->TakeOff());
        EXPECT_EQ(waiter->record.invalidated, 1);
        EXPECT_EQ(waiter->record.key, 77u);
    }
}

TEST_F(SynchRecTest, OneListOfTwoWakesAWaiter)
{
    SynchRec other;
    List({&m_a});
    other.AddWaiter(&m_a.record);
    EXPECT_EQ(other.WakeNext(1), 1);
    EXPECT_TRUE(m_a.TakeOff());
    // The wake through the other list used the record up, so the key stays 1 instead of becoming
    // 2.
    EXPECT_EQ(m_list.WakeNext(2), 0);
    EXPECT_FALSE(m_a.IsWoken());
    EXPECT_EQ(m_a.record.key, 1u);
}

// A program may end without removing its records from all lists.
TEST_F(SynchRecTest, ForgetsRecordsThatHaveGone)
{
    {
        Waiter gone(NewClump(), IgnoreTimeOut);
        List({&gone});
    }
    List({&m_a});
    EXPECT_EQ(m_list.WakeNext(1), 1);
    EXPECT_TRUE(m_a.TakeOff());
}

// A program may end while another thread still uses its record. The end has to wait for that.
TEST_F(SynchRecTest, ARecordStaysWhileSomebodyLooksAtIt)
{
    std::atomic<bool> hasEnded = false;
    std::optional<LiveRecord> looker(m_a.record.occurrence);
    EXPECT_TRUE(*looker);
    EngineThread program([&] {
        UninitRelaunchData(&m_a.record);
        hasEnded = true;
    });
    // Gives the other thread time to reach the wait inside UninitRelaunchData, which lasts until
    // looker is reset.
    ThSleep(30);
    EXPECT_FALSE(hasEnded);
    EXPECT_TRUE(m_a.record.lock);
    looker.reset();
    program.Join();
    EXPECT_EQ(m_a.record.lock, nullptr);
}
