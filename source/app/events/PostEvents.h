// How components post to the application window, and at which depth of nested calls the main loop takes it.
#pragma once
#include "app/events/WEventQueue.h"
#include "components/IJQMain.h"
#include "platform/OutsideApi.h"

enum PostNesting : int32_t {
    kPostAnyLevel = -1,
    kPostRootLevel = 0,
    kPostOwnLevel = 1,  // what the main thread posts comes behind the units that it calls meanwhile; all else at any level
};
int32_t EventNestingLevelFor(PostNesting nestingMode);

OUTSIDE_API extern "C" MgErr WPostEvent(WEvent event, bool unique, LoopKind loopKind);
MgErr WPostEventNested(WEvent event, bool unique, LoopKind loopKind, PostNesting nestingMode);
MgErr PostAppEvent(WProc proc, bool unique, LoopKind loopKind, void* const args[4], PostNesting nestingMode,
                   OrNull<WHoldProc> hold = nullptr, OrNull<WDuplicateProc> duplicate = nullptr, OrNull<void*> argument1 = nullptr,
                   OrNull<void*> argument2 = nullptr);
// A command code for the main event procedure, with up to eight arguments.
MgErr WPostCodeEvent(OrNull<Wind> window, CodeEvent code, const uint32_t args[8], bool unique, LoopKind loopKind, PostNesting nestingMode);  // args: what the code's row in CODE_EVENTS names

// True while a load holds back the events that must not run during one.
bool IgnoreDueToNestingFlags(uint32_t loops);

class LoadState;

struct NestedCallState {
    int32_t eventLoopLevel;
    LoadState* load;  // the unit that is called may load others, which are no part of it
};
void NestedCallScope(bool enter, NestedCallState* stateInOut);  // around a unit's nested call on the main loop
