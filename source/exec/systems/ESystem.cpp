/*
 * Sets up the execution systems, finds the system for a priority and class, starts threads on
 * demand and shuts everything down. Initialization first settles every thread count from the
 * settings, then creates systems only where the count isn't 0 and gives the others an alias that
 * serves them. Lookups go through a table of these aliases. Marking a priority or class as used
 * starts nothing by itself; a later call starts the threads of systems whose priority and class
 * are both in use. Shutdown detaches the hooks before it ends the threads and frees the contexts.
 */
#include "exec/systems/ESystem.h"
#include "config/CfgTokens.h"
#include "config/ConfigManager.h"
#include "config/HardWaitBehavior.h"
#include "config/Settings.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "core/signals/CountDown.h"
#include "core/signals/Occurrence.h"
#include "exec/mirror/RemoteKQObjMethods.h"
#include "exec/systems/ESysImports.h"
#include "exec/systems/ESystemTable.h"
#include "exec/systems/ExecObserver.h"
#include "objects/remote/RTransaction.h"
#include "objects/remote/RemoteObj.h"
#include <algorithm>

using namespace fq::jq::remoteobject;

ESystem gESystems[kESystems];
// Holds aliases, so an entry leads straight to a system that has threads. Column 0 is never
// written and stays 0, the index of the user-interface system.
static int32_t gESysByPriority[kESystemPriorities][kESystemClasses];

bool gExecInitialized;
int32_t gNProcessors, gDefNParallelExecs;
int32_t gNParallelExecs;  // as the settings say; 0: all on the start-up thread, -1: each system has a setting of its own
bool gFactDefaultsUsed = true;

int32_t gExecFiltering;

static bool gUsedPriorities[kESystemPriorities];
static bool gUsedExecClasses[kESystemClasses];
static bool gUsedThreadsChanged;

constexpr int32_t kOneForEachProcessor = -1;

// What a standard system is like unless the settings say otherwise.
struct StandardESystem {
    int32_t firstOfClass;
    ThPriority priority;
    int32_t threads, fallback;
};
// Indexes run through all priorities of one class before the next class. With five priorities,
// index 8 gives priority 7 % 5 = 2 and first 6, and falls back to 7. Priority 0 has no threads by
// default and falls back upwards, to the normal system.
static constexpr StandardESystem StandardOf(int32_t index)
{
    if (index == kUISystem)
        return {0, kThNormal, 1, 0};
    constexpr int32_t kThreads[kESystemPriorities] = {0, kBuiltInRule, kBuiltInRule, kBuiltInRule, kOneForEachProcessor};
    const int32_t priority = (index - 1) % kESystemPriorities, first = index - priority;
    const int32_t lower = first == 1 ? kUISystem : kStandardNormalSystem;  // the next system below the normal one of its class
    return {first, ThPriority(priority), kThreads[priority], priority == 0 ? index + 1 : priority == 1 ? lower : index - 1};
}

static int32_t ThreadCountFor(int32_t index)
{
    if (index == kUISystem)
        return 1;
    if (gNParallelExecs == 0)
        return 0;
    const StandardESystem standard = StandardOf(index);
    int32_t count = standard.threads;
    if (standard.priority == kThVeryHigh && GetHardWaitVeryHigh())
        count = kOneForEachProcessor;
    // Own settings count only if the parallel count is -1. They then override even the count that
    // the hard-wait setting has just chosen; a value below kBuiltInRule is ignored.
    if (int32_t own; gNParallelExecs < 0 && !CfgGetDefault(kCfgI32, CfgToken(kParallelToken + index), &own))
        count = own < kBuiltInRule ? count : own;
    if (count == kBuiltInRule)
        return gNParallelExecs > 0 ? gNParallelExecs : gDefNParallelExecs;
    return count == kOneForEachProcessor ? gNProcessors : count;
}

// Returns the system that serves a system without threads: the next lower one of its class, then of the standard
// class, and finally the start-up thread's.
static int32_t AliasOf(int32_t index, const int32_t* threads)
{
    auto [first, priority, unused, current] = StandardOf(index);
    if (threads[index])
        return index;
    // Ends at the latest at the start-up thread's system, whose count is always 1.
    while (!threads[current]) {
        const int32_t other = StandardOf(current).firstOfClass;
        // On entering the standard class, the search starts again from the original priority.
        // Otherwise it would see only the normal system there, and miss those between it and the
        // original priority.
        if (other != first && other != 0) {
            first = other;
            current = first + priority;
        }
        current = StandardOf(current).fallback;
    }
    return current;
}

static void ReadParallelCount()
{
    gNProcessors = ThNumLogicalProcessors();
    // Preset for the case that there is no setting: 8 processors give 32 threads for each system
    // that follows the built-in rule.
    gNParallelExecs = gDefNParallelExecs = 4 * gNProcessors;
    gFactDefaultsUsed = CfgGetDefault(kCfgI32, CfgToken(kParallelToken), &gNParallelExecs) != kNoErr;
    gNParallelExecs = std::max(gNParallelExecs, -1);
}

static void InitStandardESystems()
{
    // All counts must be known before the first alias is sought, since a fallback can have a
    // higher index than the system it serves.
    int32_t threads[kStandardESystems];
    for (int32_t index = 0; index < kStandardESystems; index++)
        threads[index] = ThreadCountFor(index);
    for (int32_t index = 0; index < kStandardESystems; index++) {
        gESystems[index].alias = AliasOf(index, threads);
        if (threads[index])
            gESystems[index].system.reset(NewESystem(index, StandardOf(index).priority, threads[index]));
    }
    for (int32_t priority = 0; priority < kESystemPriorities; priority++)
        for (int32_t systemClass = 1; systemClass < kESystemClasses; systemClass++)
            gESysByPriority[priority][systemClass] = gESystems[(systemClass - 1) * kESystemPriorities + 1 + priority].alias;
}

// Binds the user-interface system to the start-up thread. It has no thread of its own: the start-up thread's main
// loop works off its queue.
static void BindStartUpThread()
{
    PrEQ* system = gESystems[kUISystem].system.get();
    system->wakeHook = [] { Component<IJQManager>::Get().TriggerBGAppTasks(); };
    system->isUIAway = true;
    EContext* runner = BindThreadToESystem(system, ThThreadGetCurrent(), false);
    SetOccurrenceManagerMainThreadGroupIndex(runner->occurrenceGroup);
    // The count-down manager now holds an address inside this context, so it must be cleared
    // before the contexts are freed, as FinishExec does.
    CDMgrSetSecondRegister(reinterpret_cast<uint32_t*>(&runner->slice));
}

static void InitESystems()
{
    ReadParallelCount();
    std::ranges::fill(gUsedPriorities, false);
    std::ranges::fill(gUsedExecClasses, false);
    // Classes 0 and 1 count as used from the start, but no priority does, so threads start only
    // once a priority is marked.
    gUsedExecClasses[0] = gUsedExecClasses[1] = gUsedThreadsChanged = true;
    InitStandardESystems();
    BindStartUpThread();
    InitExtraESystems();
}

// Queues the clump that this thread's own clump has made ready, so that it isn't held up while that one waits.
static void ReleaseOwnReadyElement()
{
    if (EContext* runner = GetCurrentECTX())
        ReleaseReadyElement(runner);
}

MgErr InitExec()
{
    gExecSystemCheckQElements = ReadSetting("checkQElements");
    gExecFiltering = ReadSetting("FilterExec");
    const MgErr err = CodeOf([] {
        InitESystems();
        OrThrow(RegisterRKQMethods());
        OrThrow(ExecObserverDispatcher::GetInstance()->Init(4));
        SetThWaitHook(ReleaseOwnReadyElement);
        CDMgrSetProc(ExecBreakOutRoutine);
        OrThrow(CDMgrInit());
    });
    // Until this is set, the ticker's routine returns at once, so ticks that arrive during the
    // set-up don't touch half-built systems. After an error, UninitExec takes down whatever was
    // set up.
    gExecInitialized = !err;
    if (err)
        UninitExec();
    return err;
}

static void FinishExec()
{
    DBG_REPORT(kDPrintf, "FINISH EXEC: Start");
    // The hooks and the ticker go first, because they reach into contexts that are freed below.
    SetThWaitHook(nullptr);
    (void)CDMgrSetProc(nullptr);
    CDMgrFinish();
    CDMgrSetSecondRegister(nullptr);
    if (auto& system = gESystems[kUISystem].system)
        system->wakeHook = nullptr;
    ForEachEContext([](EContext* runner) {  // tells all threads before waiting for any, so that they end at the same time
        runner->alive = 0;
        // A running thread notices the cleared slice, while a thread with nothing to run waits for
        // its event, so both are needed.
        runner->Interrupt();
        ThEventSignal(runner->event);
    });
    ForEachESystem([](PrEQ* system) { EndESystemThreads(system, "FE: waiting for thread "); });
    UninitExtraESystems();
    // Destroys the systems, which is possible only after their threads have been waited for above.
    for (ESystem& entry : gESystems)
        entry = {};
}

static void ReportLeak(const char* counter, int32_t left)
{
    if (left)
        DBG_REPORT(kDWarnInternal, "Leaking " << counter << " = " << left);
}

void UninitExec()
{
    gExecInitialized = false;
    ExecObserverDispatcher::GetInstance()->Uninit();
    FinishExec();
    ReportLeak("gRemoteObjCnt", RemoteObj::LiveCount());
    ReportLeak("gRMethodCnt", RMethod::LiveCount());
    ReportLeak("M_RTransactionCnt", RTransaction::LiveCount());
    DBG_REPORT(kDPrintf, "FINISH EXEC: Completed");
}

PrEQ* GetESystem(ESystemIndex index)
{
    const ESystem& entry = gESystems[PlaceOf(index)];
    // A standard system without threads has no object, so its alias, which always has one, answers
    // instead.
    return (entry.system ? entry : gESystems[entry.alias]).system.get();
}

int32_t ESystemClass(ESystemIndex index)
{
    if (IsExtraESystem(index))
        return kExtraESystemClass;
    // With five priorities, indexes 1 to 5 give class 1, and 7 gives 6 / 5 + 1 = 2.
    return index == kUISystem ? 0 : (index - 1) / kESystemPriorities + 1;
}

// The priority is limited because units of subroutine priority, which is above all of these, can run by themselves,
// too.
const int32_t* ESystemIndexEntry(int32_t priority) { return gESysByPriority[std::clamp(priority, 0, kESystemPriorities - 1)]; }

int32_t ESystemIndexFor(int32_t priority, int32_t systemClass)
{
    // A class outside the table is treated as the standard class, 1.
    return ESystemIndexEntry(priority)[systemClass >= 0 && systemClass < kESystemClasses ? systemClass : 1];
}

static void Mark(bool& used)
{
    // Only a first use sets the flag, so repeated marking doesn't cause another pass over the
    // systems.
    gUsedThreadsChanged |= !used;
    used = true;
}

// A priority outside the range is ignored rather than limited, and so is a class that is too high.
// A negative class marks class 1, matching the lookup above.
void MarkESystemUsed(int32_t priority, int32_t systemClass)
{
    if (priority >= 0 && priority < kESystemPriorities)
        Mark(gUsedPriorities[priority]);
    if (systemClass < kESystemClasses)
        Mark(gUsedExecClasses[systemClass < 0 ? 1 : systemClass]);
}

MgErr StartThreadsForUsedPriorities(int32_t priority)
{
    if (priority >= 0 && priority < kESystemPriorities)
        Mark(gUsedPriorities[priority]);
    if (!gUsedThreadsChanged)
        return kNoErr;
    // Begins at 1 because the start-up thread is already bound to system 0. Each pass also calls
    // StartESystemThreads again for systems that earlier passes have started.
    for (int32_t index = 1; index < kStandardESystems; index++)
        if (gUsedPriorities[StandardOf(index).priority] && gUsedExecClasses[ESystemClass(index)])
            if (MgErr err = StartESystemThreads(index))
                return err;
    // Reached only if every start succeeded; after an error the flag stays set, and the next call
    // tries again.
    gUsedThreadsChanged = false;
    return kNoErr;
}
