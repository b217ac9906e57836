// Posts events to the application window, and says at which depth of nested unit calls the main loop may
// handle them.
#pragma once
#include "app/events/WEventQueue.h"
#include "components/IJQMain.h"
#include "platform/OutsideApi.h"

enum PostNesting : int32_t {
    kPostAnyLevel = -1,
    kPostRootLevel = 0,
    // Events from the main thread wait until the units that it calls in the meantime have returned. Events
    // from other threads and from program code are handled at any depth.
    kPostOwnLevel = 1,
};
int32_t EventNestingLevelFor(PostNesting nestingMode);

OUTSIDE_API extern "C" MgErr WPostEvent(WEvent event, bool unique, LoopKind loopKind);
MgErr WPostEventNested(WEvent event, bool unique, LoopKind loopKind, PostNesting nestingMode);
MgErr PostAppEvent(WProc proc, bool unique, LoopKind loopKind, void* const args[4], PostNesting nestingMode,
                   OrNull<WHoldProc> hold = nullptr, OrNull<WDuplicateProc> duplicate = nullptr, OrNull<void*> argument1 = nullptr,
                   OrNull<void*> argument2 = nullptr);
// Posts a command code with up to eight arguments to the main event procedure. CODE_EVENTS lists the
// arguments of each code.
MgErr WPostCodeEvent(OrNull<Wind> window, CodeEvent code, const uint32_t args[8], bool unique, LoopKind loopKind, PostNesting nestingMode);

// Returns true if the event must not run now because files are being loaded. loops is the event's
// WQEvent::loops.
bool IgnoreDueToNestingFlags(uint32_t loops);

class LoadState;

struct NestedCallState {
    int32_t eventLoopLevel;
    LoadState* load;  // set aside during the call: units that it loads aren't part of the caller's load
};
void NestedCallScope(bool enter, NestedCallState* stateInOut);  // call before and after a nested unit call on the main loop
