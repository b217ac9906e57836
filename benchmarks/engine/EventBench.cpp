// An event from its posting to its handler, beside the same road through the standard library.
#include "Engine.h"
#include "app/events/WEventQueue.h"
#include <condition_variable>
#include <deque>
#include <mutex>

static void Ours(benchmark::State& state)
{
    if (StartCoreAndSupport())
        return state.SkipWithError("the engine did not start");
    static int64_t handled;
    gAppInitialized = 1;
    WSetEventProc(wAPPWIND, [](WEvent*, int32_t) { return int32_t(handled++ < 0); });
    WDispatchQueuedEvents();
    WEvent event;
    event.what = 1000;
    event.window = wAPPWIND;
    for (auto _ : state) {
        (void)PostEvent(event, false, 0);
        WDispatchQueuedEvents();
    }
}
BENCHMARK(Ours)->Name("post an event and handle it/ours");

static void Peer(benchmark::State& state)
{
    std::mutex lock;
    std::condition_variable posted;
    std::deque<WEvent> queue;
    int64_t handled = 0;
    for (auto _ : state) {
        {
            std::lock_guard guard(lock);
            queue.emplace_back();
            posted.notify_one();
        }
        std::unique_lock guard(lock);
        posted.wait(guard, [&] { return !queue.empty(); });
        WEvent event = queue.front();
        queue.pop_front();
        guard.unlock();
        benchmark::DoNotOptimize(event);
        handled++;
    }
}
BENCHMARK(Peer)->Name("post an event and handle it/peer");
