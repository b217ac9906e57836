/*
 * Keeps the registrations of running programs in a jar that maps each refnum to an
 * EventRegistrationObject. Programs allocate a record, fill in its entries, have them registered,
 * and then wait on the registration's queue through an occurrence that DynEventCheckRegInfo
 * attaches. The jar owns one reference to each registration, and Find hands out further ones, so a
 * registration can be ended while another thread still uses it. Access to the jar's registrations
 * is guarded by the registration lock of gEventOracle. A registration ends by its program's
 * request, with its program's run, or when the service stops.
 */
#include "services/events/EventRegistrations.h"
#include "core/JQExcept.h"
#include "core/ProcArguments.h"
#include "core/lists/CookieJar.h"
#include "core/memory/LettingGo.h"
#include "core/signals/Occurrence.h"
#include "core/times/Clock.h"
#include "exec/cleanup/CleanupTable.h"
#include "exec/systems/EContext.h"
#include "objects/IsARefnum.h"
#include "services/events/RegisteredEvents.h"
#include "types/kinds/refnums/RefnumKinds.h"
#include <algorithm>
#include <span>

static constinit CookieJar<EventRegistrationObject*> gDynamicEventRegJar;

// The registration remains valid as long as the caller holds the pointer.
static RegistrationPtr Find(uint32_t refnum)
{
    EventRegistrationObject* found = nullptr;
    const ThMutexHolder lock(gEventOracle.RegistrationLock());
    (void)gDynamicEventRegJar.GetCookieInfo(refnum, &found);  // found remains null if there is no such refnum
    // The reference is taken while the lock is still held. Otherwise DynEventFreeRegInfo could
    // drop the jar's reference between the lookup and the return.
    return found;
}

template <class Visit> static void ForEachRegistration(Visit visit)
{
    CookieList refnums;
    if (!gDynamicEventRegJar.IsValid())
        return;
    // Held during all visits, so no registration can leave the jar meanwhile. Find takes the same
    // lock again, which therefore has to allow nested locking by one thread.
    const ThMutexHolder lock(gEventOracle.RegistrationLock());
    (void)gDynamicEventRegJar.GetCookieList(refnums);  // without memory the list is empty
    for (int32_t i = 0; i < refnums.Count(); i++)
        if (const RegistrationPtr registration = Find(refnums.At(i)))
            visit(*registration);
}

// A code appears once for every matching refnum, so the result can contain duplicates.
std::vector<uint32_t> GetUDRefnumEvents(const RefObject* object)
{
    std::vector<uint32_t> codes;
    ForEachRegistration([&](const EventRegistrationObject& each) { each.AddEventsOf(object, &codes); });
    return codes;
}

void UnregisterUDRefnumEvents(const RefObject* object)
{
    const LettingGo reserve;
    ForEachRegistration([&](EventRegistrationObject& each) { each.Forget(object); });
}

// -- What programs call

// Called when the program has ended. The program may have ended the registration itself.
static void EndWithRun(void* refnum) { (void)DynEventFreeRegInfo(nullptr, uint32_t(uintptr_t(refnum)), 1, 0, 0); }

static RegistrationPtr New(int32_t count, bool isForCallbacks, uint32_t* refnum)
{
    RegistrationPtr made(new EventRegistrationObject(count, isForCallbacks));
    *refnum = gDynamicEventRegJar.NewCookie(made);
    if (!*refnum) {
        // Closing is needed because the destructor doesn't destroy the queue that the constructor
        // created.
        made->Close(0);
        return nullptr;
    }
    made->AddRef();  // this reference is for the jar
    // Outside a running program there is nothing to tie the registration to, and it lasts until it
    // is freed explicitly or the service stops.
    if (GetCurrentQElement())
        RTSetCleanupProc(EndWithRun, AsArgument(*refnum), kCleanupOnIdle);
    return made;
}

DynEventRegHandle DynEventAllocRegInfo(int32_t count, Bool32 isForCallbacks, uint32_t* refnumInOut)
{
    // Keeps the size of the record within int32_t: 33554430 entries of 64 bytes and the 12 bytes
    // before them make 2147483532.
    constexpr int32_t kMostEntries = INT32_MAX / sizeof(DynEventEntry) - 1;
    if (!refnumInOut || count < 0 || count > kMostEntries)
        return nullptr;
    RegistrationPtr registration = Find(*refnumInOut);
    // A program that allocates repeatedly with the same refnum, as in a loop, gets the same record
    // and keeps its queue with the waiting events.
    if (registration && !isForCallbacks)
        return registration->Count() == count ? registration->Info() : nullptr;
    if (registration)
        (void)DynEventFreeRegInfo(nullptr, *refnumInOut, 0, 0, 0);  // fails if another thread has ended it already
    *refnumInOut = 0;
    registration = New(count, isForCallbacks, refnumInOut);
    return registration ? registration->Info() : nullptr;
}

MgErr DynEventRegister(OrNull<DSHeader*>, uint32_t refnum, DynEventRegHandle info, Bool32 registers, int32_t)
{
    const RegistrationPtr registration = Find(refnum);
    // Comparing the record catches a refnum and a record that belong to different registrations.
    if (!registration || registration->Info() != info)
        return kBadObjRefErr;
    return registers ? registration->Register() : registration->UnregisterAll();
}

MgErr DynEventFreeRegInfo(OrNull<DSHeader*>, uint32_t refnum, Bool32 force, int32_t unregisterArgument, int32_t)
{
    EventRegistrationObject* ended = nullptr;
    RTSetCleanupProc(EndWithRun, AsArgument(refnum), kCleanupRemove);
    {
        // Taking the refnum out of the jar decides which caller ends the registration: a second
        // caller gets the error and touches nothing.
        const ThMutexHolder lock(gEventOracle.RegistrationLock());
        if (const MgErr err = gDynamicEventRegJar.DisposeCookie(refnum, &ended))
            return err;
    }
    // Runs without the registration lock, since TellLibraries takes the mutex of the refnum
    // objects, which callers of GetUDRefnumEvents already hold when they take the registration
    // lock. The opposite order here could deadlock. Release gives up the jar's reference; the
    // object lives on while another thread has a pointer from Find.
    ended->Close(force);
    ended->TellLibraries(unregisterArgument);
    ended->Release();
    return kNoErr;
}

// The caller gets no reference, so the record in `info` is valid only until the registration ends.
uint32_t FindEventRegistration(uint32_t refnum, DynEventRegHandle* info)
{
    const RegistrationPtr registration = Find(refnum);
    *info = registration ? registration->Info() : nullptr;
    return registration ? registration->Queue() : 0;
}

static bool Contains(std::span<const uint32_t> refnums, uint32_t refnum) { return std::ranges::count(refnums, refnum); }

// Makes `observed` match `now`. Queues that can't be observed for lack of memory are 0 in `observed`.
static MgErr Observe(std::span<const uint32_t> now, std::span<uint32_t> observed, uint32_t occurrence)
{
    // A registration may have moved to another place in the list, or be listed several times.
    const std::vector<uint32_t> before(observed.begin(), observed.end());
    MgErr err = kNoErr;
    for (const uint32_t refnum : before)
        if (const RegistrationPtr former = Contains(now, refnum) ? nullptr : Find(refnum))
            (void)gEventOracle.UnobserveQueue(former->Queue(), occurrence);  // the queue may be ending
    // If 5 and 7 were observed and the list is now 7 and 9, the loop above has left 5; here 7 is
    // kept at its new place and only 9 is observed. With 9 listed twice, the second is found in
    // the part of `observed` already written and is skipped.
    for (size_t i = 0; i < now.size(); i++) {
        const bool isObserved = Contains(before, now[i]) || Contains(observed.first(i), now[i]);
        const RegistrationPtr next = Find(now[i]);
        observed[i] = next ? now[i] : 0;
        if (!next || isObserved)
            continue;
        const MgErr observing = gEventOracle.ObserveQueue(next->Queue(), occurrence);
        if (observing == kMemErr)
            observed[i] = 0;
        // A memory error is not overwritten by later results, because the caller relies on it to
        // try again.
        if (err != kMemErr)
            err = observing;
    }
    return err;
}

MgErr DynEventCheckRegInfo(int32_t count, OrNull<const uint32_t*> current, OrNull<uint32_t*> observedInOut, uint32_t occurrence)
{
    constexpr uint32_t kPause = 10;
    if (!current || !observedInOut || count <= 0)
        return count > 0 ? kArgErr : kNoErr;
    // The usual case when nothing has changed. A 0 that Observe left for lack of memory differs
    // from the refnum in `current`, so the next call gets past this test and tries again.
    if (std::equal(current, current + count, observedInOut))
        return kNoErr;
    const MgErr err = CodeOf([=] { return Observe({current, size_t(count)}, {observedInOut, size_t(count)}, occurrence); });
    if (err == kMemErr)
        // Waiters look again after the pause, and observing is tried once more.
        (void)OccurAtTime(occurrence, MilliSecs() + kPause);
    return err;
}

void DynEventAllocGUIDInfo() {}

// -- Start and end

static int32_t IsEventReqOrCallbackRefNum(JQContext*, int32_t refnum, int32_t) { return gDynamicEventRegJar.IsACookie(uint32_t(refnum)); }

// Both kinds of refnum come from the one jar, so they share a test function. The first error is
// kept and skips the later steps.
MgErr InitEventRegistrations()
{
    MgErr err = gDynamicEventRegJar.IsValid() ? kNoErr : gDynamicEventRegJar.Create();
    for (const int32_t kind : {kRefCallback, kRefEventReg})
        err = err ? err : RegisterIsARefnumFunction(kind, IsEventReqOrCallbackRefNum);
    return err;
}

void UninitEventRegistrations()
{
    // The refnums are copied first because each call below takes one out of the jar. The event
    // oracle must still be running, as closing a registration destroys its queue.
    CookieList left;
    (void)gDynamicEventRegJar.GetCookieList(left);  // without memory the registrations remain
    for (int32_t i = 0; i < left.Count(); i++)
        (void)DynEventFreeRegInfo(nullptr, left.At(i), 1, 0, 0);
    (void)gDynamicEventRegJar.Dispose();
}
