#include "EventsTest.h"
#include "core/JQExcept.h"
#include "services/queues/QueuesAndNotifiersService.h"
#include "support/EngineThread.h"
#include "support/FailingMemory.h"
#include "support/LeakCheck.h"
#include "support/Sequences.h"
#include "support/Texts.h"
#include <deque>
#include <optional>
#include <random>

TEST_F(EventsTest, EveryRegistrationGetsItsOwnCopy)
{
    const uint32_t event = NewEvent();
    EXPECT_EQ(Post(event, 1), kNoErr) << "sending an event that has no registrations failed";
    Registration first, second;
    ASSERT_EQ(Register(first, &event), kNoErr);
    ASSERT_EQ(Register(second, &event), kNoErr);
    int32_t value = 5;
    EXPECT_EQ(UserEventPost(nullptr, event, &m_types, kNumber, &value, nullptr), kNoErr);
    value = 6;
    EXPECT_EQ(PostJQUserEvent(event, &value), kNoErr);
    value = 7;
    EXPECT_EQ(UserEventDestroy(nullptr, event), kNoErr);
    EXPECT_EQ(Post(event, 8), kArgErr);
    EXPECT_EQ(UserEventDestroy(nullptr, event), kArgErr);
    EXPECT_EQ(TakeAll(first.Queue()), (Values{5, 6}));
    EXPECT_EQ(TakeAll(second.Queue()), (Values{5, 6})) << "values that were sent must remain after the event is destroyed";
}

TEST_F(EventsTest, ValuesAreOfTheEventsType)
{
    const uint32_t event = NewEvent(kText);
    Registration registration;
    ASSERT_EQ(Register(registration, &event), kNoErr);
    EXPECT_NE(Post(event, 5), kNoErr) << "a number was accepted for an event with a text";
    EXPECT_TRUE(gEventOracle.Peek(registration.Queue()).IsNone());
    EXPECT_EQ(UserEventPost(nullptr, event, &m_types, kText, nullptr, nullptr), kArgErr);
    const uint32_t number = NewEvent();
    ASSERT_EQ(Register(registration, &number), kNoErr);
    const int16_t narrow = -3;
    uint32_t index;
    ASSERT_EQ(m_types.AddEntry(TypeMapEntry(GetiW(), 0), &index), kNoErr);
    EXPECT_EQ(UserEventPost(nullptr, number, &m_types, int32_t(index), &narrow, nullptr), kNoErr);
    EXPECT_EQ(TakeAll(registration.Queue()), Values{-3});
}

TEST_F(EventsTest, TypesSayWhereTheRefnumsAre)
{
    const uint32_t events[] = {NewEvent(), NewEvent()};
    Registration registration;
    const auto sent = [&] {
        EXPECT_EQ(Post(events[0], 1) | Post(events[1], 2), kNoErr);
        return TakeAll(registration.Queue());
    };
    ASSERT_EQ(Register(registration, &events[1]), kNoErr);
    EXPECT_EQ(sent(), Values{2});
    ASSERT_EQ(Register(registration, events, kTwoRefs), kNoErr);
    EXPECT_EQ(sent(), (Values{1, 2}));

    UHandle array = nullptr;
    EXPECT_EQ(Register(registration, &array, kRefs), kNoErr) << "an empty array was refused";
    EXPECT_EQ(sent(), Values());
    const uint32_t list[] = {2, events[0], events[1]};
    ASSERT_EQ(DSCopyBlockToHandle(&array, list, sizeof list), kNoErr);
    EXPECT_EQ(Register(registration, &array, kRefs), kNoErr);
    DSDisposeHandle(array);
    EXPECT_EQ(sent(), (Values{1, 2})) << "the registration must keep a copy of the array";

    const DebugLines lines;
    array = nullptr;
    EXPECT_EQ(Register(registration, &array, kTableOfRefs), kArgErr);
    EXPECT_EQ(sent(), Values()) << "the registration still receives events that it no longer includes";
    EXPECT_EQ(Register(registration, &events[0], kNumber), kArgErr);
    EXPECT_EQ(Register(registration, nullptr), kMemErr);
}

TEST_F(EventsTest, EntriesChangeTogetherOrStay)
{
    const uint32_t events[] = {NewEvent(), NewEvent(), NewEvent()};
    Registration registration(2);
    DynEventEntry* const entries = (*registration.info)->Entries();
    (void)Register(registration, &events[0], kRef, 0);
    ASSERT_EQ(Register(registration, &events[1], kRef, 1), kNoErr);
    entries[0].refType = 0;  // the program leaves this entry unchanged
    entries[0].formerRefs = entries[0].refs;
    ASSERT_EQ(Register(registration, &events[2], kRef, 1), kNoErr);
    for (int32_t i = 0; i < 3; i++)
        EXPECT_EQ(Post(events[i], i), kNoErr);
    EXPECT_EQ(TakeAll(registration.Queue()), (Values{0, 2}));
    EXPECT_EQ(DynEventRegister(nullptr, registration.refnum, registration.info, 0, 0), kNoErr);
    EXPECT_EQ(Post(events[0], 9), kNoErr);
    EXPECT_EQ(TakeAll(registration.Queue()), Values());
}

TEST_F(EventsTest, RegistrationsKeepTheirShape)
{
    Registration registration(2);
    uint32_t refnum = registration.refnum;
    EXPECT_EQ(DynEventAllocRegInfo(2, 0, &refnum), registration.info);
    EXPECT_EQ(DynEventAllocRegInfo(3, 0, &refnum), nullptr);
    EXPECT_EQ(refnum, registration.refnum);
    for (const int32_t count : {-1, INT32_MAX, 1 << 26})
        EXPECT_EQ(DynEventAllocRegInfo(count, 0, &(refnum = 0)), nullptr) << count;
    EXPECT_EQ(DynEventAllocRegInfo(1, 0, nullptr), nullptr);
    EXPECT_EQ(DynEventRegister(nullptr, registration.refnum, nullptr, 1, 0), kBadObjRefErr);
    const uint32_t gone = registration.refnum;
    EXPECT_EQ(DynEventFreeRegInfo(nullptr, gone, 0, 0, 0), kNoErr);
    EXPECT_EQ(DynEventFreeRegInfo(nullptr, gone, 0, 0, 0), kArgErr);
    EXPECT_EQ(DynEventRegister(nullptr, gone, registration.info, 1, 0), kBadObjRefErr);
}

TEST_F(EventsTest, NotificationsAreEventsToo)
{
    ASSERT_EQ(GetQueuesAndNotifiersService()->Init(), kNoErr);
    Component<INotifierEvents>::Provide(GetNotifierEvents());
    uint32_t notifier = 0;
    uint8_t isNew = 0;
    ASSERT_EQ(NotifierObtain(nullptr, nullptr, &m_types, kNumber, 1, &isNew, &notifier, nullptr), kNoErr);
    Registration registration;
    DynEventEntry& entry = (*registration.info)->Entries()[0];
    entry = {.eventCode = kValueEvent, .eventSource = kNotifierEvents, .map = &m_types, .refType = kRef, .refs = &notifier};
    for (const int32_t registers : {1, 0}) {
        EXPECT_EQ(DynEventRegister(nullptr, registration.refnum, registration.info, registers, 0), kNoErr);
        int32_t value = 5 + registers;
        EXPECT_EQ(NotifierSend(nullptr, notifier, &value, &m_types, kNumber, nullptr), kNoErr);
        EXPECT_EQ(TakeAll(registration.Queue()), registers ? Values{6} : Values());
    }
    Component<INotifierEvents>::Provide(nullptr);
    EXPECT_EQ(GetQueuesAndNotifiersService()->Uninit(), kNoErr);
}

struct SourceCase {
    uint32_t flags, ref;
    MgErr err;
};
TEST_F(EventsTest, PanelsHaveNoEventsHere)
{
    const DebugLines lines;
    Registration registration;
    for (const SourceCase& c : {SourceCase{1, ~0u, 0}, {1, 77, 1025}, {2, ~0u, 1001}, {2, 77, 1026}, {4, 77, 1043}}) {
        DynEventEntry& entry = (*registration.info)->Entries()[0];
        entry = {.eventCode = 2, .eventSource = kPanelEvents, .eventFlags = c.flags, .map = &m_types, .refType = kRef, .refs = &c.ref, .parameterType = -1};
        EXPECT_EQ(DynEventRegister(nullptr, registration.refnum, registration.info, 1, 0), c.err) << c.flags << ' ' << c.ref;
    }
}

// The sender gets an error if and only if the event reaches no queue.
TEST_F(EventsTest, WithoutMemoryAnEventReachesNobody)
{
    const uint32_t event = NewEvent();
    const Registration first, second;
    ASSERT_EQ(Register(first, &event) | Register(second, &event), kNoErr);
    const int32_t number = 5;
    bool wasHit = true;
    for (int32_t after = 0; wasHit; after++) {
        MgErr err;
        {
            const FailingAllocation noMemory(after);
            err = PostJQUserEvent(event, &number);
            wasHit = FailingAllocation::HasFailed();
        }
        EXPECT_EQ(err, wasHit ? kMemErr : kNoErr) << after;
        for (const Registration* const each : {&first, &second})
            EXPECT_EQ(TakeAll(each->Queue()), err ? Values() : Values{number}) << after;
    }
}

// If the registration weren't ended, the next one with its number would get events that it never asked for.
TEST_F(EventsTest, ARegistrationEndsWithoutMemory)
{
    const uint32_t event = NewEvent();
    bool wasHit = true;
    for (int32_t after = 0; wasHit; after++) {
        std::optional<Registration> ending(std::in_place);
        ASSERT_EQ(Register(*ending, &event), kNoErr);
        {
            const FailingAllocation noMemory(after);
            ending.reset();
            wasHit = FailingAllocation::HasFailed();
        }
        EXPECT_FALSE(gEventOracle.ShouldGenerateEvent({kUserEvents, kValueEvent, 0})) << after;
    }
}

// An event structure whose queues can't be observed for lack of memory would never be woken. So it is woken at once, and asks again.
TEST_F(EventsTest, QueuesThatAreNotObservedForWantOfMemoryAreObservedLater)
{
    const uint32_t event = NewEvent(), occurrence = AllocOccur();
    const Registration one, other;
    ASSERT_EQ(Register(one, &event), kNoErr);
    ASSERT_EQ(Register(other, &event), kNoErr);
    const uint32_t current[] = {one.refnum, other.refnum, one.refnum};
    std::atomic<bool> isWoken;
    const uint32_t waiter = AllocOccurHdlr(occurrence, [](void* woken) { *static_cast<std::atomic<bool>*>(woken) = true; }, &isWoken);
    ForEachFailingAllocation([&] {
        uint32_t observed[] = {0, 0, 0};
        isWoken = false;
        EXPECT_EQ(OnOccurrence(waiter, 1), kNoErr);
        const MgErr err = DynEventCheckRegInfo(3, current, observed, occurrence);
        EXPECT_EQ(err != kNoErr, !std::ranges::equal(current, observed));
        while (err && !isWoken)
            ProcessThreadOccurrences();
        EXPECT_EQ(err ? DynEventCheckRegInfo(3, current, observed, occurrence) : err, kNoErr);
        EXPECT_TRUE(std::ranges::equal(current, observed));
        for (const Registration* const each : {&one, &other}) {
            EXPECT_EQ(gEventOracle.ObserveQueue(each->Queue(), occurrence), kArgErr) << "a queue that is already observed was observed again";
            EXPECT_EQ(gEventOracle.UnobserveQueue(each->Queue(), occurrence), kNoErr);
        }
        return !err;
    });
    EXPECT_EQ(DeallocOccurHdlr(waiter), kNoErr);
    EXPECT_EQ(DeallocOccur(occurrence), kNoErr);
}

// Some threads send events, while others register, unregister and end their registrations.
TEST_F(EventsTest, NothingIsLeftOfRegistrationsThatComeAndGo)
{
    constexpr int kThreads = 8;
    std::atomic<uint32_t> events[4];
    for (auto& event : events)
        event = NewEvent(kText);
    const std::string big(20000, 'x');
    LStrHandle text = nullptr;
    ASSERT_EQ(LStrFromPtr(&text, int32_t(big.size()), big.data()), kNoErr);
    const LeakCheck leaks;
    std::atomic<int> wrong = 0, received = 0;
    {
        std::deque<EngineThread> threads;
        for (int i = 0; i < kThreads; i++)
            threads.emplace_back([&, i] {
                std::mt19937 random(uint32_t(i) + 1);
                Registration own;
                for (Rounds rounds(400); rounds.GoOn();) {
                    const uint32_t event = events[random() % 4];
                    const MgErr err = UserEventPost(nullptr, event, &m_types, kText, &text, nullptr);
                    wrong += err != kNoErr && err != kArgErr;  // the event may have been destroyed already
                    uint32_t ref = 0;
                    switch (random() % 8) {
                    case 0: wrong += Register(own, &event) != kNoErr; break;
                    case 1: (void)DynEventRegister(nullptr, own.refnum, own.info, 0, 0); break;
                    case 2: {
                        Registration other;
                        wrong += Register(other, &event) != kNoErr;
                        break;
                    }
                    case 3:
                        if (random() % 16 == 0)
                            (void)UserEventDestroy(nullptr, events[random() % 4].exchange(NewEvent(kText)));  // another thread may just have destroyed it
                        break;
                    default:
                        while (AbstractEvent* const next = gEventOracle.GetEventData(own.Queue(), &ref)) {
                            wrong += LHStrLen(*static_cast<LStrHandle*>(next->Value())) != int32_t(big.size());
                            gEventOracle.DecrementHandlers(own.Queue());
                            received++;
                        }
                    }
                }
            });
    }
    EXPECT_EQ(wrong, 0);
    EXPECT_GT(received, 0);
    EXPECT_FALSE(gEventOracle.ShouldGenerateEvent({kUserEvents, kValueEvent, 0}));
    DSDisposeHandle(text);
}

TEST_F(EventsTest, AHundredThousandTextsAreReleasedWithTheirEvents)
{
    const uint32_t event = NewEvent(kText);
    const Registration own;
    ASSERT_EQ(Register(own, &event), kNoErr);
    LText text("something happened");
    const LeakCheck leaks(0);
    for (int32_t i = 0; i < 100000; i++) {
        ASSERT_EQ(UserEventPost(nullptr, event, &m_types, kText, &text.h, nullptr), kNoErr);
        uint32_t ref;
        AbstractEvent* const got = gEventOracle.GetEventData(own.Queue(), &ref);
        ASSERT_TRUE(got);
        ASSERT_EQ(LHStrLen(*static_cast<LStrHandle*>(got->Value())), LHStrLen(text.h));
        gEventOracle.DecrementHandlers(own.Queue());
    }
}
