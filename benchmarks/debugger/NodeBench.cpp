// Nodes of units with debugging support: passed while nobody watches them, and held until the debugger lets go.
#include "debugger/DebuggedUnit.h"
#include "exec/ClumpCode.h"
#include "exec/interfaces/IJQManager.h"
#include "exec/running/KQNormalCRoutine.h"
#include "exec/running/UnitRun.h"
#include "exec/systems/ExecQ.h"
#include "support/Kept.h"
#include "support/LoadedCode.h"
#include "support/Mailbox.h"
#include "support/RunningExec.h"
#include "support/TempRoot.h"
#include "types/kinds/TestDatum.h"
#include <benchmark/benchmark.h>
#include <thread>

namespace {

// Times nodes in units that can be debugged: passing one that nobody watches, and holding a clump
// at a breakpoint until it is fired. Program sets up the loaded code, the threads and the unit,
// whose variable store is this struct; the routines in nodes.c read it as their struct Data, so
// the fields must agree in order and type. The peers are a routine that returns at once and two
// threads that wake each other.
struct StepData { void* engine; SStepArgs* args; volatile int left; };

struct Program {
    Program()
    {
        if (PathRef::Init() || code.Patch() || StartESystemThreads(kStandardNormalSystem))
            abort();
        args.node = args.nodeToReport = 2;
        unit.header->codeBase = static_cast<uint8_t*>(code.Routine("Node"));
        unit.header->variableStore = &data;
    }
    // This runs before the members are destroyed, so the unit no longer points into the loaded
    // code when it goes.
    ~Program() { unit.header->codeBase = nullptr; }

    TempRoot root;
    AlignedTypes types;
    LoadedCode code{CodeBlock::Load(CODE_BLOCKS "/nodes.code")};
    RunningExec exec;
    DebuggedUnit unit;
    SStepArgs args{};
    StepData data{reinterpret_cast<void*>(Skidoodle), &args, 0};
};

void Pass(benchmark::State& state)
{
    auto& program = Kept<Program>();
    QElement* const clump = program.unit.clump;
    for (auto _ : state) {
        // Set anew for each pass, as these are the two fields that BeforeNode in nodes.c fills
        // before it hands over to the engine.
        clump->savedResumePoint = &program.args;
        clump->stage = kStageBeforeNode;
        benchmark::DoNotOptimize(KQNormalCRoutine(program.unit.header, clump));
    }
}

void EnterCode(benchmark::State& state)
{
    auto& program = Kept<Program>();
    void* const nothing = program.code.Routine("Nothing");
    int32_t slice = 1;
    for (auto _ : state)
        benchmark::DoNotOptimize(EnterClumpCode(nothing, program.unit.header, &slice, program.unit.clump, 0));
}

constexpr int kStops = 200;

// The main loop sleeps until it hears of the clump. Not on a semaphore of the standard library: that one looks again and
// again for a while, and its thread may never sleep.
struct MainLoop : IJQManager {
    MainLoop() { Component<IJQManager>::Provide(this); }
    ~MainLoop() { Component<IJQManager>::Provide(nullptr); }
    void TriggerBGAppTasks() override { wakes.Put(1); }
    Mailbox wakes;
};

void Hold(benchmark::State& state)
{
    // Drops what Pass or EnterCode kept, so that the Program made next is not a second one beside
    // it.
    gKept.reset();
    Program program;
    MainLoop loop;
    KQDebugger& debugger = program.unit.debugger;
    debugger.ChangeBreakPoint(2, true, true);
    while (state.KeepRunningBatch(kStops)) {
        // Node counts down and returns to BeforeNode while something is left, so 200 gives exactly
        // 200 stops before the clump ends.
        program.data.left = kStops;
        program.unit.clump->resumePoint = program.code.Routine("BeforeNode");
        EnqPrRunQ(kStandardNormalSystem, program.unit.clump);
        for (int i = 0; i < kStops; i++) {
            // The question comes before the sleep and again after each wake, since a wake alone
            // doesn't prove that the clump has stopped.
            while (!debugger.GetPendingNodeIdx(nullptr, nullptr)) {
                (void)loop.wakes.Take();
                DebuggerDoPendingWork();
            }
            debugger.Fire(2);
        }
        while (program.data.left > 0)  // the last one that was fired may not run yet
            std::this_thread::yield();
        // The next batch queues the same clump again, so the unit has to be idle first.
        WaitForDataSpaceIdle(program.unit.header);
    }
}

void WakeEachOther(benchmark::State& state)
{
    Mailbox there, back;
    std::thread other([&] {
        while (there.Take())
            back.Put(1);
    });
    for (auto _ : state) {
        there.Put(1);
        (void)back.Take();
    }
    // A 0 ends the other thread's loop. It has to be joined before the mailboxes it uses go out of
    // scope.
    there.Put(0);
    other.join();
}

}  // namespace

BENCHMARK(Pass)->Name("pass an unmarked node/ours");
BENCHMARK(EnterCode)->Name("pass an unmarked node/peer");
// The work happens partly on another thread while this one sleeps, which the CPU time of this
// thread would not show.
BENCHMARK(Hold)->Name("hold a clump and fire it/ours")->UseRealTime();
BENCHMARK(WakeEachOther)->Name("hold a clump and fire it/peer")->UseRealTime();
