#include "app/events/PostEvents.h"
#include "app/AppState.h"
#include "app/events/EventLoop.h"
#include "app/interfaces/JQMainImports.h"
#include "core/DebugStream.h"
#include "exec/systems/ESystem.h"
#include "linker/graph/LoadState.h"
#include <algorithm>
#include <utility>

constinit JQMainImports gJQMainImports{};

int32_t EventNestingLevelFor(PostNesting nestingMode)
{
    if (nestingMode == kPostRootLevel || nestingMode == kPostAnyLevel)
        return nestingMode;
    if (nestingMode != kPostOwnLevel)
        DBG_REPORT(kDWarn, "Event posted with invalid call instrument nesting level");
    // Events posted by other threads, or by program code, may be what the next unit called by the main thread
    // waits for.
    return IsUIExecSystemThread() && !IsInExec() ? gJQInternals.callNestingLevel : -1;
}

MgErr WPostEvent(WEvent event, bool unique, LoopKind loopKind) { return WPostEventNested(event, unique, loopKind, kPostOwnLevel); }

MgErr WPostEventNested(WEvent event, bool unique, LoopKind loopKind, PostNesting nestingMode)
{
    event.level = EventNestingLevelFor(nestingMode);
    return PostEvent(event, unique, loopKind);
}

MgErr PostAppEvent(WProc proc, bool unique, LoopKind loopKind, void* const args[4], PostNesting nestingMode, OrNull<WHoldProc> hold,
                   OrNull<WDuplicateProc> duplicate, OrNull<void*> argument1, OrNull<void*> argument2)
{
    return WPostProcEvent(proc, unique, loopKind, EventNestingLevelFor(nestingMode), args[0], args[1], args[2], args[3], hold, duplicate, argument1, argument2);
}

MgErr WPostCodeEvent(OrNull<Wind> window, CodeEvent code, const uint32_t args[8], bool unique, LoopKind loopKind, PostNesting nestingMode)
{
    WEvent event;
    event.what = -kWEventCode;
    event.window = window;
    event.command.code = code;
    std::copy_n(args, 8, event.command.args);
    return WPostEventNested(event, unique, loopKind, nestingMode);
}

bool IgnoreDueToNestingFlags(uint32_t loops) { return (loops & kLoopNotWhileLoading) && gLoadState; }

void NestedCallScope(bool enter, NestedCallState* stateInOut)
{
    gJQInternals.callNestingLevel += enter ? 1 : -1;
    WProxyRootLoop(enter, &stateInOut->eventLoopLevel);
    if (enter)
        stateInOut->load = std::exchange(gLoadState, nullptr);
    else
        gLoadState = stateInOut->load;
}
