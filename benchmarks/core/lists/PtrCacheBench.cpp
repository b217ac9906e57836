/*
 * Takes a pointer out of a shared pool and puts it back, with PtrCache and with a lock-free stack
 * from Boost. Both pools are static, so all threads of a run work on the same one, and a thread
 * holds no more than one pointer at a time.
 */
#include "core/lists/PtrCache.h"
#include <benchmark/benchmark.h>
#include <boost/lockfree/stack.hpp>

// As many objects as threads, so that everybody finds one: what a call of a pooled unit takes beside the call itself.
constexpr int kThreads = 4;
static int gObjects[kThreads];

static void TakeFromPtrCache(benchmark::State& state)
{
    static PtrCache<int> pool;
    // The initialiser of a static runs once even if four threads arrive together, so no object
    // enters the pool twice.
    static bool isFilled = [] {
        for (int& object : gObjects)
            pool.AddElt(&object);
        return true;
    }();
    benchmark::DoNotOptimize(isFilled);
    for (auto _ : state) {
        int* object = pool.GetElt();
        benchmark::DoNotOptimize(object);
        pool.ReleaseElt(object);
    }
}
BENCHMARK(TakeFromPtrCache)->Name("take and give back/ours")->Threads(1)->Threads(kThreads)->UseRealTime();

static void TakeFromStack(benchmark::State& state)
{
    static boost::lockfree::stack<int*> pool(kThreads);
    static bool isFilled = [] {
        for (int& object : gObjects)
            pool.push(&object);
        return true;
    }();
    benchmark::DoNotOptimize(isFilled);
    for (auto _ : state) {
        int* object = nullptr;
        // A pop fails on an empty stack.
        while (!pool.pop(object)) {
        }
        benchmark::DoNotOptimize(object);
        pool.push(object);
    }
}
BENCHMARK(TakeFromStack)->Name("take and give back/peer")->Threads(1)->Threads(kThreads)->UseRealTime();
