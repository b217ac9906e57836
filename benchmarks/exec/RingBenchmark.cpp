// What it takes to hand over from one clump to the next: rings of 100 clumps, one ring for each thread.
#include "exec/systems/ExecThreadLoop.h"
#include "gencode/CallbackModule.h"
#include "support/ClumpSpace.h"
#include "support/LoadedCode.h"
#include "support/RunningExec.h"
#include "support/TempRoot.h"
#include <benchmark/benchmark.h>
#include <deque>

namespace {

const RTRoutine kRoutines[] = {AsRTRoutine(CondSchedClmp)};

class RingCallbacks : public gencode::CallbackModule_T<RingCallbacks, 97, 1> {
public:
    using CallbackModule_T::CallbackModule_T;
    static constexpr const char* M_name = "RingCallbacks";
};

CodeBlock RingCode()
{
    static RingCallbacks module(kRoutines);
    RegisterCallbackModule(&module);
    return CodeBlock::Load(CODE_BLOCKS "/ring.code");
}

struct Ring { volatile int left; double value; };
constexpr int kHandOvers = 2000000;

void HandOver(benchmark::State& state, const char* routine)
{
    TempRoot root;
    LoadedCode code(RingCode());
    if (code.Patch())
        abort();
    const size_t threads = size_t(state.range(0));
    RunningExec exec("token139=" + std::to_string(threads) + "\n");
    if (StartESystemThreads(kStandardNormalSystem))
        abort();
    std::deque<ClumpSpace<Ring, 100>> rings(threads);
    for (auto& ring : rings)
        for (QElement& clump : ring.clumps)
            clump.resumePoint = code.Routine(routine);
    for (auto _ : state) {
        for (auto& ring : rings)
            ring.data.left = kHandOvers;
        for (auto& ring : rings)
            EnQRunQ(&ring.clumps[0]);
        for (auto& ring : rings)
            while (ring.data.left > 0)
                ThSleep(1);
    }
    state.SetItemsProcessed(state.iterations() * int64_t(threads) * kHandOvers);
    // In the table: nanoseconds of one hand-over of all threads together.
    state.counters["Mps"] = benchmark::Counter(double(state.iterations()) * double(threads) * kHandOvers / 1e6, benchmark::Counter::kIsRate);
}

}  // namespace

BENCHMARK_CAPTURE(HandOver, queued, "Queued")->Arg(1)->Arg(2)->Arg(4)->Arg(8)->UseRealTime();
BENCHMARK_CAPTURE(HandOver, inline, "Inline")->Arg(1)->Arg(2)->Arg(4)->Arg(8)->UseRealTime();
