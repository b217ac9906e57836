/*
 * Lets other components reach the main loop, its timers, the application state and the status log
 * through one stateless object. Most methods only translate a call: they add the application
 * window or the nesting rules that the event functions need, and drop results that the interface
 * doesn't report. Posted procedures and events go to the queue with a loop kind and a nesting
 * level, which decide where they may run.
 */
#include "app/interfaces/JQMainInterface.h"
#include "app/AppState.h"
#include "app/events/EventLoop.h"
#include "app/events/PostEvents.h"
#include "app/events/WTimers.h"
#include "app/start/StartUp.h"
#include "app/texts/ResourceService.h"
#include "app/texts/StatusLog.h"
#include "components/IAppServerExec.h"
#include "components/IRTProtocol.h"
#include "config/Settings.h"
#include "context/JQContext.h"
#include "exec/dataspace/DSHeader.h"
#include "exec/systems/EContext.h"

MgErr JQMainInterface::WPostUserProc(const PostedCall& call)
{
    // The two choices depend on what the call disturbs. With kNothing it keeps its own loop kind
    // and may run at any level. With kCalls it needs both the outermost loop and the root level.
    // With any other value it needs the outermost loop, but any level will do.
    const LoopKind loopKind = call.disturbs == Disturbs::kNothing ? call.loopKind : kOutermostLoop;
    const PostNesting level = call.disturbs == Disturbs::kCalls ? kPostRootLevel : kPostAnyLevel;
    return PostAppEvent(call.proc, call.unique, loopKind, call.args, level, call.hold);
}

int32_t JQMainInterface::PurgePostedProcs(PostedProc proc, void* firstArgument) { return WPurgeCallsAbout(proc, firstArgument); }

// The :: is needed here and in the similar methods below, since the plain name would find the
// method itself and recurse.
bool JQMainInterface::WIsAtRootLevel() { return ::WIsAtRootLevel(); }
MgErr JQMainInterface::ReleaseAppResources() { return CloseBoundApp(); }
void JQMainInterface::WQuit() { (void)::WQuit(); }
bool JQMainInterface::IsAppExiting() { return ::IsAppExiting(); }

MgErr JQMainInterface::PostUserEvent(CodeEvent code, const uint32_t (&args)[8], Bool32 unique)
{
    // The event may be handled in any loop and at any nesting level, so its handler has to cope
    // with running inside other work.
    return WPostCodeEvent(wAPPWIND, code, args, unique, kAnyLoop, kPostAnyLevel);
}

// Timers belong to the application window, so the id alone tells them apart. KillTimer has to get
// the id that was used here.
void JQMainInterface::StartTimer(int32_t timerId, uint32_t delayMs) { (void)WStartTimer(wAPPWIND, delayMs, timerId); }
void JQMainInterface::KillTimer(int32_t timerId) { (void)WKillTimer(wAPPWIND, timerId); }

bool JQMainInterface::IgnoreDueToNestingFlags(uint32_t loops) { return ::IgnoreDueToNestingFlags(loops); }
uint32_t JQMainInterface::WLoopMask(LoopKind loopKind) { return ::WLoopMask(loopKind); }

int32_t JQMainInterface::UIThreadExecutionStatus(OrNull<EContext*> runner)
{
    // Each step allows for null: no runner, a runner with no running element, or an element
    // without a data space. In these cases the unit counts as not remote, and the other three
    // conditions decide.
    const QElement* const running = runner ? runner->running.Get() : nullptr;
    const JQContext* const unitContext = running && running->dataSpace ? DSGetKQContext(running->dataSpace) : nullptr;
    return (unitContext && unitContext->IsRemoteExecution()) || GetAppState()->SystemStateActive() ||
           Component<IAppServerExec>::Get().AppServerActive() || Component<IRTProtocol>::Get().RecentProtocolActivity();
}

// Gives the address of the global itself, not of a copy, so a write through the pointer changes it
// for all users.
void* JQMainInterface::GetJQInternalStructRect() { return &gJQInternals; }
void JQMainInterface::RecordStatusPStr(ConstPStr line) { ::RecordStatusPStr(line); }
int32_t JQMainInterface::SystemStateActive() { return GetAppState()->SystemStateActive(); }
void JQMainInterface::SetSystemActive(Bool32 active) { GetAppState()->SetSystemActive(active); }
int32_t JQMainInterface::AnxiousMemoryDeallocation() { return GetSetting("AnxiousMemoryDeallocation"); }

JQMainInterface* GetJQMainInterface()
{
    // constinit makes the compiler check that the object needs no code to initialise it, so it can
    // be used at any time during start-up.
    static constinit JQMainInterface main;
    return &main;
}
