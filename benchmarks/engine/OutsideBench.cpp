// A thread of outside code has the main thread call a function, and waits for it.
#include "Engine.h"
#include "server/cinterface/Calls.h"
#include "support/OneCore.h"
#include <atomic>
#include <semaphore>
#include <thread>

static void CallFunction(benchmark::State& state)
{
    if (!StartEngine(state))
        return;
    const OneCore core;
    static int64_t calls;
    static std::atomic<bool> goesOn;
    goesOn = true;
    std::thread outside([] {
        while (goesOn)
            (void)RunFuncInUIThread(0, [](void*, void*, void*, void*) { calls++; }, nullptr, nullptr, nullptr, nullptr);
        goesOn = true;
    });
    const auto run = [] {
        RunIdleStep(true);
        (void)GetOSEventProcessor()->HandleEvent(true, nullptr);
    };
    int64_t expected = calls;
    for (auto _ : state)
        for (expected++; calls < expected;)
            run();
    for (goesOn = false; !goesOn;)
        run();
    outside.join();
}
BENCHMARK(CallFunction)->Name("outside code has the main thread call a function/ours")->UseRealTime();

static void TwoSemaphores(benchmark::State& state)
{
    const OneCore core;
    static std::binary_semaphore asked{0}, answered{0};
    static std::atomic<bool> goesOn;
    goesOn = true;
    std::thread outside([] {
        while (goesOn) {
            asked.release();
            answered.acquire();
        }
    });
    for (auto _ : state) {
        asked.acquire();
        answered.release();
    }
    asked.acquire();
    goesOn = false;
    answered.release();
    outside.join();
}
BENCHMARK(TwoSemaphores)->Name("outside code has the main thread call a function/peer")->UseRealTime();
