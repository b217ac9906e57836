// Calls into outside modules that may block: they wait for a server, or for locks of the module,
// whose owners may wait for a server. The main loop must not block, so other threads make these
// calls. The calls for one feed or socket are made one after the other, in their order.
#pragma once
#include "core/JQExcept.h"
#include "core/memory/LettingGo.h"
#include "core/threads/Lock.h"
#include "core/threads/ThEvent.h"
#include <deque>
#include <functional>
#include <memory>
#include <utility>

class ModuleCalls : public std::enable_shared_from_this<ModuleCalls> {
public:
    enum Rhythm : bool { kSeldom, kOften };  // kOften: the thread waits a moment for the next call, which will follow soon

    static std::shared_ptr<ModuleCalls> New(Rhythm rhythm);  // throws std::bad_alloc
    ~ModuleCalls();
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
    explicit ModuleCalls(Rhythm rhythm);
    void Keep(std::function<void()> call);
    void Serve();
    bool GoOnBehindOthers();
    std::function<void()> Next();  // empty if there is none

    Lock<"module calls"> m_lock;
    std::deque<std::function<void()>> m_waiting;
    bool m_isServed = false;  // a thread is making the calls
    bool m_isCalling = false;
    ThEvent m_news = nullptr;  // null if the thread doesn't wait for more calls
};

// Call at the end of the engine. Waits until all calls have returned. Returns false if one takes
// too long; the engine's process then ends without waiting for it.
bool AwaitModuleCalls();
bool CallModuleElsewhere(void (*call)());  // makes the call on another thread and waits, like AwaitModuleCalls
