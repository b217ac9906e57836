/*
 * Exercises the calls that obtain, send to, wait for, inspect, cancel and release notifiers, and
 * checks what they return and what they leave in the waiting clump's record. The fixture registers
 * a number type and obtains two notifiers. A typical test then makes a node wait, sends, takes the
 * node off and compares its value. A wait that returns kNoErr is pending and ends later, while
 * kCompletedErr means that a notification was there already and has been delivered. What a node
 * has seen is kept as a sequence number outside the notifier, so a test that reuses a node must
 * bring that number up to date between waits.
 */
#include "services/queues/Waiters.h"
#include "support/DebugLines.h"
#include "support/FailingMemory.h"
#include "support/LeakCheck.h"
#include <array>

namespace {

// The node must stay in place while its wait is pending, because the send that ends the wait
// writes to value through the pointer given to the wait.
struct NotifierNode : Waiter {
    explicit NotifierNode(QElement* clump) : Waiter(clump, NotifierTimeout, nullptr, 1) {}
    int32_t value = 0;
    // Sequence number of the last notification this node has seen. A wait that completes at once
    // updates it. After a pending wait the tests copy it from record.sequence.
    uint32_t seen = 0;
};

using Numbers = std::vector<int32_t>;
// Copies the elements and leaves the array with its owner. A null handle gives an empty vector.
Numbers NumbersIn(void* array)
{
    const auto numbers = static_cast<Int32ArrayHandle>(array);
    return numbers ? Numbers((*numbers)->elements, (*numbers)->elements + (*numbers)->count) : Numbers();
}

class NotifierCallsTest : public QueuesTest {
protected:
    NotifierCallsTest()
    {
        // This becomes entry 0, the type index that NewNotifier, Send and Wait pass. Tests that
        // add a string type later find it at index 1.
        EXPECT_EQ(m_types.AddEntry({GetiL(), 0}), kNoErr);
        for (uint32_t& notifier : m_notifiers)
            notifier = NewNotifier();
    }

    // Two calls with the same name, such as "n" below, give two refnums for one notifier.
    uint32_t NewNotifier(const std::string& name = "")
    {
        Text text(name);
        uint32_t notifier = 0;
        EXPECT_EQ(NotifierObtain(nullptr, &text.handle, &m_types, 0, 1, nullptr, &notifier, nullptr), kNoErr);
        return notifier;
    }
    // NotifierSend overwrites the datum with the notification it replaces, so value is a copy that
    // may be lost. Sending 6 after 5 sets back to 5.
    MgErr Send(uint32_t notifier, int32_t value, int32_t* back = nullptr)
    {
        const MgErr err = NotifierSend(nullptr, notifier, &value, &m_types, 0, nullptr);
        if (back)
            *back = value;
        return err;
    }
    // With ignorePrevious set, a notification that is already there doesn't complete the wait,
    // even if this node hasn't seen it. A timeout of -1 sets no limit.
    static MgErr Wait(uint32_t notifier, NotifierNode& node, int32_t ignorePrevious = 0, int32_t timeout = -1)
    {
        return NotifierWait(node.clump, notifier, &node.value, timeout, &node.record, 1, ignorePrevious, &node.seen);
    }

    // Holds the arrays for a wait on several notifiers. The refnums also serve as the keys, so the
    // key in a record directly names the notifier that ended the wait.
    struct Many {
        explicit Many(std::initializer_list<uint32_t> refnums) : m_keys(NewHandleOf<Int32Array>(uint32_t(refnums.size()) + 1))
        {
            (*m_keys)->count = int32_t(refnums.size());
            std::ranges::copy(refnums, (*m_keys)->elements);
        }
        // Also frees the two arrays that the wait calls create through the addresses they get. The
        // casts give the list one element type.
        ~Many()
        {
            for (void* const handle : {static_cast<void*>(m_keys), static_cast<void*>(m_notifications), static_cast<void*>(m_refnums)})
                DSDisposeHandle(handle);
        }
        MgErr Wait(NotifierNode& node, const DSTM* types, int32_t timeout = -1)
        {
            // The elements are signed but refnums are not. The cast restores the bits that the
            // constructor copied in, and so do the casts in tests that compare m_refnums.
            return NotifierWaitMany(node.clump, reinterpret_cast<uint32_t*>((*m_keys)->elements), (*m_keys)->count, timeout, types, 0, &m_notifications,
                                    &node.record, 0, &node.seen, m_keys, &m_refnums);
        }
        Int32ArrayHandle m_keys, m_refnums = nullptr;
        UHandle m_notifications = nullptr;
    };

    DSTM m_types;
    DebugLines m_lines;
    NotifierNode m_a{NewClump()}, m_b{NewClump()};
    std::array<uint32_t, 2> m_notifiers{};
};

}  // namespace

TEST_F(NotifierCallsTest, EverybodyGetsTheNextNotificationOnce)
{
    const uint32_t notifier = m_notifiers[0];
    EXPECT_EQ(Wait(notifier, m_a), kNoErr);
    EXPECT_EQ(Wait(notifier, m_b), kNoErr);
    EXPECT_EQ(Send(notifier, 5), kNoErr);
    EXPECT_TRUE(m_a.TakeOff() && m_b.TakeOff());
    // One send reached both nodes, each with its own 5.
    EXPECT_EQ(m_a.value + m_b.value, 10);
    // Marks 5 as seen by m_a, so its next wait stays pending. For m_b this is left out, and its
    // wait completes at once with the same 5.
    m_a.seen = m_a.record.sequence;
    EXPECT_EQ(Wait(notifier, m_a), kNoErr);
    EXPECT_EQ(Wait(notifier, m_b), kCompletedErr);  // this clump has not seen the value yet
    int32_t back;
    EXPECT_EQ(Send(notifier, 6, &back), kNoErr);
    EXPECT_EQ(back, 5);
    EXPECT_TRUE(m_a.TakeOff());
    EXPECT_EQ(m_a.value, 6);
    // m_b hasn't seen the 6, so without ignorePrevious this wait would complete at once. Instead
    // it runs into its timeout of 0 and ends unsatisfied.
    EXPECT_EQ(Wait(notifier, m_b, 1, 0), kNoErr);  // ignores earlier values
    m_b.WaitUntilWoken();
    EXPECT_TRUE(m_b.TakeOff());
    EXPECT_EQ(m_b.record.unsatisfied, 1);
}

TEST_F(NotifierCallsTest, WithoutMemoryForACopyNobodyHearsAnything)
{
    ASSERT_EQ(m_types.AddEntry({GetStringTD(), 0}), kNoErr);
    Text name, news("news"), heard;
    uint32_t notifier = 0;
    ASSERT_EQ(NotifierObtain(nullptr, &name.handle, &m_types, 1, 1, nullptr, &notifier, nullptr), kNoErr);
    const auto send = [&] { return NotifierSend(nullptr, notifier, &news.handle, &m_types, 1, nullptr); };
    EXPECT_EQ(NotifierWait(m_a.clump, notifier, &heard.handle, -1, &m_a.record, 1, 0, &m_a.seen), kNoErr);
    {
        // The first allocation in this scope fails, so the copy for the waiting node can't be
        // made.
        const FailingAllocation failing(0);
        EXPECT_EQ(send(), kMemErr);
    }
    // The failed send must leave the wait pending and the text in news unchanged, since the second
    // send relies on both.
    EXPECT_FALSE(m_a.IsWoken());
    EXPECT_EQ(send(), kNoErr);
    EXPECT_TRUE(m_a.TakeOff());
    EXPECT_EQ(m_a.record.unsatisfied, 0);
    EXPECT_EQ(heard.Get(), "news");
}

TEST_F(NotifierCallsTest, WithoutMemoryForAllCopiesNobodyHearsAnything)
{
    ASSERT_EQ(m_types.AddEntry({GetStringTD(), 0}), kNoErr);
    Text name, news("news"), heard[2];
    uint32_t notifier = 0;
    ASSERT_EQ(NotifierObtain(nullptr, &name.handle, &m_types, 1, 1, nullptr, &notifier, nullptr), kNoErr);
    EXPECT_EQ(NotifierWait(m_a.clump, notifier, &heard[0].handle, -1, &m_a.record, 1, 0, &m_a.seen), kNoErr);
    EXPECT_EQ(NotifierWait(m_b.clump, notifier, &heard[1].handle, -1, &m_b.record, 1, 0, &m_b.seen), kNoErr);
    // Two waiters need two copies, so memory can run out after the first one. Each attempt must
    // reach both nodes or neither: a single "news" would mean that one clump heard what the other
    // missed.
    ForEachFailingAllocation([&] {
        const bool isSent = !NotifierSend(nullptr, notifier, &news.handle, &m_types, 1, nullptr);
        EXPECT_TRUE(m_a.IsWoken() == isSent && m_b.IsWoken() == isSent);
        EXPECT_EQ(heard[0].Get() + heard[1].Get(), isSent ? "newsnews" : "");
        return isSent;
    });
    EXPECT_TRUE(m_a.TakeOff() && m_b.TakeOff());
}

TEST_F(NotifierCallsTest, NumbersWrapWithoutZero)
{
    *g_NotifierSequenceCounter = ~0u - 1;
    // The counter stands at 4294967294, so the first send gets 4294967295. The next number would
    // be 0, the value of seen in a node that has seen nothing, and is skipped in favour of 1. The
    // second wait also shows that 1 counts as newer than 4294967295, which a plain greater-than
    // would deny.
    for (const uint32_t sequence : {~0u, 1u}) {
        EXPECT_EQ(Send(m_notifiers[0], 1), kNoErr);
        EXPECT_EQ(Wait(m_notifiers[0], m_a), kCompletedErr);
        EXPECT_EQ(m_a.seen, sequence);
    }
}

TEST_F(NotifierCallsTest, ShowsTakesBackAndEnds)
{
    const uint32_t notifier = NewNotifier("n"), second = NewNotifier("n");
    int32_t value = 9, waiting;
    // Nothing has been sent yet. The call still succeeds and replaces the 9 with 0.
    EXPECT_EQ(NotifierStatus(nullptr, notifier, nullptr, &waiting, &m_types, 0, &value, nullptr), kNoErr);
    EXPECT_EQ(value, 0);
    EXPECT_EQ(Send(notifier, 4), kNoErr);
    EXPECT_EQ(NotifierStatus(nullptr, second, nullptr, &waiting, &m_types, 0, &value, nullptr), kNoErr);
    EXPECT_EQ(value, 4);
    // The first cancel takes back the 4. The second finds nothing, which is no error, and gives 0.
    for (const int32_t expected : {4, 0}) {
        EXPECT_EQ(NotifierCancel(nullptr, notifier, &m_types, 0, &value, nullptr), kNoErr);
        EXPECT_EQ(value, expected);
    }
    // The cancelled 4 must not complete this wait, although m_a has seen nothing so far.
    EXPECT_EQ(Wait(notifier, m_a), kNoErr);
    EXPECT_EQ(Send(notifier, 7), kNoErr);
    EXPECT_TRUE(m_a.TakeOff());
    EXPECT_EQ(Wait(second, m_a, 1), kNoErr);
    // The third argument, 1, ends the notifier itself and not just this refnum. The node that
    // waits through the other refnum is therefore invalidated, and that refnum is no longer valid
    // either.
    EXPECT_EQ(NotifierRelease1(nullptr, notifier, 1, &value, &m_types, 0, nullptr, nullptr), kNoErr);
    EXPECT_EQ(value, 7);
    EXPECT_TRUE(m_a.TakeOff());
    EXPECT_EQ(m_a.record.invalidated, 1);
    EXPECT_FALSE(IsNotifierRefNum(nullptr, int32_t(second), 0));
}

TEST_F(NotifierCallsTest, ANodeRemembersWhatItSawOfEach)
{
    // The first wait creates the map. It keeps one sequence number for each notifier, in place of
    // the single number in a node's seen field.
    SeqCountMap* history = nullptr;
    const auto wait = [&](uint32_t notifier) {
        return NotifierWaitWithHist(m_a.clump, notifier, &m_a.value, -1, &m_a.record, 1, 0, &history);
    };
    for (const uint32_t notifier : m_notifiers)
        EXPECT_EQ(Send(notifier, 3), kNoErr);
    for (const uint32_t notifier : m_notifiers)
        EXPECT_EQ(wait(notifier), kCompletedErr);
    EXPECT_EQ(wait(m_notifiers[0]), kNoErr);
    EXPECT_EQ(Send(m_notifiers[0], 4), kNoErr);
    EXPECT_TRUE(m_a.TakeOff());
    // The 4 arrived after the wait call had returned, so its number is entered into the history
    // here.
    SetSeqNumIntoSeqCountMap(m_notifiers[0], m_a.record.sequence, &history);
    // A refnum that is none must not get an entry, so the history still has two.
    EXPECT_EQ(wait(0), kArgErr);
    EXPECT_EQ(history->size(), 2u);
    UninitSeqCountMap(&history);
    EXPECT_EQ(history, nullptr);
}

TEST_F(NotifierCallsTest, ANodeForgetsNotifiersThatHaveGone)
{
    SeqCountMap* history = nullptr;
    for (int i = 0; i < 500; i++) {
        const uint32_t notifier = NewNotifier();
        EXPECT_EQ(Send(notifier, i), kNoErr);
        EXPECT_EQ(NotifierWaitWithHist(m_a.clump, notifier, &m_a.value, -1, &m_a.record, 1, 0, &history), kCompletedErr);
        EXPECT_EQ(m_a.value, i);
        EXPECT_EQ(NotifierRelease1(nullptr, notifier, 0, nullptr, &m_types, 0, nullptr, nullptr), kNoErr);
    }
    // Without removal of released notifiers there would be 500 entries. The limit leaves room for
    // a cleanup that runs only now and then.
    EXPECT_LT(history->size(), 50u);
    UninitSeqCountMap(&history);
}

TEST_F(NotifierCallsTest, WaitsForSeveralAtOnce)
{
    const auto [first, second] = m_notifiers;
    Many many{first, second};
    EXPECT_EQ(Send(second, 8), kNoErr);
    EXPECT_EQ(many.Wait(m_a, &m_types), kCompletedErr);
    // The results list only notifiers that had something new. The first has sent nothing, so there
    // is one element and not two.
    EXPECT_EQ(NumbersIn(many.m_notifications), Numbers{8});
    EXPECT_EQ(NumbersIn(many.m_refnums), Numbers{int32_t(second)});

    EXPECT_EQ(many.Wait(m_a, &m_types), kNoErr);
    EXPECT_EQ(Send(first, 9), kNoErr);
    EXPECT_TRUE(m_a.TakeOff());
    // After a pending wait the result is in the record, and the key tells which notifier it came
    // from.
    EXPECT_EQ(m_a.record.key, first);
    EXPECT_EQ(Send(second, 10), kNoErr);  // the clump is still in this notifier's list
    EXPECT_FALSE(m_a.IsWoken());
    // The wait was already over when 10 was sent, so the late send must not change the result.
    EXPECT_EQ(m_a.record.key, first);

    // Both notifiers draw from one counter. If 9 got number n, then 10 got n + 1, so this marks
    // both as seen and the next wait stays pending until its timeout.
    m_a.seen = m_a.record.sequence + 1;
    EXPECT_EQ(many.Wait(m_a, &m_types, 0), kNoErr);
    m_a.WaitUntilWoken();
    EXPECT_TRUE(m_a.TakeOff());
    // Follows a wait for several once it is over, for each notifier that was waited for. The
    // occurrence identifies the wait. The call must succeed after a timeout too, and must not wake
    // the clump again.
    for (const uint32_t notifier : m_notifiers)
        EXPECT_EQ(NotifierSpecialTimeoutForMultiple(notifier, m_a.record.occurrence), kNoErr);
    EXPECT_FALSE(m_a.IsWoken());
}

TEST_F(NotifierCallsTest, AWaitForSeveralNamesThoseThatAreNone)
{
    Many many{m_notifiers[0], 77}, none{};
    EXPECT_EQ(Send(m_notifiers[0], 8), kNoErr);
    // The first notifier has an 8 ready, but one bad refnum makes the whole call fail. The array
    // then names the bad refnums instead of those with news.
    EXPECT_EQ(many.Wait(m_a, &m_types), kArgErr);
    EXPECT_EQ(NumbersIn(many.m_refnums), Numbers{77});
    EXPECT_EQ(none.Wait(m_a, &m_types), kArgErr);
}

TEST_F(NotifierCallsTest, EventsGetACopyOfTheNotification)
{
    // Static because a member function of a local class can't use automatic variables of the
    // enclosing function.
    static int32_t got;
    static struct : INotifierEvents {
        bool IsWanted() override { return true; }
        void Sent(uint32_t, const TDR&, void* copy, uint32_t) override
        {
            got = *static_cast<int32_t*>(copy);
            // The receiver owns the copy and has to free it.
            DSDisposePtr(copy);
        }
    } events;
    Component<INotifierEvents>::Provide(&events);
    EXPECT_EQ(Send(m_notifiers[0], 12), kNoErr);
    EXPECT_EQ(Send(0, 13), kArgErr);
    // The provider is shared by the whole program, so it is withdrawn before other tests send. The
    // failed send above raised no event, otherwise got would be 13.
    Component<INotifierEvents>::Provide(nullptr);
    EXPECT_EQ(got, 12);
}

TEST_F(NotifierCallsTest, WaitsForSeveralLeaveNothingBehind)
{
    Many many{m_notifiers[0], m_notifiers[1]}, wrong{m_notifiers[0], 77};
    EXPECT_EQ(Send(m_notifiers[0], 8), kNoErr);
    // One round goes through three outcomes: completed at once, timed out and refused.
    const auto wait = [&] {
        // Makes the 8 count as new again. The first wait then marks it as seen, which lets the
        // second one run into its timeout.
        m_a.seen = 0;
        EXPECT_EQ(many.Wait(m_a, &m_types), kCompletedErr);
        EXPECT_EQ(many.Wait(m_a, &m_types, 0), kNoErr);
        m_a.WaitUntilWoken();
        EXPECT_TRUE(m_a.TakeOff());
        EXPECT_EQ(wrong.Wait(m_a, &m_types), kArgErr);
    };
    // The first round creates the result arrays, which many keeps and reuses. Run after the check
    // began, it would make them look like leaks.
    wait();
    const LeakCheck leaks(0);
    for (int32_t i = 0; i < 20; i++)
        wait();
}
