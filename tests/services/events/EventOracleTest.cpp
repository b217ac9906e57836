#include "EventsTest.h"
#include "services/events/EventTypes.h"

namespace {

constexpr EventKind kKind = {kUserEvents, kValueEvent, 0};

class EventOracleTest : public EventsTest {
protected:
    uint32_t NewQueue(uint32_t occurrence = 0)
    {
        uint32_t queue = 0;
        EXPECT_EQ(gEventOracle.CreateQueueObject(&queue, occurrence), kNoErr);
        return queue;
    }
    // Fires an event as if it came from the object of that number.
    static bool Fire(uint32_t ref, uint32_t type = kValueEvent, int32_t startAfter = -1)
    {
        GenClassEventD data;
        data.m_eSource = kUserEvents;
        data.m_eType = type;
        data.m_ref = ref;
        return gEventOracle.OccurEvent(new GenClassEventFiredEvent(data), startAfter);
    }
    static int32_t Count(uint32_t queue)
    {
        int32_t count = 0;
        for (uint32_t ref; gEventOracle.GetEventData(queue, &ref); count++)
            gEventOracle.DecrementHandlers(queue);
        return count;
    }
};

}  // namespace

TEST_F(EventOracleTest, NumbersOfQueuesAreUsedAgainOnceNobodyHandlesTheirEvents)
{
    const DebugLines lines;
    const uint32_t first = NewQueue(), second = NewQueue();
    EXPECT_EQ(first, 1u);
    ASSERT_EQ(gEventOracle.RegisterForEvent(kKind, {first, 7}), kNoErr);
    EXPECT_TRUE(Fire(7) && Fire(7));
    uint32_t ref = 0;
    AbstractEvent* const event = gEventOracle.GetEventData(first, &ref);
    ASSERT_TRUE(event);
    EXPECT_EQ(gEventOracle.DestroyQueueObject(first, 1), kNoErr);
    EXPECT_EQ(event->Data().m_ref, 7u) << "the event's data were deleted while its handler uses them";
    EXPECT_FALSE(Fire(7));
    EXPECT_EQ(NewQueue(), 3u);
    EXPECT_EQ(gEventOracle.DecrementHandlers(first), 0);
    EXPECT_EQ(gEventOracle.DestroyQueueObject(first, 1), kArgErr);
    EXPECT_EQ(NewQueue(), first);
    EXPECT_EQ(Count(first), 0);
    EXPECT_EQ(gEventOracle.DestroyQueueObject(second, 0), kNoErr);
    EXPECT_EQ(NewQueue(), second);
    for (const uint32_t none : {0u, 99u, ~0u}) {
        EXPECT_EQ(gEventOracle.RegisterForEvent(kKind, {none, 7}), kArgErr);
        EXPECT_EQ(gEventOracle.ObserveQueue(none, 1), kArgErr);
        EXPECT_EQ(gEventOracle.DestroyQueueObject(none, 1), kArgErr);
        EXPECT_TRUE(gEventOracle.Peek(none).IsNone());
    }
}

TEST_F(EventOracleTest, OneRegistrationOfAKindIsEnough)
{
    const uint32_t queue = NewQueue();
    for (int32_t i = 0; i < 2; i++)
        ASSERT_EQ(gEventOracle.RegisterForEvent(kKind, {queue, 7}), kNoErr);
    EXPECT_TRUE(gEventOracle.ShouldGenerateEvent(kKind, 7));
    EXPECT_FALSE(gEventOracle.ShouldGenerateEvent(kKind, 8));
    EXPECT_TRUE(Fire(7));
    EXPECT_EQ(Count(queue), 1);
    EXPECT_EQ(gEventOracle.UnregisterForEvent(kKind, queue, 7), kNoErr);
    EXPECT_FALSE(gEventOracle.ShouldGenerateEvent(kKind));
}

TEST_F(EventOracleTest, SomeEventsGoToTheFirstOrToThoseBehindIt)
{
    constexpr uint32_t kForOne = 0x80000001;
    const uint32_t queues[] = {NewQueue(), NewQueue(), NewQueue()};
    for (const uint32_t queue : queues)
        for (const uint32_t type : {kValueEvent, kForOne})
            ASSERT_EQ(gEventOracle.RegisterForEvent({kUserEvents, type, 0}, {queue, 7}), kNoErr);
    EXPECT_TRUE(Fire(7, kForOne));
    EXPECT_TRUE(Fire(7, kValueEvent, int32_t(queues[1])));
    EXPECT_FALSE(Fire(7, kValueEvent, int32_t(queues[2])));
    EXPECT_FALSE(Fire(7, kValueEvent, 99));
    EXPECT_EQ(Count(queues[0]), 1);
    EXPECT_EQ(Count(queues[1]), 0);
    EXPECT_EQ(Count(queues[2]), 1);
}

TEST_F(EventOracleTest, ObserversHearOfWhatIsThereAlready)
{
    int32_t calls = 0;
    const uint32_t queue = NewQueue(), occurrence = AllocOccur();
    const uint32_t handler = AllocOccurHdlrStrict(occurrence, [](void* count) { ++*static_cast<int32_t*>(count); }, &calls);
    ASSERT_EQ(gEventOracle.RegisterForEvent(kKind, {queue, 7}), kNoErr);
    EXPECT_TRUE(Fire(7) && Fire(7) && Fire(7));
    ASSERT_EQ(gEventOracle.ObserveQueue(queue, occurrence), kNoErr);
    for (int32_t i = 0; i < 5; i++)
        EXPECT_EQ(OnOccurrence(handler, 0), kNoErr);
    ProcessThreadOccurrences();
    EXPECT_EQ(calls, 3);
    const DebugLines lines;
    EXPECT_EQ(gEventOracle.ObserveQueue(queue, occurrence), kArgErr);
    EXPECT_EQ(gEventOracle.UnobserveQueue(queue, occurrence), kNoErr);
    EXPECT_TRUE(Fire(7));
    EXPECT_EQ(DeallocOccurHdlr(handler), kNoErr);
    EXPECT_EQ(calls, 3);
    EXPECT_EQ(DeallocOccur(occurrence), kNoErr);
}

TEST(EventTypes, HaveTheirPlaceInTheEnumeration)
{
    DebugLines lines;
    uint32_t ordinal = 99;
    for (const auto& [code, place] : {std::pair{2u, 59u}, {76u, 4u}, {0x4000001Au, 2u}, {63u, 0u}}) {
        EventToEventTypeEnum(code, &ordinal);
        EXPECT_EQ(ordinal, place) << code;
    }
    EXPECT_TRUE(lines.Take().empty());
    EventToEventTypeEnum(77, &ordinal);
    EXPECT_EQ(ordinal, 0u);
    EXPECT_EQ(lines.Take(), (std::vector<DebugLine>{{kDWarn, "Event out of range 0x0000004d"}}));
}
