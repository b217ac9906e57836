// A unit with 64 KB of code and twenty references loaded and dropped, beside dlopen and dlclose of an equal module.
#include "Engine.h"
#include "app/AppInfo.h"
#include "context/ContextApi.h"
#include "support/UnitFiles.h"
#include <benchmark/benchmark.h>
#include <dlfcn.h>

static void Ours(benchmark::State& state)
{
    static TempRoot root;
    // The name is set before the application starts, here as in Load of LoadedUnit.h.
    SetAppFileName("/c/fq-rt/engine.out");
    if (StartApplication())
        return state.SkipWithError("the engine did not start");
    // The library calls this function several times while the static root lives on, so a copy from
    // an earlier call is already there and has to be overwritten.
    std::filesystem::copy_file(UNIT_FILES "/large.kq", root.HostPath() / "c/large.kq", std::filesystem::copy_options::overwrite_existing);
    for (auto _ : state) {
        MgErr err = kNoErr;
        Gexon* const unit = LoadUnitAt("/c/large.kq", GetMyComputerJQContext(), &err);
        if (!unit || unit->m_execution.GetKQExecState() != kKQIdle)
            return state.SkipWithError("the unit did not load");
        RemoveUnit(unit);
    }
}
BENCHMARK(Ours)->Name("load and drop a unit/ours")->Unit(benchmark::kMicrosecond);

static void Peer(benchmark::State& state)
{
    for (auto _ : state) {
        // RTLD_NOW binds the references inside dlopen, so their cost falls into the timed loop and
        // is not put off to a first call.
        void* const module = dlopen(TEST_MODULES "/large.out", RTLD_NOW);
        if (!module)
            return state.SkipWithError(dlerror());
        // Without this the next dlopen would only raise a reference count.
        dlclose(module);
    }
}
BENCHMARK(Peer)->Name("load and drop a unit/peer")->Unit(benchmark::kMicrosecond);
