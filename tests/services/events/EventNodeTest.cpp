#include "services/events/EventNode.h"
#include "EventsTest.h"
#include "services/events/FiredEvent.h"
#include "support/ClumpSpace.h"
#include "support/EngineThread.h"
#include <barrier>
#include <deque>

namespace {

class EventNodeTest : public EventsTest {
protected:
    EventNodeTest()
    {
        m_node.cases = reinterpret_cast<EventCases**>(DSNewHClr(sizeof(EventCases) + 2 * sizeof(EventCase)));
        (*m_node.cases)->count = 2;
        (*m_node.cases)->Cases()[0] = {.result = 1, .ofCode = {}, .source = kPanelEvents, .type = kTimeoutEvent, .flags = 1, .panelItem = 0, .ofCodeToo = 0, .key = 0};
        (*m_node.cases)->Cases()[1] = {.result = 2, .ofCode = {}, .source = kUserEvents, .type = kValueEvent, .flags = 0, .panelItem = 0, .ofCodeToo = 0, .key = 5};
        EXPECT_EQ(EventNodeRTInit(nullptr, &m_node, &m_queue, nullptr, 1), kNoErr);
    }
    ~EventNodeTest()
    {
        EXPECT_EQ(EventNodeRTInit(nullptr, &m_node, &m_queue, &m_inHand, 0), kNoErr);
        EXPECT_EQ(m_queue | m_inHand, 0u);
        DSDisposeHandle(m_node.cases);
        DeallocOccur(m_node.occurrence);
    }
    int32_t Take(uint32_t queue, uint32_t key, uint32_t timer = 0) { return GetEventRTData(nullptr, &m_node, queue, &m_data, key, timer); }
    MgErr Done(uint32_t queue, QElement** waiting = nullptr) { return EventNodeDoneProcessing(queue, &m_node, 0, 0, 0, waiting, 0, 0); }

    EventNodeRec m_node{AllocOccur(), nullptr, {}, nullptr, nullptr};
    uint32_t m_queue = 0, m_inHand = 0;
    void* m_data = nullptr;
};

}  // namespace

TEST_F(EventNodeTest, FindsTheCaseOfAnEvent)
{
    const uint32_t event = NewEvent(), timer = AllocOccurHdlr(m_node.occurrence, [](void*) {}, nullptr);
    Registration registration;
    ASSERT_EQ(Register(registration, &event), kNoErr);
    EXPECT_EQ(Take(m_queue, 0, timer), kNoEventYetErr);
    EXPECT_EQ(Take(m_queue, 0), 1) << "without a timer the node must time out at once";
    ASSERT_EQ(Post(event, 7), kNoErr);
    ASSERT_EQ(UserEventDestroy(nullptr, event), kNoErr);
    EXPECT_EQ(Take(registration.Queue(), 5), 2);
    ASSERT_TRUE(m_data);
    EXPECT_EQ(*static_cast<int32_t*>(static_cast<UserEventFiredD*>(m_data)->value), 7);
    EXPECT_EQ(Done(registration.Queue()), kNoErr);
    EXPECT_EQ(TakeAll(registration.Queue()), Values());
    DeallocOccurHdlr(timer);
}

TEST_F(EventNodeTest, GivesOutWhatNoCaseHandles)
{
    const DebugLines lines;
    const uint32_t event = NewEvent();
    Registration registration;
    ASSERT_EQ(Register(registration, &event), kNoErr);
    ASSERT_EQ(Post(event, 7), kNoErr);
    EXPECT_EQ(Take(registration.Queue(), 6), kNoEventYetErr);
    EXPECT_TRUE(m_data);
    m_inHand = registration.Queue();  // the queue is released when the node ends
    EXPECT_EQ(EventNodeRTInit(nullptr, &m_node, &m_queue, &m_inHand, 0), kNoErr);
    EXPECT_EQ(TakeAll(registration.Queue()), Values());
}

TEST_F(EventNodeTest, ServesTheOldestEventFirst)
{
    const uint32_t events[] = {NewEvent(), NewEvent()};
    Registration first, second, none;
    ASSERT_EQ(Register(first, &events[0]) | Register(second, &events[1]), kNoErr);
    const uint32_t refnums[] = {none.refnum, 12345, first.refnum, second.refnum};
    const auto pending = [&](uint32_t* from) {
        DynEventRegHandle info;
        uint32_t type;
        EventSource source;
        uint32_t flags, ref;
        *from = m_queue;
        const int32_t winner = GetPendingEventRTInfo(from, 4, refnums, &info, &type, &source, &flags, &ref);
        EXPECT_EQ(info != nullptr, winner != 0);
        EXPECT_EQ(type, winner ? kValueEvent : 0);
        return winner;
    };
    uint32_t from;
    EXPECT_EQ(pending(&from), 0);
    EXPECT_EQ(from, m_queue);
    ASSERT_EQ(Post(events[1], 1), kNoErr);
    ThSleep(3);  // so that the second event has a later time
    ASSERT_EQ(Post(events[0], 2), kNoErr);
    EXPECT_EQ(pending(&from), 4);
    EXPECT_EQ(from, second.Queue());
    TakeAll(from);
    EXPECT_EQ(pending(&from), 3);
}

TEST_F(EventNodeTest, WakesTheClumpThatWaitsForItsTurn)
{
    const DebugLines lines;
    ClumpSpace<int, 1> space{kUISystem};
    QElement* waiting = &space.clumps[0];
    EXPECT_EQ(Done(m_queue, &waiting), kNoErr);
    EXPECT_EQ(waiting, nullptr);
    EXPECT_TRUE(RemESystemRunQ(GetESystem(kUISystem), &space.clumps[0]));
}

TEST_F(EventNodeTest, RefusesWhatIsNoNode)
{
    EventNodeRec noCases = m_node, noOccurrence = m_node;
    noCases.cases = nullptr;
    noOccurrence.occurrence = 0;
    uint32_t queue = 0;
    for (const EventNodeRec* node : {static_cast<const EventNodeRec*>(nullptr), static_cast<const EventNodeRec*>(&noCases), static_cast<const EventNodeRec*>(&noOccurrence)})
        EXPECT_EQ(EventNodeRTInit(nullptr, node, &queue, nullptr, 1), kArgErr);
    EXPECT_EQ(GetEventRTData(nullptr, nullptr, m_queue, &m_data, 0, 0), kNoEventNodeErr);
    EXPECT_EQ(GetEventRTData(nullptr, &noCases, m_queue, &m_data, 0, 0), kNoEventNodeErr);
    EXPECT_EQ(GetEventRTData(nullptr, &m_node, m_queue, nullptr, 0, 0), kNoEventNodeErr);
    (*m_node.cases)->count = 1 << 30;  // claims more cases than the node has
    EXPECT_EQ(Take(m_queue, 99), kNoEventYetErr);
}

TEST_F(EventNodeTest, OnlyOneThreadWakesTheClump)
{
    constexpr int32_t kThreads = 4, kRounds = 500;
    const DebugLines lines;
    ClumpSpace<int, 1> space{kUISystem};
    QElement* waiting = nullptr;
    std::barrier together(kThreads);
    std::atomic<int32_t> wrong = 0;
    const auto wake = [&](int32_t index) {
        for (int32_t round = 0; round < kRounds; round++) {
            if (!index)
                waiting = &space.clumps[0];
            together.arrive_and_wait();
            (void)EventNodeDoneProcessing(0, &m_node, 0, 0, 0, &waiting, 0, 0);
            together.arrive_and_wait();
            if (!index)
                wrong += !RemESystemRunQ(GetESystem(kUISystem), &space.clumps[0]) || RemESystemRunQ(GetESystem(kUISystem), &space.clumps[0]);
        }
    };
    {
        std::deque<EngineThread> threads;
        for (int32_t i = 0; i < kThreads; i++)
            threads.emplace_back([&, i] { wake(i); });
    }
    EXPECT_EQ(wrong, 0);
}
