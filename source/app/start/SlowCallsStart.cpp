#include "app/start/SlowCallsStart.h"
#include "components/SlowCalls.h"
#include "core/threads/ThEvent.h"
#include "core/threads/ThThread.h"
#include "variables/feeds/ModuleCalls.h"
#include <atomic>
#include <memory>

namespace {

struct Done {
    Done() { OrThrow(ThEventCreate(&event, 0, 0)); }
    ~Done() { ThEventDestroy(event); }
    Done(const Done&) = delete;
    ThEvent event = nullptr;
    std::atomic<bool> isOver = false;
};

class SlowCalls : public ISlowCalls {
public:
    void Make(const std::function<void()>& call) override
    {
        if (!ThIsStartUpThread() || CodeOf([&] { MakeElsewhere(call); }))
            call();
    }
    void Stop()
    {
        m_calls.reset();
        m_last.reset();
    }

private:
    void MakeElsewhere(const std::function<void()>& call)
    {
        // Milliseconds. A program may have left many calls open at one device, so the wait behind a call that
        // hangs is short.
        constexpr int32_t kPatience = 200, kBehindOneThatHangs = 10;
        const int32_t patience = m_last && !m_last->isOver ? kBehindOneThatHangs : kPatience;
        const auto done = std::make_shared<Done>();
        if (!m_calls || m_calls->AreUnderWay())  // a call that hangs doesn't delay the next
            m_calls = ModuleCalls::New(m_turns);
        m_calls->Add([call, done] {
            (void)CodeOf([&] { call(); });
            done->isOver = true;
            (void)ThEventSignal(done->event);
        });
        m_last = done;
        (void)ThEventWaitWithTimeout(done->event, patience);
    }

    // The calls of the main thread. It doesn't wait long for a call either, so the next one soon begins beside it.
    CallTurns m_turns{5};
    std::shared_ptr<ModuleCalls> m_calls;
    std::shared_ptr<const Done> m_last;
} gSlowCalls;

}  // namespace

void StartSlowCalls() { Component<ISlowCalls>::Provide(&gSlowCalls); }
void StopSlowCalls()
{
    Component<ISlowCalls>::Provide(nullptr);
    gSlowCalls.Stop();
    (void)AwaitModuleCalls();  // if they don't end in time, the engine's own program ends without them
}
