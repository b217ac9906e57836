// What it costs to watch a program: a probe on a wire, and the profiler.
#include "LoadedUnit.h"
#include "components/IContextProfiler.h"
#include "components/IProbeRuntime.h"
#include "context/ContextApi.h"
#include "core/HRTime.h"
#include "exec/dataspace/DataSpace.h"
#include "exec/profiling/KQProfile.h"
#include <cstdio>
#include <cstring>

// -- A number with its text

static void Probe(benchmark::State& state)
{
    // The gauge is loaded only if the pipe was, so a null gauge stands for either failure.
    Gexon *const pipe = Load(state, "pipe.kq"), *const gauge = pipe ? Load(state, "gauge.kq") : nullptr;
    if (!gauge)
        return;
    constexpr uint32_t kPump = 2, kFlow = 1;
    constexpr uint8_t kHasProbes = 1;
    IProbeRuntime& probes = Component<IProbeRuntime>::Get();
    DataSpace* const dataSpace = pipe->m_execution.dataBlock;
    if (probes.HookProbe(gauge, dataSpace, kPump, kFlow))
        return state.SkipWithError("no probe");
    // Only the update is timed. It names the same flow and data space as the hook did.
    for (auto _ : state)
        benchmark::DoNotOptimize(probes.NodeProbeUpdate(kFlow, 1, dataSpace, &dataSpace->Header()->clumps[0], kHasProbes));
    // The probe is unhooked while the gauge that it was hooked with and the data space that it
    // watches are both still there.
    probes.UnhookProbe(gauge);
    RemoveUnit(gauge);
    RemoveUnit(pipe);
}
BENCHMARK(Probe)->Name("show a number in a probe/ours");

static void CopyAndPrint(benchmark::State& state)
{
    double flow = 12.5, shown;
    char text[32];
    for (auto _ : state) {
        // The compiler must take flow as changed here, or it could copy and print the number once
        // for all rounds.
        benchmark::DoNotOptimize(flow);
        std::memcpy(&shown, &flow, sizeof shown);
        std::snprintf(text, sizeof text, "%g", shown);
        benchmark::DoNotOptimize(text);
    }
}
BENCHMARK(CopyAndPrint)->Name("show a number in a probe/peer");

// -- Calls

static constexpr int kRounds = 10000;

// Runs the same units with the profiler on or off; beside is called after each run, within the
// measured time.
template <class Beside> static void Call(benchmark::State& state, bool profiled, Beside beside)
{
    Gexon *const called = Load(state, "small.kq"), *const unit = called ? Load(state, "rounds.kq") : nullptr;
    if (!unit)
        return;
    gKQProfile.mode = profiled;
    Component<IContextProfiler>::Get().SetProfilerState(profiled, GetMyComputerJQContext());
    // One run of the unit counts as 10,000 iterations, so the time shown is that of one call. No
    // count is handed over: rounds.kq has to make that many calls by itself.
    while (state.KeepRunningBatch(kRounds)) {
        if (ContextRunKQ(unit, 0, false, 0))
            return state.SkipWithError("the unit did not run");
        while (unit->m_execution.GetKQExecState() & kKQActive) {
            (void)GetOSEventProcessor()->HandleEvent(true, nullptr);  // the processor belongs to the unit
            RunIdleStep(true);
        }
        beside();
    }
    // Both switches outlast this benchmark. Left on, they would have the peer profiled too.
    gKQProfile.mode = 0;
    Component<IContextProfiler>::Get().SetProfilerState(false, GetMyComputerJQContext());
    RemoveUnit(unit);  // and what only it calls
}

static void CallProfiled(benchmark::State& state) { Call(state, true, [] {}); }
BENCHMARK(CallProfiled)->Name("call a profiled unit/ours")->UseRealTime();

static void CallAndReadClock(benchmark::State& state)
{
    Call(state, false, [] {
        _HRTime now;
        // 30,000 readings for 10,000 calls, so three for each. Beside an unprofiled run, that
        // leaves as the difference what the profiler costs beyond them.
        for (int i = 0; i < 3 * kRounds; i++)
            benchmark::DoNotOptimize(HRTimeGetNow(&now));
    });
}
BENCHMARK(CallAndReadClock)->Name("call a profiled unit/peer")->UseRealTime();
