/*
 * Chooses which events the library queues for a session, waits for them, and gives an arrived
 * event a refnum of its own. The session's record lists the enabled types. gRefObjMutex guards
 * that list but isn't held during calls of the library; the record's rights are, while types are
 * enabled or disabled, so that list and library change together. A wait works on a copy of the
 * list, looks at each type once and then repeats short calls until something ends it.
 * VisaWaitOnEvent either waits like this or, with a VisaIOState, looks once per call and reports
 * whether the caller should come back.
 */
#include "instruments/visa/VisaEvents.h"
#include "context/JQContext.h"
#include "core/threads/ThEvent.h"
#include "core/times/Clock.h"
#include "instruments/visa/VisaOpening.h"
#include <algorithm>

using EventTypes = std::vector<uint32_t>;

static bool Holds(const EventTypes& types, uint32_t type) { return std::ranges::find(types, type) != types.end(); }

static EventTypes EnabledEvents(const VisaHold& hold)
{
    const ThMutexHolder lock(gRefObjMutex);
    // If the record has another session by now, its list says nothing about the held one, so the
    // result is empty. The result is a copy, which callers can walk through without the mutex.
    return hold.record->session == hold.session ? hold.record->events : EventTypes();
}

// -- Choosing which events are queued. The record's rights are held while the choice changes.

static int32_t CheckEnabling(uint32_t eventType, uint16_t mechanism)
{
    if (eventType == kVisaIOCompletion)
        return kVisaInvalidEvent;
    // Events can only be queued here. The handler mechanisms 2 and 4 get an error of their own,
    // while 0, 3 or 0xFFFF count as invalid.
    if (mechanism == kVisaHandlerCalls || mechanism == kVisaHandlerSuspended)
        return kVisaNoSuchMechanism;
    return mechanism == kVisaQueue ? int32_t(kNoErr) : int32_t(kVisaInvalidMechanism);
}

// Makes room for the event type. Call before the library enables it, so that nothing can fail afterwards.
static bool HasRoomFor(const VisaHold& hold, uint32_t eventType)
{
    const ThMutexHolder lock(gRefObjMutex);
    EventTypes& events = hold.record->events;
    // With this capacity, push_back in NoteEnabled needs no memory. If memory is short, it shows
    // here, before the library has changed anything.
    events.reserve(kMaxVisaEvents);
    // A type that is already listed needs no new place, so it can be enabled again even when the
    // list is full.
    return events.size() < kMaxVisaEvents || Holds(events, eventType);
}

static void NoteEnabled(const VisaHold& hold, uint32_t eventType)
{
    const ThMutexHolder lock(gRefObjMutex);
    EventTypes& events = hold.record->events;
    // Leaves out duplicates, and a type whose session the record has meanwhile given up.
    if (hold.record->session == hold.session && !Holds(events, eventType))
        events.push_back(eventType);
}

int32_t VisaEnableEvent(RefObject* refnum, uint32_t eventType, uint16_t mechanism, uint32_t, OrNull<const DSTM*> map, int32_t typeIndex)
{
    if (const int32_t status = VisaNeedRM())
        return status;
    if (const int32_t status = CheckEnabling(eventType, mechanism))
        return status;
    VisaHold hold;
    const int32_t found = VGetSesnRecord(refnum, TypeAt(map, typeIndex), &hold);
    if (found < 0)
        return found;
    // Declared after the hold and so released before it, while the record still exists.
    const ThMutexHolder rights(hold.record->rights);
    if (!HasRoomFor(hold, eventType))
        return kMemErr;
    const int32_t status = CallVisa(&VisaCalls::viEnableEvent, hold.session, eventType, mechanism, 0u);
    if (!status)
        NoteEnabled(hold, eventType);
    return status;
}

static int32_t CheckMechanism(uint16_t mechanism)
{
    return mechanism == kVisaQueue || mechanism == kVisaAllMechanisms ? int32_t(kNoErr) : int32_t(kVisaInvalidMechanism);
}

static void NoteDisabled(const VisaHold& hold, uint32_t eventType)
{
    const ThMutexHolder lock(gRefObjMutex);
    std::erase(hold.record->events, eventType);
}

static int32_t Disable(const VisaHold& hold, uint32_t eventType, uint16_t mechanism)
{
    const int32_t status = CallVisa(&VisaCalls::viDisableEvent, hold.session, eventType, mechanism);
    // A warning removes the type as well. After an error it stays listed, because the library may
    // still queue it.
    if (status >= 0)
        NoteDisabled(hold, eventType);
    return status;
}

static int32_t DisableAll(const VisaHold& hold, uint16_t mechanism)
{
    int32_t first = kNoErr;
    // Walks through a copy, as NoteDisabled removes entries from the record's own list during the
    // loop.
    for (const uint32_t eventType : EnabledEvents(hold)) {
        const int32_t status = CallVisa(&VisaCalls::viDisableEvent, hold.session, eventType, mechanism);
        // Here the type leaves the list even if the library refused, unlike in Disable.
        NoteDisabled(hold, eventType);
        // Keeps the first error and drops warnings: the statuses 0, -5, 7, -9 give -5. The loop
        // goes on after an error so that the remaining types are disabled too.
        first = first < 0 || status >= 0 ? first : status;
    }
    return first;
}

int32_t VisaDisableEvent(RefObject* refnum, uint32_t eventType, uint16_t mechanism, OrNull<const DSTM*> map, int32_t typeIndex)
{
    if (const int32_t status = VisaNeedRM())
        return status;
    if (const int32_t status = CheckMechanism(mechanism))
        return status;
    VisaHold hold;
    const int32_t found = VGetSesnRecord(refnum, TypeAt(map, typeIndex), &hold);
    if (found < 0)
        return found;
    if (eventType == kVisaIOCompletion)
        return kVisaInvalidEvent;
    const ThMutexHolder rights(hold.record->rights);
    return eventType == kVisaAllEnabledEvents ? DisableAll(hold, mechanism) : Disable(hold, eventType, mechanism);
}

int32_t VisaDiscardEvents(RefObject* refnum, uint32_t eventType, uint16_t mechanism, OrNull<const DSTM*> map, int32_t typeIndex)
{
    if (eventType == kVisaIOCompletion)
        return kVisaInvalidEvent;
    if (const int32_t status = VisaNeedRM())
        return status;
    if (const int32_t status = CheckMechanism(mechanism))
        return status;
    VisaHold hold;
    int32_t status = VGetSesnRecord(refnum, TypeAt(map, typeIndex), &hold);
    if (status < 0)
        return status;
    // Drops a warning from the lookup. With no enabled types the loop doesn't run, and this is the
    // result.
    status = kNoErr;
    for (const uint32_t each : eventType == kVisaAllEnabledEvents ? EnabledEvents(hold) : EventTypes{eventType})
        if ((status = CallVisa(&VisaCalls::viDiscardEvents, hold.session, each, mechanism)) < 0)
            break;
    return status;
}

// -- Waiting

namespace {

struct Arrival {
    uint32_t* type;  // type and context may be null
    uint32_t* context;  // the library's number for the event
};

}  // namespace

static int32_t TakeFirst(const VisaHold& hold, const EventTypes& types, const Arrival& arrival)
{
    // The timeout of 0 below makes each call a mere look into the queue. The first type with any
    // answer but a timeout ends the loop, errors included, so the order of the types decides which
    // of several queued events is taken.
    int32_t status = kVisaTimeout;
    for (const uint32_t type : types)
        if ((status = CallVisa(&VisaCalls::viWaitOnEvent, hold.session, type, 0u, arrival.type, arrival.context)) != kVisaTimeout)
            break;
    return status;
}

// Waits briefly. The library can only wait for one type, or for all types that are enabled.
static int32_t WaitForAMoment(const VisaHold& hold, const EventTypes& types, uint32_t deadline, const Arrival& arrival)
{
    constexpr uint32_t kMoment = 50;
    // Several types can't share one blocking call, so they are looked at in turn after a short
    // sleep. A single type can wait inside the library.
    if (types.size() > 1) {
        ThSleep(1);
        return TakeFirst(hold, types, arrival);
    }
    // If the deadline passes just before this line, the unsigned difference wraps: 1000 - 1003
    // gives 4294967293, which min cuts to 50. With 20 ms left, the call gets 20.
    const uint32_t left = deadline == kVisaNoTimeout ? kMoment : std::min(kMoment, deadline - MilliSecs());
    return CallVisa(&VisaCalls::viWaitOnEvent, hold.session, types.front(), left, arrival.type, arrival.context);
}

// Waits in many short calls. A long call of the library could only be ended by closing the session, which other programs use, too.
static int32_t WaitLonger(const VisaHold& hold, const EventTypes& types, uint32_t timeout, const Arrival& arrival)
{
    const uint32_t deadline = VisaDeadline(timeout);
    VisaWait wait(hold.record);
    int32_t status = kVisaTimeout;
    while (status == kVisaTimeout && !VisaDeadlineHasPassed(deadline)) {
        // Checked before each call, so a stop or a closed session is noticed after one short call
        // at most.
        status = wait.IsStopped() || VIsClosed(hold) ? int32_t(kVisaAborted) : WaitForAMoment(hold, types, deadline, arrival);
        // Setting the status back to a timeout starts another round, which the deadline still
        // limits.
        if (wait.GoesOnAfter(status, hold))
            status = kVisaTimeout;
    }
    return status;
}

// Waits for any of the events. Closing the session between two calls ends the wait in the same way as during a call.
static int32_t WaitForAny(const VisaHold& hold, const EventTypes& types, uint32_t timeout, const Arrival& arrival)
{
    // Looks once before any waiting, so a timeout of 0 still gets an event that is already queued.
    int32_t status = TakeFirst(hold, types, arrival);
    if (status == kVisaTimeout && timeout)
        status = WaitLonger(hold, types, timeout, arrival);
    // Replaces errors only. An event that was taken before the session closed is still delivered.
    return status < 0 && VIsClosed(hold) ? int32_t(kVisaAborted) : status;
}

static int32_t WaitFor(const VisaHold& hold, uint32_t eventType, uint32_t timeout, const Arrival& arrival)
{
    if (eventType == kVisaIOCompletion)
        return kVisaInvalidEvent;
    // The types are fixed here; one that is enabled during the wait isn't awaited.
    const EventTypes types = eventType == kVisaAllEnabledEvents ? EnabledEvents(hold) : EventTypes{eventType};
    return types.empty() ? int32_t(kVisaNotEnabled) : WaitForAny(hold, types, timeout, arrival);
}

// -- The refnum of an event

static MgErr FindOrCreateEvent(const RefObject& source, const TDR& type, RefObject** event)
{
    // A new number for each event keeps the names apart, so that two events of one source don't
    // end up with the same refnum.
    static constinit int32_t gEventSessionNum = 1;  // guarded by the mutex
    AutoDSHandle<LStrHandle> name;
    OrThrow(DSCopyHandle(name.Slot(), source.name));
    OrThrow(VAppendSesnNum(name.Slot(), "Event", gEventSessionNum++));
    return RefObjFindOrCreate(*name.Get(), event, type, kLockIsHeld, nullptr, gMyComputerJQContext);
}

static MgErr CreateEventSession(const RefObject* refnum, uint32_t context, const TDR& type, RefObject** event)
{
    // Lives outside the lambda so that VKeepMemory gets it after the mutex is released.
    VisaLostSession before;
    RefObject* made = nullptr;
    const MgErr err = CodeOf([&]() -> MgErr {
        const ThMutexHolder lock(gRefObjMutex);
        // The refnum may have been closed during the wait. Its name is copied below, so it must be
        // checked under the same lock.
        if (!RefObjLookupRefnum(refnum, kLockIsHeld))
            return kVisaInvalidObject;
        OrThrow(FindOrCreateEvent(*refnum, type, &made));
        VAttachSession(made, context, {}, &before);
        made->visaRecord->endsReference = true;
        *event = made;
        return kNoErr;
    });
    VKeepMemory(&before);
    if (err)
        (void)CloseVisaObject(context);  // no program could close it later
    else
        VCloseWithProgram(made);
    return err;
}

// -- The call

static bool IsPending(VisaIOState* state, uint32_t timeout)
{
    // Set by the first call only. Later polls are measured against this deadline, and the timeout
    // they pass has no effect.
    if (state->mode == kVisaIOStarts)
        state->deadline = VisaDeadline(timeout);
    state->pending = !VisaDeadlineHasPassed(state->deadline);
    return state->pending;
}

int32_t VisaWaitOnEvent(RefObject* refnum, uint32_t eventType, uint32_t timeoutMs, OrNull<const DSTM*> map, int32_t typeIndex,
                        OrNull<uint32_t*> cameType, OrNull<RefObject**> event, OrNull<VisaIOState*> state)
{
    // Without a state, or with a mode above kVisaIOAborts, the call waits.
    const bool waits = !state || state->mode == kVisaIOWaits || state->mode > kVisaIOAborts;
    // The outputs are reset before any check, so that an early return doesn't leave an old event
    // or a pending mark behind.
    if (!waits)
        state->pending = 0;
    if (event)
        *event = nullptr;
    if (const int32_t status = VisaNeedRM())
        return status;
    if (!refnum)
        return kArgErr;
    VisaHold hold;
    // The type map isn't used for this lookup, as it describes the refnum of the event. A session
    // that disappears between two polls gives kVisaAborted, just as if it had been closed during a
    // wait.
    if (const int32_t status = VGetSesnRecord(refnum, TDR(), &hold))
        return status == kVisaInvalidObject && !waits && state->mode == kVisaIOPolls ? int32_t(kVisaAborted) : status;
    uint32_t context = 0;
    // Without a place for the event, the library isn't asked for its number; context stays 0 and
    // no refnum is made.
    const int32_t status = WaitFor(hold, eventType, waits ? timeoutMs : 0, {cameType, event ? &context : nullptr});
    // No error together with pending set tells the caller to poll again. Once the deadline has
    // passed, the timeout itself is returned.
    if (status == kVisaTimeout && !waits && IsPending(state, timeoutMs))
        return kNoErr;
    if (status < 0 || !context)
        return status;
    const MgErr err = CreateEventSession(refnum, context, TypeAt(map, typeIndex), event);
    return err ? err : status;
}
