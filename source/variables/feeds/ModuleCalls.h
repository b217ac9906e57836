// Calls into outside modules that may wait: for a server, or for the module's own locks, which others keep while they wait for one.
// The main loop serves everybody, so it leaves them to other threads: those for one feed or socket come one after the other, in their order.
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
    enum Rhythm : bool { kSeldom, kOften };  // often: the thread stays for a moment, since the next call will follow soon

    static std::shared_ptr<ModuleCalls> New(Rhythm rhythm);  // std::bad_alloc
    ~ModuleCalls();
    ModuleCalls(const ModuleCalls&) = delete;
    ModuleCalls& operator=(const ModuleCalls&) = delete;

    // Without any lock: it is made at once when there is no memory for more.
    template <class Call> void Add(Call call)
    {
        const LettingGo reserve;  // who ends a feed comes here, too
        std::function<void()> kept;
        if (CodeOf([&] { kept = std::move(call); }))
            call();
        else
            Keep(std::move(kept));
    }
    bool AreUnderWay();  // or about to be

private:
    explicit ModuleCalls(Rhythm rhythm);
    void Keep(std::function<void()> call);
    void Serve();
    std::function<void()> Next();  // empty: there is none

    Lock<"module calls"> m_lock;
    std::deque<std::function<void()>> m_waiting;
    bool m_isServed = false;  // a thread makes them
    bool m_isCalling = false;
    ThEvent m_news = nullptr;  // null: the thread doesn't wait for more
};

// For the engine's end. All threads are back then; false: some call has lasted for too long, and the engine's own program ends without it.
bool AwaitModuleCalls();
bool CallModuleElsewhere(void (*call)());  // and waits, as above
