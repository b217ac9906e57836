// The queue of window events. Any thread may post; the start-up thread dispatches the events in the order of
// posting.
#pragma once
#include "app/events/WEvent.h"
#include "components/IJQMain.h"
#include "platform/OutsideApi.h"

// A queued event, with the nested event loops that may handle it.
struct WQEvent {
    uint32_t loops;  // low 15 bits: the deepest nesting level, 0x7FFF for any; the other bits are flags
    WEvent event;
};
constexpr uint32_t kLoopLevelMask = 0x7FFF;
constexpr uint32_t kLoopNotWhileLoading = 0x40000;

// Returns the value of WQEvent::loops for a loop kind.
uint32_t WLoopMask(LoopKind loopKind);

MgErr WInitEventQueue();
MgErr WDisposeEventQueue();

using WDuplicateProc = void (*)(void*, void*);  // receives argument1 and argument2 of PostEvent

// Appends a copy of the event. If `unique` is set and an equal event is queued, the new one is dropped;
// `duplicate` is called if given, and the result is 0. Returns kMemErr if there is no queue or it can't grow.
MgErr PostEvent(const WEvent& event, bool unique, LoopKind loopKind, OrNull<WDuplicateProc> duplicate = nullptr,
                OrNull<void*> argument1 = nullptr, OrNull<void*> argument2 = nullptr);
extern "C" {
MgErr WQueueEvent(WEvent event, bool unique, LoopKind loopKind);  // for events that don't belong to a unit
MgErr WPostProcEvent(WProc proc, bool unique, LoopKind loopKind, int32_t nestingLevelOrAny, OrNull<void*> a = nullptr, OrNull<void*> b = nullptr,
                     OrNull<void*> c = nullptr, OrNull<void*> d = nullptr, OrNull<WHoldProc> hold = nullptr,
                     OrNull<WDuplicateProc> duplicate = nullptr, OrNull<void*> argument1 = nullptr, OrNull<void*> argument2 = nullptr);
MgErr WPostQuitEvent();
}

// The event filter is called with the queue locked and must not post. Hold procedures of events are called without
// a lock; a purge by another thread doesn't wait for them. Both return non-zero to hold an event back for now.
using WEventFilterProc = int32_t (*)(const WQEvent* entry);
extern "C" {
void WSetEventFilterProc(OrNull<WEventFilterProc> filter);

int32_t WGetNextEvent(WEvent* event);  // returns 1 if it took an event from the queue
int32_t WCountReadyEvents();
}
// WLastPostedEvent returns the number of the event posted last; numbers wrap around. WGetEventPostedUpTo
// takes the next ready event with a number up to lastNumber and returns 1, or 0 if none is ready. *more tells
// whether further events up to lastNumber are queued, including those held back.
uint32_t WLastPostedEvent();
int32_t WGetEventPostedUpTo(uint32_t lastNumber, WEvent* event, bool* more);
// Returns true if at least one event is held back neither by the filter nor by its own hold procedure.
bool WIsEventReady();

// Remove events and return their number. The predicate receives a copy of each event, and is called without a
// lock. If it throws, the purge ends.
using WEventPredicate = int32_t (*)(const WEvent* event, void* argument);
extern "C" {
int32_t WPurgeEvents(WEventPredicate predicate, OrNull<void*> argument);
int32_t WPurgeWindowEvents(Wind window);
int32_t WPurgeEventsOfType(WEventCode what);
OUTSIDE_API int32_t WPurgePostedProcEvents(WProc proc, OrNull<void*> a = nullptr, OrNull<void*> b = nullptr, OrNull<void*> c = nullptr,
                                           OrNull<void*> d = nullptr);  // null only matches null
}
// Both are called whenever an object is destroyed, to remove events about it. The predicate only receives
// events with command codes.
int32_t WPurgeCodeEvents(WEventPredicate predicate, OrNull<void*> argument);
int32_t WPurgeCallsAbout(WProc proc, const void* firstArgument);  // removes calls of proc with this first argument
