#include "platform/Semaphores.h"
#include <benchmark/benchmark.h>
#include <mutex>

static void OursMutex(benchmark::State& state)
{
    static SEM_ID mutex = semMCreate(kSemQueuePriority | kSemInversionSafe);
    for (auto _ : state) {
        semTake(mutex, kWaitForever);
        semGive(mutex);
    }
}
static void PeerMutex(benchmark::State& state)
{
    static std::recursive_mutex mutex;
    for (auto _ : state) {
        mutex.lock();
        mutex.unlock();
    }
}
BENCHMARK(OursMutex)->Name("mutex taken and given/ours");
BENCHMARK(PeerMutex)->Name("mutex taken and given/peer");
BENCHMARK(OursMutex)->Name("the same by 4 threads/ours")->Threads(4)->UseRealTime();
BENCHMARK(PeerMutex)->Name("the same by 4 threads/peer")->Threads(4)->UseRealTime();
