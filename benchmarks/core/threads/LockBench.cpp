/*
 * Times a Lock beside a std::mutex, once taken and given with nothing in between and once held
 * around sixteen increments. The lock and the counters are static within a template, so all
 * threads of a run share them, while each lock type has its own set.
 */
#include "core/threads/Lock.h"
#include <benchmark/benchmark.h>

template <class AnyLock> static void TakeAndGive(benchmark::State& state)
{
    static AnyLock lock;
    for (auto _ : state) {
        lock.lock();
        lock.unlock();
    }
}

// The owner does a little work, as most do.
template <class AnyLock> static void Count(benchmark::State& state)
{
    static AnyLock lock;
    static uint32_t counts[16];
    for (auto _ : state) {
        const std::lock_guard hold(lock);
        for (uint32_t& count : counts)
            benchmark::DoNotOptimize(++count);
    }
}

using Ours = Lock<"LockBench">;
BENCHMARK(TakeAndGive<Ours>)->Name("lock taken and given/ours");
BENCHMARK(TakeAndGive<std::mutex>)->Name("lock taken and given/peer");
BENCHMARK(Count<Ours>)->Name("sixteen counters under a lock/ours")->Threads(1)->Threads(4)->UseRealTime();
BENCHMARK(Count<std::mutex>)->Name("sixteen counters under a lock/peer")->Threads(1)->Threads(4)->UseRealTime();
