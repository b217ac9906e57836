#include "services/events/UserEvents.h"
#include "core/JQExcept.h"
#include "core/times/Clock.h"
#include "exec/cleanup/CleanupTable.h"
#include "exec/systems/EContext.h"
#include "exec/dataspace/DSHeader.h"
#include "objects/IsARefnum.h"
#include "services/events/EventOracle.h"
#include "types/kinds/refnums/RefnumKinds.h"
#include <mutex>

struct UserEventInfo {
    UserEventTypeRec* type;  // counted
    JQContext* owner;        // null: it was made outside of programs
};

static constinit CookieJar<UserEventInfo> gUserEventRefJar;
static constinit std::mutex gUserEventsLock;  // an event's type must not end between being found and being counted

static MgErr Find(uint32_t refnum, CountedPtr<UserEventTypeRec>* type, JQContext** owner)
{
    const std::lock_guard lock(gUserEventsLock);
    UserEventInfo info{};
    if (const MgErr err = gUserEventRefJar.GetCookieInfo(refnum, &info))
        return err;
    *type = info.type;
    *owner = info.owner;
    return kNoErr;
}

static void EndWithRun(void* refnum) { (void)UserEventDestroy(nullptr, uint32_t(uintptr_t(refnum))); }  // the program may have ended it

static void* AsArgument(uint32_t refnum) { return reinterpret_cast<void*>(uintptr_t(refnum)); }

uint32_t UserEventCreate(const DSTM* map, int32_t type)
{
    CountedPtr<UserEventTypeRec> record = new UserEventTypeRec(map ? map->GetTME(uint32_t(type)).GetTD() : TDR());
    const uint32_t refnum = gUserEventRefJar.NewCookie({record, GetCurrentKQContext()});
    if (!refnum)
        return 0;
    record->AddRef();
    if (GetCurrentQElement())
        RTSetCleanupProc(EndWithRun, AsArgument(refnum), kCleanupOnIdle);
    return refnum;
}

MgErr UserEventDestroy(void*, uint32_t refnum)
{
    UserEventInfo info{};
    {
        const std::lock_guard lock(gUserEventsLock);
        if (const MgErr err = gUserEventRefJar.GetCookieInfo(refnum, &info))
            return err;
        JQContext* const caller = GetCurrentKQContext();
        if (caller && caller != info.owner)
            return kOthersEventErr;
        (void)gUserEventRefJar.DisposeCookie(refnum);  // it is there
    }
    RTSetCleanupProc(EndWithRun, AsArgument(refnum), kCleanupRemove);
    info.type->Release();
    return kNoErr;
}

// -- Sending

void OccurValueEvent(uint32_t source, uint32_t refnum, const CountedPtr<UserEventTypeRec>& type, void* value, uint32_t time)
{
    UserEventFiredD data;
    data.m_eSource = source;
    data.m_eType = kValueEvent;
    data.time = time;
    data.m_ref = refnum;
    data.value = value;
    data.type = type;
    EventPtr event;
    if (const MgErr err = CodeOf([&] { event = new UserEventFiredEvent(data); })) {
        DisposeDatum(type->type, value);
        OrThrow(err);
    }
    gEventOracle.OccurEvent(event);
}

// The value may be of another type than the event: who waits gets it as the event's.
static MgErr Send(uint32_t refnum, const CountedPtr<UserEventTypeRec>& type, const TDR& valueType, const void* value)
{
    if (!gEventOracle.ShouldGenerateEvent({kUserEvents, kValueEvent, 0}))
        return kNoErr;
    void* copy = nullptr;
    if (const MgErr err = NewConvertedCopy(valueType, value, type->type, &copy))
        return err;
    OccurValueEvent(kUserEvents, refnum, type, copy, MilliSecs());
    return kNoErr;
}

MgErr UserEventPost(void*, uint32_t refnum, const DSTM* map, int32_t type, const void* value, void*)
{
    CountedPtr<UserEventTypeRec> record;
    JQContext* owner = nullptr;
    if (const MgErr err = Find(refnum, &record, &owner))
        return err;
    if (owner != GetCurrentKQContext())
        return kOthersEventErr;
    return Send(refnum, record, map ? map->GetTME(uint32_t(type)).GetTD() : TDR(), value);
}

MgErr PostJQUserEvent(uint32_t refnum, const void* value)
{
    return CodeOf([=] {
        CountedPtr<UserEventTypeRec> record;
        JQContext* owner = nullptr;
        const MgErr err = Find(refnum, &record, &owner);
        return err ? err : Send(refnum, record, record->type, value);
    });
}

// -- Refnums

static int32_t IsMUserEventRefNum(JQContext* context, int32_t refnum, int32_t)
{
    UserEventInfo info{};
    return !gUserEventRefJar.GetCookieInfo(uint32_t(refnum), &info) && info.owner == context;
}

MgErr InitUserEvents()
{
    const MgErr err = gUserEventRefJar.IsValid() ? MgErr(kNoErr) : gUserEventRefJar.Create();
    return err ? err : RegisterIsARefnumFunction(kRefUserEvent, IsMUserEventRefNum);
}

void UninitUserEvents()
{
    CookieList left;
    (void)gUserEventRefJar.GetCookieList(left);  // without memory they stay
    for (int32_t i = 0; i < left.Count(); i++)
        (void)UserEventDestroy(nullptr, left.At(i));
    (void)gUserEventRefJar.Dispose();
}
