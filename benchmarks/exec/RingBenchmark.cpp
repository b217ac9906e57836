// What it takes to hand over from one clump to the next: rings of 100 clumps, one ring for each thread.
#include "exec/ClumpCode.h"
#include "exec/systems/ExecThreadLoop.h"
#include "gencode/CallbackModule.h"
#include "support/ClumpSpace.h"
#include "support/LoadedCode.h"
#include "support/Mailbox.h"
#include "support/RunningExec.h"
#include "support/TempRoot.h"
#include <benchmark/benchmark.h>
#include <csetjmp>
#include <deque>
#include <thread>

namespace {

// The table and the module's number must agree with RT_ROUTINE(97, 0) in ring.c: module 97, with
// this one routine at index 0.
const RTRoutine kRoutines[] = {AsRTRoutine(CondSchedClmp)};

class RingCallbacks : public gencode::CallbackModule_T<RingCallbacks, 97, 1> {
public:
    using CallbackModule_T::CallbackModule_T;
    static constexpr const char* M_name = "RingCallbacks";
};

CodeBlock RingCode()
{
    // The module is static because its address stays registered after the return, and it is
    // registered before the code that calls into it is loaded.
    static RingCallbacks module(kRoutines);
    RegisterCallbackModule(&module);
    return CodeBlock::Load(CODE_BLOCKS "/ring.code");
}

// The layout must equal that of Ring in ring.c, which reaches this data through the variable
// store. left is volatile since the waiting loops read it while other threads count it down.
struct Ring { volatile int left; double value; };
constexpr int kHandOvers = 500000;
constexpr int kPasses = 2000;

void HandOver(benchmark::State& state, const char* routine)
{
    TempRoot root;
    LoadedCode code(RingCode());
    if (code.Patch())
        abort();
    const size_t threads = size_t(state.range(0));
    RunningExec exec("ParallelExecutions=" + std::to_string(threads) + "\n");
    if (StartESystemThreads(kStandardNormalSystem))
        abort();
    std::deque<ClumpSpace<Ring, 100>> rings(threads);
    for (auto& ring : rings)
        for (QElement& clump : ring.clumps)
            clump.resumePoint = code.Routine(routine);
    // One batch counts the hand-overs of all rings: 4 threads make 2,000,000.
    while (state.KeepRunningBatch(int64_t(threads) * kHandOvers)) {
        // left has to be set before the ring's first clump is queued, or that clump would find
        // nothing left and end the ring at once.
        for (auto& ring : rings)
            ring.data.left = kHandOvers;
        for (auto& ring : rings)
            EnQRunQ(&ring.clumps[0]);
        for (auto& ring : rings)
            while (ring.data.left > 0)
                ThSleep(1);
    }
}

// Two clumps on systems with one thread each make each other ready.
void PassOurs(benchmark::State& state)
{
    TempRoot root;
    LoadedCode code(RingCode());
    if (code.Patch())
        abort();
    RunningExec exec("ParallelExecutions=1\n");
    if (StartESystemThreads(2) || StartESystemThreads(7))
        abort();
    ClumpSpace<Ring, 2> ring;
    // The table puts the clumps on systems 2 and 7, so that every hand-over has to wake or reach
    // another thread.
    PrEQ* systems[kQEFirstClump + 1] = {};
    systems[kQEFirstClump - 1] = GetESystem(2);
    systems[kQEFirstClump] = GetESystem(7);
    ring.header.elementSystems = systems;
    for (QElement& clump : ring.clumps)
        clump.resumePoint = code.Routine("Queued");
    while (state.KeepRunningBatch(kPasses)) {
        ring.data.left = kPasses;
        EnQRunQ(&ring.clumps[0]);
        while (ring.data.left > 0)
            ThSleep(1);
    }
}

void PassPeer(benchmark::State& state)
{
    Mailbox there, back;
    std::thread other([&] {
        // The other thread sends back one less than it took, and a 0 ends it.
        while (int value = there.Take())
            back.Put(value - 1);
    });
    while (state.KeepRunningBatch(kPasses))
        for (int left = kPasses; left > 1; left = back.Take() - 1)
            there.Put(left);
    // Without this 0 the other thread would go on waiting and join would not return.
    there.Put(0);
    other.join();
}

void* Ended(QElement*) { return nullptr; }

void EnterOurs(benchmark::State& state)
{
    QElement clump{};
    int32_t slice = 1;
    for (auto _ : state)
        benchmark::DoNotOptimize(EnterClumpCode(reinterpret_cast<void*>(Ended), nullptr, &slice, &clump, 0));
}

void EnterPeer(benchmark::State& state)
{
    sigjmp_buf frame;
    // Being volatile, the pointer is read anew each time, so the compiler cannot put the empty
    // routine in place of the call.
    void* (*volatile routine)(QElement*) = Ended;
    // sigsetjmp first gives 0 and the routine runs; the jump then makes it give 1, which skips the
    // body and starts the next turn. The 0 argument leaves the signal mask out.
    for (auto _ : state)
        if (!sigsetjmp(frame, 0)) {
            routine(nullptr);
            siglongjmp(frame, 1);
        }
}

}  // namespace

BENCHMARK(EnterOurs)->Name("enter clump code and return/ours");
BENCHMARK(EnterPeer)->Name("enter clump code and return/peer");
// The work is done on other threads, so the processor time of this one would miss it.
BENCHMARK(PassOurs)->Name("from thread to thread/ours")->UseRealTime();
BENCHMARK(PassPeer)->Name("from thread to thread/peer")->UseRealTime();
// The number of threads, and of rings, stands behind the name; the time is that of one hand-over of all together.
BENCHMARK_CAPTURE(HandOver, queued, "Queued")->Name("hand over through the scheduler")->Arg(1)->Arg(2)->Arg(4)->Arg(8)->UseRealTime();
BENCHMARK_CAPTURE(HandOver, inline, "Inline")->Name("hand over inline")->Arg(1)->Arg(2)->Arg(4)->Arg(8)->UseRealTime();
