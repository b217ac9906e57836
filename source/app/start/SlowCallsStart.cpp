#include "app/start/SlowCallsStart.h"
#include "components/SlowCalls.h"
#include "core/threads/ThEvent.h"
#include "core/threads/ThThread.h"
#include "variables/feeds/ModuleCalls.h"
#include <memory>

namespace {

struct Done {
    Done() { OrThrow(ThEventCreate(&event, 0, 0)); }
    ~Done() { ThEventDestroy(event); }
    Done(const Done&) = delete;
    ThEvent event = nullptr;
};

class SlowCalls : public ISlowCalls {
public:
    void Make(const std::function<void()>& call) override
    {
        if (!ThIsStartUpThread() || CodeOf([&] { MakeElsewhere(call); }))
            call();
    }
    void Stop() { m_calls.reset(); }

private:
    void MakeElsewhere(const std::function<void()>& call)
    {
        constexpr int32_t kPatience = 200;
        const auto done = std::make_shared<Done>();
        if (!m_calls || m_calls->AreUnderWay())  // one that hangs doesn't hold up the next
            m_calls = ModuleCalls::New(ModuleCalls::kOften);
        m_calls->Add([call, done] {
            (void)CodeOf([&] { call(); });
            (void)ThEventSignal(done->event);
        });
        (void)ThEventWaitWithTimeout(done->event, kPatience);
    }

    std::shared_ptr<ModuleCalls> m_calls;  // the main thread's
} gSlowCalls;

}  // namespace

void StartSlowCalls() { Component<ISlowCalls>::Provide(&gSlowCalls); }
void StopSlowCalls()
{
    Component<ISlowCalls>::Provide(nullptr);
    gSlowCalls.Stop();
    (void)AwaitModuleCalls();  // else the engine's own program ends without them
}
