// Registrations whose programs change, exchange or repeat what they ask for.
#include "EventsTest.h"
#include "objects/RefObject.h"
#include <tuple>

namespace {

// The tests fill in the two entries of one registration, call Renew, then post to both events and
// see which values reach the registration's queue.
class RegistrationChanges : public EventsTest {
protected:
    // Passes the same refnum and entries each time, so DynEventRegister has to work out what has
    // changed since the last call. With registers = 0 it ends the registration, but the refnum can
    // still be renewed afterwards.
    MgErr Renew(int32_t registers = 1) { return DynEventRegister(nullptr, m_registration.refnum, m_registration.info, registers, 0); }
    DynEventEntry& Entry(int32_t index) { return (*m_registration.info)->Entries()[index]; }
    // The entry gets only the pointer, so the refnum behind it must live until Renew has run.
    DynEventEntry Wanted(const uint32_t* ref) const
    {
        return {.eventCode = kValueEvent, .eventSource = kUserEvents, .map = &m_types, .refType = kRef, .refs = ref, .parameterType = -1};
    }
    // Posts 1 to the first event and 2 to the second, so a value tells which event was heard,
    // whichever entry asked for it.
    Values Received()
    {
        EXPECT_EQ(Post(m_events[0], 1) | Post(m_events[1], 2), kNoErr);
        return TakeAll(m_registration.Queue());
    }

    const uint32_t m_events[2] = {NewEvent(), NewEvent()};
    Registration m_registration{2};
};

}  // namespace

TEST_F(RegistrationChanges, WhatEndedCanBeginAgainAsItWas)
{
    Entry(0) = Wanted(&m_events[0]);
    Entry(0).name = "a name that is too long to stand in the string itself";
    Entry(1) = Wanted(&m_events[1]);
    ASSERT_EQ(Renew(), kNoErr);
    EXPECT_EQ(Renew(0), kNoErr);
    // Posting still succeeds after the registration has ended; the values just don't reach the
    // queue.
    EXPECT_EQ(Received(), Values());
    EXPECT_EQ(Renew(), kNoErr);
    EXPECT_EQ(Received(), (Values{1, 2}));
    EXPECT_STREQ(Entry(0).name, "a name that is too long to stand in the string itself");
}

TEST_F(RegistrationChanges, EntriesCanExchangeOrShareTheirEvents)
{
    Entry(0) = Wanted(&m_events[0]);
    Entry(1) = Wanted(&m_events[1]);
    ASSERT_EQ(Renew(), kNoErr);
    // Each entry gives up the event that the other one takes in the same call. If a former event
    // were dropped after the other entry had registered it, that event would be lost.
    Entry(0) = Wanted(&m_events[1]);
    Entry(1) = Wanted(&m_events[0]);
    ASSERT_EQ(Renew(), kNoErr);
    EXPECT_EQ(Received(), (Values{1, 2}));

    Entry(0) = Wanted(&m_events[0]);
    ASSERT_EQ(Renew(), kNoErr);
    EXPECT_EQ(Received(), Values{1}) << "both entries have the same event, so no other may be received";
    Entry(0) = Wanted(&m_events[1]);
    // Entry 1 still has event 0, which entry 0 gives up in this call. The event must stay
    // registered for entry 1, or the 1 would be missing below.
    Entry(1).refType = 0;  // stays unchanged
    Entry(1).formerRefs = Entry(1).refs;
    ASSERT_EQ(Renew(), kNoErr);
    EXPECT_EQ(Received(), (Values{1, 2}));
}

TEST_F(RegistrationChanges, AnErrorLeavesTheEntriesBeforeIt)
{
    const DebugLines lines;
    Entry(0) = Wanted(&m_events[0]);
    Entry(1) = Wanted(&m_events[1]);
    // Entry 0 is registered before entry 1 fails, and that isn't undone: the 1 arrives and the 2
    // doesn't.
    Entry(1).refType = kNumber;
    EXPECT_EQ(Renew(), kArgErr);
    EXPECT_EQ(Received(), Values{1});
}

TEST_F(RegistrationChanges, OnlyEventsThatAreWantedNeedAUnit)
{
    const UHandle none = nullptr;
    Entry(0) = Wanted(&m_events[0]);
    Entry(0).callback = 77;
    EXPECT_EQ(Renew(), kBadKQRefErr) << "a callback for a missing unit was accepted";
    Entry(0).refs = &m_events[0];
    Entry(0).parameterType = kNumber;
    // Callback 77 is still set here, but the wrong parameter type is reported first.
    EXPECT_EQ(Renew(), kMemErr) << "a callback without its parameter was accepted";
    Entry(0) = Wanted(&m_events[0]);
    Entry(0).flags = kCallsUnit;
    EXPECT_EQ(Renew(), kBadKQRefErr);
    // The null handle is an empty list of refnums, so the entry asks for no event, and kCallsUnit
    // has no unit to miss.
    Entry(0) = {.eventCode = kValueEvent, .eventSource = kUserEvents, .flags = kCallsUnit, .map = &m_types, .refType = kRefs, .refs = &none, .parameterType = -1};
    EXPECT_EQ(Renew(), kNoErr);
}

TEST_F(RegistrationChanges, EventsNeedNoValue)
{
    const uint32_t signal = NewEvent(kVoid);
    Entry(0) = Wanted(&signal);
    ASSERT_EQ(Renew(), kNoErr);
    EXPECT_EQ(UserEventPost(nullptr, signal, &m_types, kVoid, nullptr, nullptr), kNoErr);
    EXPECT_EQ(PostJQUserEvent(signal, nullptr), kNoErr);
    uint32_t ref = 0;
    for (int32_t i = 0; i < 2; i++) {
        EXPECT_TRUE(gEventOracle.GetEventData(m_registration.Queue(), &ref));
        EXPECT_EQ(gEventOracle.DecrementHandlers(m_registration.Queue()), 0);
    }
}

TEST_F(RegistrationChanges, NumbersThatAreNoSessionsHarmNothing)
{
    RefObject session(kRefObjUserDefined);
    for (const uint32_t ref : {0u, 1u, 0xDEADBEECu, ~0u}) {
        Entry(0) = Wanted(&ref);
        Entry(0).eventSource = 20;
        ASSERT_EQ(Renew(), kNoErr);
        const ThMutexHolder hold(gRefObjMutex);
        RefObject* object = &session;
        EXPECT_FALSE(gEventOracle.ShouldGenerateEvent({EventSource(20), kValueEvent, 0}, &object));
        EXPECT_TRUE(GetUDRefnumEvents(&session).empty());
        UnregisterUDRefnumEvents(&session);
        EXPECT_EQ(gEventOracle.FlushPendingUDRefnumEvents(&session), kNoErr);
    }
}

// An event structure may get its registrations in another order, or one of them twice. It still has to be woken for each of them.
TEST_F(RegistrationChanges, EventStructuresHearOfAllTheirRegistrations)
{
    Registration other;
    Entry(0) = Wanted(&m_events[0]);
    ASSERT_EQ(Renew() | Register(other, &m_events[1]), kNoErr);
    const uint32_t a = m_registration.refnum, b = other.refnum, occurrence = AllocOccur();
    int32_t calls = 0;
    const uint32_t handler = AllocOccurHdlrStrict(occurrence, [](void* count) { ++*static_cast<int32_t*>(count); }, &calls);
    // Carries the refnums of one round into the next call, so each case also tests the change from
    // the case before it: {b, a} comes once after {a, b} and once after {b, b}.
    uint32_t observed[2] = {};
    for (const auto& [first, second, heard] : {std::tuple{a, b, 2}, {b, a, 2}, {b, b, 1}, {b, a, 2}, {a, a, 1}, {a, 0u, 1}, {0u, b, 1}, {0u, 0u, 0}}) {
        const uint32_t current[] = {first, second};
        EXPECT_EQ(DynEventCheckRegInfo(2, current, observed, occurrence), kNoErr);
        EXPECT_EQ(observed[0], first);
        EXPECT_EQ(observed[1], second);
        calls = 0;
        for (const uint32_t event : m_events) {
            EXPECT_EQ(OnOccurrence(handler, 1), kNoErr);
            EXPECT_EQ(Post(event, 1), kNoErr);
            ProcessThreadOccurrences();
        }
        // With {b, b} only the post to the second event is heard, and it is heard once although b
        // stands there twice.
        EXPECT_EQ(calls, heard);
        TakeAll(m_registration.Queue());
        TakeAll(other.Queue());
    }
    EXPECT_EQ(DeallocOccurHdlr(handler), kNoErr);
    EXPECT_EQ(DeallocOccur(occurrence), kNoErr);
}
