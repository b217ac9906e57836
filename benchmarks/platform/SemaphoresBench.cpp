#include "platform/Semaphores.h"
#include <atomic>
#include <benchmark/benchmark.h>
#include <condition_variable>
#include <mutex>
#include <thread>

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

// A signal to another thread and the answer back.
template <class Signal, class Give, class Take> static void PingPong(benchmark::State& state, Signal& there, Signal& back, Give give, Take take)
{
    std::atomic<bool> stop = false;
    std::thread partner([&] {
        for (take(there); !stop; take(there))
            give(back);
    });
    for (auto _ : state) {
        give(there);
        take(back);
    }
    stop = true;
    give(there);
    partner.join();
}
static void OursSignal(benchmark::State& state)
{
    SEM_ID there = semBCreate(kSemQueueFifo, kSemEmpty), back = semBCreate(kSemQueueFifo, kSemEmpty);
    PingPong(state, there, back, [](SEM_ID signal) { semGive(signal); }, [](SEM_ID signal) { semTake(signal, kWaitForever); });
    semDelete(there);
    semDelete(back);
}
struct PeerFlag {
    std::mutex mutex;
    std::condition_variable changed;
    bool set = false;
};
static void PeerSignal(benchmark::State& state)
{
    PeerFlag there, back;
    auto give = [](PeerFlag& flag) {
        std::lock_guard lock(flag.mutex);
        flag.set = true;
        flag.changed.notify_one();
    };
    auto take = [](PeerFlag& flag) {
        std::unique_lock lock(flag.mutex);
        flag.changed.wait(lock, [&] { return flag.set; });
        flag.set = false;
    };
    PingPong(state, there, back, give, take);
}

BENCHMARK(OursMutex)->Name("mutex taken and given/ours");
BENCHMARK(PeerMutex)->Name("mutex taken and given/peer");
BENCHMARK(OursMutex)->Name("the same by 4 threads/ours")->Threads(4)->UseRealTime();
BENCHMARK(PeerMutex)->Name("the same by 4 threads/peer")->Threads(4)->UseRealTime();
BENCHMARK(OursSignal)->Name("signal to a thread and back/ours")->Threads(1)->Threads(4)->UseRealTime();
BENCHMARK(PeerSignal)->Name("signal to a thread and back/peer")->Threads(1)->Threads(4)->UseRealTime();
