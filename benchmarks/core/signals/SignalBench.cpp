/*
 * Times three things: finding a cookie among many live ones, waking another thread and being woken
 * by it, and setting one occurrence while many are armed. The first two are templates that run
 * with a class built on the engine and with one built on the standard library, so both classes
 * must offer the same methods. The parts that use the engine call StartOccurrences before they
 * create a jar or an occurrence. Failures while setting up abort the process.
 */
#include "core/threads/Atomic.h"
#include "core/lists/CookieJar.h"
#include "core/memory/MemoryManager.h"
#include "core/signals/Occurrence.h"
#include "core/threads/ThEvent.h"
#include "core/threads/ThMutex.h"
#include "core/threads/ThThread.h"
#include "support/Kept.h"
#include "text/times/TimeManager.h"
#include <atomic>
#include <benchmark/benchmark.h>
#include <condition_variable>
#include <mutex>
#include <thread>
#include <unordered_map>
#include <vector>

namespace {

void StartOccurrences()
{
    // The static makes Init run once, even when several benchmark threads call this together.
    static const MgErr err = OccurrenceManagerService()->Init();  // the rest of the core runs already
    if (err)
        abort();
}

// Look a cookie up among so many live ones.

struct OurCookies {
    OurCookies(uint32_t count)
    {
        StartOccurrences();
        if (jar.Create())
            abort();
        // Each cookie is kept, as LookUp needs the values to ask for; its info is simply its
        // number.
        for (uint32_t i = 0; i < count; i++)
            cookies.push_back(jar.NewCookie(i));
    }
    ~OurCookies() { jar.Dispose(); }
    bool Find(uint32_t cookie, uint32_t* info) { return jar.GetCookieInfo(cookie, info) == kNoErr; }

    CookieJar<uint32_t> jar;
    std::vector<uint32_t> cookies;
};

struct TheirCookies {
    TheirCookies(uint32_t count)
    {
        for (uint32_t i = 0; i < count; i++) {
            // The low 20 bits hold i and the high 12 bits a number from 1 to 4095, so no key is
            // zero and none repeats while i stays below 1,048,576. For i = 5000 the high part is 1
            // + 905 = 906 and the key 950,014,856.
            cookies.push_back((1 + i % 4095) << 20 | i);
            map[cookies.back()] = i;
        }
    }
    bool Find(uint32_t cookie, uint32_t* info)
    {
        std::lock_guard lock(mutex);
        auto found = map.find(cookie);
        *info = found->second;
        return found != map.end();
    }

    std::mutex mutex;
    std::unordered_map<uint32_t, uint32_t> map;
    std::vector<uint32_t> cookies;
};

template <class Cookies> void LookUp(benchmark::State& state)
{
    // Thread 0 sets this pointer before its loop. The library lets the threads start their loops
    // together, so the others may use it inside the loop but not earlier.
    static Cookies* cookies;
    if (state.thread_index() == 0)
        cookies = &Kept<Cookies>(state.range(0));
    // The threads start at different slots, so they do not ask for the same cookies in step.
    size_t next = state.thread_index();
    uint32_t info;
    for (auto _ : state) {
        next = (next + 7919) % cookies->cookies.size();
        if (!cookies->Find(cookies->cookies[next], &info))
            state.SkipWithError("lost a cookie");
    }
}
BENCHMARK(LookUp<OurCookies>)->Name("look up a cookie among/ours")->Arg(1000)->Arg(10'000)->Arg(100'000)->Threads(1)->Threads(8)->UseRealTime();
BENCHMARK(LookUp<TheirCookies>)->Name("look up a cookie among/peer")->Arg(1000)->Arg(10'000)->Arg(100'000)->Threads(1)->Threads(8)->UseRealTime();

// Two threads wake each other by turns; the time is that of both ways.

// Sleeps until its callback has run, as the threads of an execution system do.
class OurSleeper {
public:
    OurSleeper()
    {
        m_occurrence = AllocOccur();
        m_handler = AllocOccurHdlr(m_occurrence, [](void* woken) { *static_cast<bool*>(woken) = true; }, &m_woken);
        if (ThEventCreate(&m_event, 0, 0))
            abort();
    }
    ~OurSleeper()
    {
        (void)DeallocOccurHdlr(m_handler);
        (void)DeallocOccur(m_occurrence);
        ThEventDestroy(m_event);
    }
    // Has to run on the thread that will sleep, because it registers the current one. The
    // procedure it sets signals m_event, and that is what ends the wait in Sleep.
    void Enter()
    {
        if (ThThreadRegisterCurrent(&m_thread))
            abort();
        (void)SetThreadGroupProc(m_thread->index, [](void* event) { ThEventSignal(static_cast<ThEvent>(event)); }, m_event);
    }
    void Leave()
    {
        (void)SetThreadGroupProc(m_thread->index, nullptr, nullptr);
        ThThreadDestroy(m_thread);
    }
    void Sleep()
    {
        // Cleared before the handler is armed: clearing it afterwards could wipe out a wake-up and
        // leave the thread waiting.
        m_woken = false;
        (void)OnOccurrence(m_handler, 0);
        // The event only says that there is something to process; the loop ends when the callback
        // has set the flag.
        while (!m_woken) {
            ThEventWait(m_event);
            ProcessThreadOccurrences();
        }
    }
    void Wake() { (void)Occur(m_occurrence); }

private:
    uint32_t m_occurrence, m_handler;
    ThEvent m_event;
    ThThread m_thread;
    bool m_woken;
};

class TheirSleeper {
public:
    void Enter() {}
    void Leave() {}
    void Sleep()
    {
        std::unique_lock lock(m_mutex);
        // The flag stays set if Wake comes first, so that wake-up is not lost, and a spurious one
        // does not end the wait.
        m_condition.wait(lock, [this] { return m_woken; });
        m_woken = false;
    }
    void Wake()
    {
        {
            std::lock_guard lock(m_mutex);
            m_woken = true;
        }
        // Notifies after the lock is given back, so that the woken thread does not run into it.
        m_condition.notify_one();
    }

private:
    std::mutex m_mutex;
    std::condition_variable m_condition;
    bool m_woken = false;
};

template <class Sleeper> void WakeEachOther(benchmark::State& state)
{
    StartOccurrences();
    Sleeper here, there;
    std::atomic<bool> stop{false};
    // The partner sleeps first and answers each wake-up with one of its own, so a pass of the
    // timed loop is one full round.
    std::thread partner([&] {
        there.Enter();
        for (there.Sleep(); !stop; there.Sleep())
            here.Wake();
        there.Leave();
    });
    here.Enter();
    for (auto _ : state) {
        there.Wake();
        here.Sleep();
    }
    here.Leave();
    // Set before the last wake-up. The partner then sees it on return from Sleep and leaves; in
    // the other order it could go back to sleep and the join would never end.
    stop = true;
    there.Wake();
    partner.join();
}
BENCHMARK(WakeEachOther<OurSleeper>)->Name("wake another thread and be woken/ours")->Threads(1)->Threads(4)->UseRealTime();
BENCHMARK(WakeEachOther<TheirSleeper>)->Name("wake another thread and be woken/peer")->Threads(1)->Threads(4)->UseRealTime();

// What one costs while so many are alive, each with an armed handler and a time-out far ahead.

class LiveOccurrences {
public:
    explicit LiveOccurrences(int64_t count) : m_occurrences(count), m_handlers(count)
    {
        StartOccurrences();
        ThInitStartUpThread();
        for (int64_t i = 0; i < count; i++) {
            m_occurrences[i] = AllocOccur();
            m_handlers[i] = AllocOccurHdlr(m_occurrences[i], [](void*) {}, nullptr);
            Arm(i);
        }
    }
    ~LiveOccurrences()
    {
        // The handlers go before the occurrences they were allocated for.
        for (uint32_t handler : m_handlers)
            (void)DeallocOccurHdlr(handler);
        for (uint32_t occurrence : m_occurrences)
            (void)DeallocOccur(occurrence);
    }
    // The product is reduced first, so the time-outs lie from 10,000,000 to 19,999,999 and no two
    // are alike for the counts used. For i = 3000 it is 10,000,000 + 3,757,000.
    void Arm(size_t i) { (void)OnOccurrenceWithTimeout(m_handlers[i], 1, 10'000'000 + i * 7919 % 10'000'000); }
    void SetNext()
    {
        m_next = (m_next + 7919) % m_occurrences.size();
        (void)Occur(m_occurrences[m_next]);
        ProcessThreadOccurrences();
        // Armed again, so that the next pass finds as many armed handlers as this one.
        Arm(m_next);
    }

private:
    std::vector<uint32_t> m_occurrences, m_handlers;
    size_t m_next = 0;
};

void SetAmongLive(benchmark::State& state)
{
    auto& occurrences = Kept<LiveOccurrences>(state.range(0));
    for (auto _ : state)
        occurrences.SetNext();
}
BENCHMARK(SetAmongLive)->Name("set an occurrence, call back, arm with a time-out")->RangeMultiplier(10)->Range(100, 100'000);

}  // namespace
