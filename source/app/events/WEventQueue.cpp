#include "app/events/WEventQueue.h"
#include "app/events/BGAppTask.h"
#include "app/events/EventLoop.h"
#include "app/events/Window.h"
#include "components/IEditor.h"
#include "core/DebugStream.h"
#include "core/memory/LettingGo.h"
#include "core/threads/ThMutex.h"
#include "files/paths/PathFunctions.h"
#include <algorithm>
#include <atomic>
#include <list>
#include <memory>

namespace {
struct Entry : WQEvent {
    uint32_t number;
};
using Entries = std::list<Entry>;

// Releases the lock for a scope and takes it again at its end, also after an exception.
class Unlocked {
public:
    explicit Unlocked(ThMutex mutex) : m_mutex(mutex) { ThMutexRelease(mutex); }
    ~Unlocked() { ThMutexAcquire(m_mutex); }
    Unlocked(const Unlocked&) = delete;

private:
    ThMutex m_mutex;
};
}  // namespace

static std::unique_ptr<Entries> gWEventQ;
static Entries gFreeEntries;  // entries of handled events, for reuse
static std::atomic<uint32_t> gLastPosted;
static ThMutex gWEventQRights;
static WEventFilterProc gEventFilterProc;
static int32_t gPurgingEvents;  // while above 0, gets find nothing, so that positions in the queue stay valid

static constexpr int32_t kRemoved = 0;  // value of `what` in an entry that the next get removes
// Spare entries for threads that are being released: without memory for their events, whatever waits for
// these events would never end.
static constexpr size_t kKeptEntries = 64;

bool EventsEqual(const WEvent& a, const WEvent& b)
{
    if (a.what != b.what || a.window != b.window)
        return false;
    int compared = a.what == kWEventProc ? 5 : a.what == kWEventCode || a.what == -kWEventCode ? 8 : 0;
    return std::equal(a.data, a.data + compared, b.data);
}

uint32_t WLoopMask(LoopKind loopKind)
{
    static constexpr uint32_t masks[] = {0x7FFF, 0x0001, 0xFFFF, 0, 0x17FFF, 0x1FFFF, 0x27FFF, 0x8001, 0x0001, 0x40001};
    if (loopKind == kNextOuterLoop)
        return gNestingLevel > 1 ? uint32_t(gNestingLevel - 1) : 1;
    if (loopKind >= 0 && loopKind < int32_t(std::size(masks)))
        return masks[loopKind];
    DBG_REPORT(kDAbort, "Attempted to assign event to unknown loop.");
    return 0;
}

MgErr WInitEventQueue()
{
    gWEventQ = std::make_unique<Entries>();
    gFreeEntries.resize(kKeptEntries);
    return ThMutexCreate(&gWEventQRights, "WEventQueueRights");
}

// Frees what an event owns that will never be handled.
static void DeleteWhatItOwns(WEvent event)
{
    const QueuedCodeEvent queued(reinterpret_cast<const int32_t*>(&event));
    if (auto* const text = static_cast<IKQErrorNotifyModifyString*>(queued.Named(kOwnsText)))
        text->Delete();
    if (event.what == kWEventOpenDocument)
        FDestroyPath(&event.document.path);
}

MgErr WDisposeEventQueue()
{
    if (gWEventQ)
        for (const Entry& entry : *gWEventQ)
            DeleteWhatItOwns(entry.event);
    gWEventQ.reset();
    gFreeEntries.clear();
    ThMutexDestroy(gWEventQRights);
    gWEventQRights = nullptr;
    return kNoErr;
}

static bool IsQueued(const WEvent& event)
{
    return std::any_of(gWEventQ->begin(), gWEventQ->end(), [&](const Entry& entry) { return EventsEqual(entry.event, event); });
}

static void AddEntry(const Entry& entry)
{
    if (gFreeEntries.size() <= (LettingGo::IsHere() ? 0 : kKeptEntries)) {
        gWEventQ->push_back(entry);
        return;
    }
    gFreeEntries.front() = entry;
    gWEventQ->splice(gWEventQ->end(), gFreeEntries, gFreeEntries.begin());
}

static Entries::iterator FreeEntry(Entries::iterator entry)
{
    const auto next = std::next(entry);
    if (gFreeEntries.size() < 2 * kKeptEntries)
        gFreeEntries.splice(gFreeEntries.begin(), *gWEventQ, entry);
    else
        gWEventQ->erase(entry);
    return next;
}

static MgErr Append(const WEvent& event, uint32_t loops, bool unique, bool* dropped)
{
    ThMutexHolder lock(gWEventQRights);
    if (!gWEventQ)
        return kMemErr;
    *dropped = unique && IsQueued(event);
    if (!*dropped) {
        const uint32_t number = gLastPosted.load(std::memory_order_relaxed) + 1;
        AddEntry({{loops, event}, number});
        gLastPosted.store(number, std::memory_order_relaxed);
    }
    return kNoErr;
}

MgErr PostEvent(const WEvent& event, bool unique, LoopKind loopKind, OrNull<WDuplicateProc> duplicate, OrNull<void*> argument1,
                OrNull<void*> argument2)
try {
    if (event.window == wCURWIND)
        DBG_REPORT(kDAbort, "Can't PostEvent to wCURWIND!!");
    if (!event.window) {
        WEvent toApp = event;
        toApp.window = wAPPWIND;
        return PostEvent(toApp, unique, loopKind, duplicate, argument1, argument2);
    }
    bool dropped = false;
    MgErr err = Append(event, WLoopMask(loopKind), unique, &dropped);
    if (!err && !dropped)
        GetBGAppTask()->Trigger();  // called without the queue's lock, since the main loop takes its own lock first
    if (dropped && duplicate)
        duplicate(argument1, argument2);
    return err;
} catch (const std::bad_alloc&) {
    return kMemErr;
}

MgErr WQueueEvent(WEvent event, bool unique, LoopKind loopKind)
{
    event.level = loopKind > 0 ? 0 : -1;
    return PostEvent(event, unique, loopKind);
}

static WEvent ProcEvent(WProc proc, std::initializer_list<void*> args, int32_t level, OrNull<WHoldProc> hold)
{
    WEvent event;
    event.what = kWEventProc;
    event.window = wAPPWIND;
    event.level = level;
    event.flag = 1;
    event.call.proc = proc;
    std::ranges::copy(args, event.call.args);
    event.call.hold = hold;
    return event;
}

MgErr WPostProcEvent(WProc proc, bool unique, LoopKind loopKind, int32_t nestingLevelOrAny, OrNull<void*> a, OrNull<void*> b, OrNull<void*> c,
                     OrNull<void*> d, OrNull<WHoldProc> hold, OrNull<WDuplicateProc> duplicate, OrNull<void*> argument1, OrNull<void*> argument2)
{
    return PostEvent(ProcEvent(proc, {a, b, c, d}, nestingLevelOrAny, hold), unique, loopKind, duplicate, argument1, argument2);
}

MgErr WPostQuitEvent()
{
    WEvent event;
    event.what = kWEventQuit;
    event.window = wAPPWIND;
    return WQueueEvent(event, true, 7);
}

void WSetEventFilterProc(OrNull<WEventFilterProc> filter)
{
    ThMutexHolder lock(gWEventQRights);
    if (gEventFilterProc && filter && gEventFilterProc != filter)
        DBG_REPORT(kDWarnInternal, "A second filter really shouldn't be installed over the first");
    gEventFilterProc = filter;
}

static bool HeldByFilter(const WQEvent& entry) { return gEventFilterProc && gEventFilterProc(&entry); }

// Asks the poster without the queue's lock, since it may take others, under which other threads post.
static bool HeldByItsPoster(const WEvent& queued)
{
    if (queued.what != kWEventProc || !queued.call.hold)
        return false;
    const auto call = queued.call;  // another thread may purge the event meanwhile
    Unlocked others(gWEventQRights);
    return call.hold(call.args[0], call.args[1], call.args[2], call.args[3]) != 0;
}

// Entry numbers wrap around, so only their difference is compared.
static bool IsUpTo(uint32_t last, const Entry& entry) { return int32_t(last - entry.number) >= 0; }

uint32_t WLastPostedEvent() { return gLastPosted.load(std::memory_order_relaxed); }

int32_t WGetNextEvent(WEvent* event)
{
    bool more;
    return WGetEventPostedUpTo(WLastPostedEvent(), event, &more);
}

int32_t WGetEventPostedUpTo(uint32_t lastNumber, WEvent* event, bool* more)
{
    *more = false;
    ThMutexHolder lock(gWEventQRights);
    if (!gWEventQ || gPurgingEvents > 0)
        return 0;
    for (auto entry = gWEventQ->begin(); entry != gWEventQ->end() && IsUpTo(lastNumber, *entry);) {
        const bool isHeld = HeldByFilter(*entry) || HeldByItsPoster(entry->event);
        if (gPurgingEvents > 0)
            return 0;  // another thread has begun a purge while the poster was asked
        if (isHeld) {
            ++entry;
            continue;
        }
        *event = entry->event;
        entry = FreeEntry(entry);
        if (event->what == kRemoved)
            continue;
        if (event->window == wAPPWIND)
            event->window = WRealWind(wAPPWIND, 0);
        *more = !gWEventQ->empty() && IsUpTo(lastNumber, gWEventQ->front());
        return 1;
    }
    return 0;
}

bool WIsEventReady()
{
    ThMutexHolder lock(gWEventQRights);
    return gWEventQ && std::ranges::any_of(*gWEventQ, [](const Entry& entry) { return !HeldByFilter(entry) && !HeldByItsPoster(entry.event); });
}

int32_t WCountReadyEvents()
{
    ThMutexHolder lock(gWEventQRights);
    if (!gWEventQ)
        return 0;
    return int32_t(std::distance(std::find_if_not(gWEventQ->begin(), gWEventQ->end(), HeldByFilter), gWEventQ->end()));
}

namespace {

class PurgeScope {
public:
    PurgeScope() { gPurgingEvents++; }
    ~PurgeScope() { gPurgingEvents--; }
    PurgeScope(const PurgeScope&) = delete;
};

}  // namespace

static bool Matches(const WEvent& event, WEventPredicate predicate, void* argument)
{
    Unlocked others(gWEventQRights);
    return predicate(&event, argument);
}

static bool IsCodeEvent(const WEvent& event) { return event.what == kWEventCode || event.what == -kWEventCode; }

static int32_t Purge(WEventPredicate predicate, void* argument, bool onlyCodeEvents)
{
    int32_t removed = 0;
    ThMutexHolder lock(gWEventQRights);
    if (!gWEventQ)
        return 0;
    PurgeScope purge;
    for (WQEvent& entry : *gWEventQ) {
        if (entry.event.what == kRemoved || (onlyCodeEvents && !IsCodeEvent(entry.event)))
            continue;
        const WEvent event = entry.event;
        if (Matches(event, predicate, argument) && entry.event.what != kRemoved) {  // another purge may have removed the entry meanwhile
            entry = {kLoopLevelMask, {}};
            DeleteWhatItOwns(event);
            removed++;
        }
    }
    return removed;
}

int32_t WPurgeEvents(WEventPredicate predicate, OrNull<void*> argument) { return Purge(predicate, argument, false); }
int32_t WPurgeCodeEvents(WEventPredicate predicate, OrNull<void*> argument) { return Purge(predicate, argument, true); }

int32_t WPurgeCallsAbout(WProc proc, const void* firstArgument)
{
    int32_t removed = 0;
    ThMutexHolder lock(gWEventQRights);
    if (!gWEventQ)
        return 0;
    for (WQEvent& entry : *gWEventQ) {
        if (entry.event.what != kWEventProc || entry.event.call.proc != proc || entry.event.call.args[0] != firstArgument)
            continue;
        entry = {kLoopLevelMask, {}};
        removed++;
    }
    return removed;
}

static int32_t RemoveWindEvent(const WEvent* event, void* window) { return event->window == window; }
int32_t WPurgeWindowEvents(Wind window) { return WPurgeEvents(RemoveWindEvent, window); }

static int32_t PurgeEventType(const WEvent* event, void* what) { return event->what == int32_t(what); }
int32_t WPurgeEventsOfType(WEventCode what) { return WPurgeEvents(PurgeEventType, reinterpret_cast<void*>(what)); }

int32_t WPurgePostedProcEvents(WProc proc, OrNull<void*> a, OrNull<void*> b, OrNull<void*> c, OrNull<void*> d)
{
    WEvent event = ProcEvent(proc, {a, b, c, d}, 0, nullptr);
    return WPurgeEvents([](const WEvent* queued, void* wanted) { return int32_t(EventsEqual(*queued, *static_cast<WEvent*>(wanted))); }, &event);
}
