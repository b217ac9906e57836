// The window-event queue: any thread posts, the start-up thread dispatches in the order of posting.
#pragma once
#include "app/events/WEvent.h"
#include "components/IJQMain.h"
#include "platform/OutsideApi.h"

// Which of the nested event loops may handle an event.
struct WQEvent {
    uint32_t loops;  // the deepest nesting level in the low 15 bits, 0x7FFF for any; flags above
    WEvent event;
};
constexpr uint32_t kLoopLevelMask = 0x7FFF;
constexpr uint32_t kLoopNotWhileLoading = 0x40000;

// The loop word of a loop kind.
uint32_t WLoopMask(LoopKind loopKind);

MgErr WInitEventQueue();
MgErr WDisposeEventQueue();

using WDuplicateProc = void (*)(void*, void*);  // gets the two arguments that are given beside it

// Appends a copy. A unique event that equals a queued one is dropped: the duplicate procedure, if any, is
// called instead, and the result is 0. kMemErr: no queue, or it cannot grow.
MgErr PostEvent(const WEvent& event, bool unique, LoopKind loopKind, OrNull<WDuplicateProc> duplicate = nullptr,
                OrNull<void*> argument1 = nullptr, OrNull<void*> argument2 = nullptr);
extern "C" {
MgErr WQueueEvent(WEvent event, bool unique, LoopKind loopKind);  // for events that are no unit's
MgErr WPostProcEvent(WProc proc, bool unique, LoopKind loopKind, int32_t nestingLevelOrAny, OrNull<void*> a = nullptr, OrNull<void*> b = nullptr,
                     OrNull<void*> c = nullptr, OrNull<void*> d = nullptr, OrNull<WHoldProc> hold = nullptr,
                     OrNull<WDuplicateProc> duplicate = nullptr, OrNull<void*> argument1 = nullptr, OrNull<void*> argument2 = nullptr);
MgErr WPostQuitEvent();
}

// Both are called with the queue locked: they must not post. Non-zero holds an event back for now.
using WEventFilterProc = int32_t (*)(const WQEvent* entry);
extern "C" {
void WSetEventFilterProc(OrNull<WEventFilterProc> filter);

int32_t WGetNextEvent(WEvent* event);  // 1: taken
int32_t WCountReadyEvents();
}
// Events are numbered as they are posted; the numbers wrap. *more: others up to that one are queued, or held back.
uint32_t WLastPostedEvent();
int32_t WGetEventPostedUpTo(uint32_t lastNumber, WEvent* event, bool* more);  // lastNumber: of WLastPostedEvent
bool WIsEventReady();  // nobody holds it back, not even who posted it

// The number of events removed. The predicate gets a copy, without a lock held; what it throws ends the purge.
using WEventPredicate = int32_t (*)(const WEvent* event, void* argument);
extern "C" {
int32_t WPurgeEvents(WEventPredicate predicate, OrNull<void*> argument);
int32_t WPurgeWindowEvents(Wind window);
int32_t WPurgeEventsOfType(WEventCode what);
OUTSIDE_API int32_t WPurgePostedProcEvents(WProc proc, OrNull<void*> a = nullptr, OrNull<void*> b = nullptr, OrNull<void*> c = nullptr,
                                           OrNull<void*> d = nullptr);  // with just these arguments: null is no "any"
}
// Each object that ends asks for these two. The predicate sees events with command codes only.
int32_t WPurgeCodeEvents(WEventPredicate predicate, OrNull<void*> argument);
int32_t WPurgeCallsAbout(WProc proc, const void* firstArgument);  // calls of the procedure with this first argument
