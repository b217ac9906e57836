// Calls into outside modules that may block: they wait for a server, or for locks of the module,
// whose owners may wait for a server. The main loop must not block, so other threads make these
// calls.
#pragma once
#include "core/JQExcept.h"
#include "core/memory/LettingGo.h"
#include "core/threads/Lock.h"
#include "core/times/Clock.h"
#include <deque>
#include <functional>
#include <memory>
#include <mutex>
#include <utility>

class ModuleCalls;

// The turns of all who call one module. The module gets one call at a time. But a call that lasts
// longer than `patience` probably waits for a server that doesn't answer. Another thread then makes
// the next calls beside it. Must exist until AwaitModuleCalls has returned true.
class CallTurns {
public:
    explicit constexpr CallTurns(int32_t patienceMs) : m_patienceMs(patienceMs) {}
    CallTurns(const CallTurns&) = delete;
    CallTurns& operator=(const CallTurns&) = delete;

private:
    friend class ModuleCalls;
    using Hold = std::unique_lock<Lock<"module calls">>;
    using Service = uint32_t;  // number of the service by one thread; 0: none

    void Append(std::shared_ptr<ModuleCalls> calls);
    std::shared_ptr<ModuleCalls> TakeFirst();
    void BeginService(Hold& hold);
    void Serve(Service service);
    void MakeNextCall(Hold& hold);
    void LetWatch(Hold& hold);
    void Watch();

    const int32_t m_patienceMs;
    Lock<"module calls"> m_lock;
    std::shared_ptr<ModuleCalls> m_first;
    ModuleCalls* m_last = nullptr;
    Service m_service = 0, m_latestService = 0;
    ClockTime m_callBegan = 0;
    bool m_isWatched = false;
};

// The calls for one feed, socket or device. They are made one after the other, in their order.
class ModuleCalls : public std::enable_shared_from_this<ModuleCalls> {
public:
    static std::shared_ptr<ModuleCalls> New(CallTurns& turns) { return std::shared_ptr<ModuleCalls>(new ModuleCalls(turns)); }  // throws std::bad_alloc
    ModuleCalls(const ModuleCalls&) = delete;
    ModuleCalls& operator=(const ModuleCalls&) = delete;

    // Adds a call. Hold no lock: if there is no memory, the call is made at once.
    template <class Call> void Add(Call call)
    {
        const LettingGo reserve;  // also needed to end a feed
        std::function<void()> kept;
        if (CodeOf([&] { kept = std::move(call); }))
            call();
        else
            Keep(std::move(kept));
    }
    bool AreUnderWay();  // whether calls are in progress or waiting

private:
    friend class CallTurns;
    explicit ModuleCalls(CallTurns& turns) : m_turns(turns) {}
    void Keep(std::function<void()> call);

    CallTurns& m_turns;
    // Guarded by the lock of the turns. While calls wait and none is in progress, this object is in their list.
    std::deque<std::function<void()>> m_waiting;
    bool m_isCalling = false;
    std::shared_ptr<ModuleCalls> m_next;
};

extern constinit CallTurns gFeedTurns;  // of the module for data feeds

// Call at the end of the engine. Waits until all calls have returned. Returns false if one takes
// too long; the engine's process then ends without waiting for it.
bool AwaitModuleCalls();
bool CallModuleElsewhere(void (*call)());  // makes the call on another thread and waits, like AwaitModuleCalls
