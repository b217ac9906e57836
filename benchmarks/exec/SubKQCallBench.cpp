// A call of another unit that others call, too, beside a function behind a lock.
#include "exec/calls/SubKQCalls.h"
#include "support/ClumpSpace.h"
#include "support/RunningExec.h"
#include "support/TempRoot.h"
#include <benchmark/benchmark.h>
#include <mutex>

namespace {

// Neither inlined nor optimised away, so both benchmarks pay for the same real call.
[[gnu::noinline]] void Work(int& data) { benchmark::DoNotOptimize(++data); }

void CallUnit(benchmark::State& state)
{
    TempRoot root;
    RunningExec exec;
    ClumpSpace<int, 1> callee, caller;
    if (InitKQEntryRec(&callee.header.entry, true, 0))
        abort();
    QElement* const clump = &caller.clumps[0];
    EContext* const runner = GetCurrentECTX();
    for (auto _ : state) {
        // Every turn starts with a fresh slice, so that one used up earlier does not decide how
        // this call ends.
        runner->slice = 1;
        // Getting the callee's own header back means that the caller may go in at once; with no
        // other caller around, anything else is a failure.
        if (AcquireDSStaticProc(&callee.header, clump, 0, kCallSerial) != &callee.header)
            abort();
        Work(callee.data);
        // The caller's clump then stands in a run queue and has to leave it, because the next turn
        // uses the same clump.
        if (ReleaseDSStaticProc(&callee.header, clump, kCallSerial))  // the time slice was over
            RemESystemRunQ(GetESystem(kUISystem), clump);
    }
    DisposeKQEntryRec(&callee.header.entry);
}

void CallLocked(benchmark::State& state)
{
    std::mutex mutex;
    int data = 0;
    for (auto _ : state) {
        const std::lock_guard guard(mutex);
        Work(data);
    }
}

}  // namespace

BENCHMARK(CallUnit)->Name("serial call of a sub-unit/ours");
BENCHMARK(CallLocked)->Name("serial call of a sub-unit/peer");
