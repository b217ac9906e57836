#include "services/events/UserEvents.h"
#include "core/JQExcept.h"
#include "core/ProcArguments.h"
#include "core/threads/Lock.h"
#include "core/times/Clock.h"
#include "exec/cleanup/CleanupTable.h"
#include "exec/systems/EContext.h"
#include "exec/dataspace/DSHeader.h"
#include "objects/IsARefnum.h"
#include "services/events/EventOracle.h"
#include "types/kinds/refnums/RefnumKinds.h"

static constinit CookieJar<UserEventTypeRec*> gUserEventRefJar;
// Keeps an event from ending between the moment it is found and the moment its reference is counted.
static constinit Lock<"gUserEventsLock"> gUserEventsLock;

static CountedPtr<UserEventTypeRec> FindUserEvent(uint32_t refnum)  // null if there is no such event
{
    const std::lock_guard lock(gUserEventsLock);
    UserEventTypeRec* event = nullptr;
    (void)gUserEventRefJar.GetCookieInfo(refnum, &event);  // event remains null after an error
    return event;
}

// Ends the event if it belongs to the caller's application. A null caller may end any event.
static MgErr End(uint32_t refnum, OrNull<const JQContext*> caller, UserEventTypeRec** event)
{
    const std::lock_guard lock(gUserEventsLock);
    if (const MgErr err = gUserEventRefJar.GetCookieInfo(refnum, event))
        return err;
    if (caller && caller != (*event)->owner)
        return kOthersEventErr;
    return gUserEventRefJar.DisposeCookie(refnum);
}

// Called when the program has ended, perhaps while the thread runs a program of another application. The program may have ended the event
// itself.
static void EndEventWithRun(void* refnum)
{
    UserEventTypeRec* event = nullptr;
    if (!End(uint32_t(uintptr_t(refnum)), nullptr, &event))
        event->Release();
}

uint32_t UserEventCreate(OrNull<const DSTM*> map, int32_t tmi)
{
    CountedPtr<UserEventTypeRec> event = new UserEventTypeRec(map ? map->GetTME(uint32_t(tmi)).GetTD() : TDR(), GetCurrentKQContext());
    const uint32_t refnum = gUserEventRefJar.NewCookie(event);
    if (!refnum)
        return 0;
    event->AddRef();  // this reference is for the jar
    if (GetCurrentQElement())
        RTSetCleanupProc(EndEventWithRun, AsArgument(refnum), kCleanupOnIdle);
    return refnum;
}

MgErr UserEventDestroy(OrNull<void*> unused, uint32_t refnum)
{
    UserEventTypeRec* event = nullptr;
    if (const MgErr err = End(refnum, GetCurrentKQContext(), &event))
        return err;
    RTSetCleanupProc(EndEventWithRun, AsArgument(refnum), kCleanupRemove);
    event->Release();
    return kNoErr;
}

// -- Sending

void OccurValueEvent(EventSource source, uint32_t refnum, const CountedPtr<UserEventTypeRec>& type, void* valueGivenAway, ClockTime time)
{
    UserEventFiredD data;
    data.m_eSource = source;
    data.m_eType = kValueEvent;
    data.time = time;
    data.m_ref = refnum;
    data.value = valueGivenAway;
    data.type = type;
    EventPtr event;
    if (const MgErr err = CodeOf([&] { event = new UserEventFiredEvent(data); })) {
        DisposeDatum(type->type, valueGivenAway);
        OrThrow(err);
    }
    gEventOracle.OccurEvent(event);
}

static bool AnybodyWaits() { return gEventOracle.ShouldGenerateEvent({kUserEvents, kValueEvent, 0}); }

// The value may be of another type than the event: it is converted, so that receivers get it in the event's type.
static MgErr Send(uint32_t refnum, const CountedPtr<UserEventTypeRec>& type, const TDR& valueType, OrNull<const void*> value)
{
    void* copy = nullptr;
    if (const MgErr err = NewConvertedCopy(valueType, value, type->type, &copy))
        return err;
    OccurValueEvent(kUserEvents, refnum, type, copy, MilliSecs());
    return kNoErr;
}

MgErr UserEventPost(void* unused, uint32_t refnum, OrNull<const DSTM*> map, int32_t tmi, OrNull<const void*> value, void* unused2)
{
    const CountedPtr<UserEventTypeRec> event = FindUserEvent(refnum);
    if (!event)
        return kArgErr;
    if (event->owner != GetCurrentKQContext())
        return kOthersEventErr;
    return AnybodyWaits() ? Send(refnum, event, map ? map->GetTME(uint32_t(tmi)).GetTD() : TDR(), value) : kNoErr;
}

MgErr PostJQUserEvent(uint32_t refnum, OrNull<const void*> value)
{
    return CodeOf([=] {
        const CountedPtr<UserEventTypeRec> event = FindUserEvent(refnum);
        if (!event)
            return kArgErr;
        return AnybodyWaits() ? Send(refnum, event, event->type, value) : kNoErr;
    });
}

// -- Refnums

static int32_t IsMUserEventRefNum(JQContext* context, int32_t refnum, int32_t)
{
    const CountedPtr<UserEventTypeRec> event = FindUserEvent(uint32_t(refnum));
    return event && event->owner == context;
}

MgErr InitUserEvents()
{
    const MgErr err = gUserEventRefJar.IsValid() ? kNoErr : gUserEventRefJar.Create();
    return err ? err : RegisterIsARefnumFunction(kRefUserEvent, IsMUserEventRefNum);
}

void UninitUserEvents()
{
    CookieList left;
    (void)gUserEventRefJar.GetCookieList(left);  // without memory the events remain
    for (int32_t i = 0; i < left.Count(); i++)
        (void)UserEventDestroy(nullptr, left.At(i));
    (void)gUserEventRefJar.Dispose();
}
