// Built-in descriptors: a call when they exist, beside a function's own static object, and building them all.
#include "types/catalogue/BuiltInTDs.h"
#include "types/core/TypeManager.h"
#include <benchmark/benchmark.h>

static void Ours(benchmark::State& state)
{
    (void)TypeManagerService()->Init();
    for (auto _ : state)
        benchmark::DoNotOptimize(&GetRectTD());
    (void)TypeManagerService()->Uninit();
}
BENCHMARK(Ours)->Name("a built-in descriptor/ours");

[[gnu::noinline]] static const std::string& OwnStatic()
{
    static const std::string text(40, 'x');
    return text;
}

static void Peer(benchmark::State& state)
{
    for (auto _ : state)
        benchmark::DoNotOptimize(&OwnStatic());
}
BENCHMARK(Peer)->Name("a built-in descriptor/peer");

static void BuildAll(benchmark::State& state)
{
    for (auto _ : state) {
        (void)TypeManagerService()->Init();
        for (int32_t number = 0; number < 160; number++)
            (void)GetOldTDTableEntryHack(number);
        (void)TypeManagerService()->Uninit();
    }
}
BENCHMARK(BuildAll)->Name("160 built-in descriptors built and released")->Unit(benchmark::kMicrosecond);
