#include "variables/feeds/ModuleCalls.h"
#include "core/times/Clock.h"
#include "external/DeviceCalls.h"
#include "net/Errands.h"
#include <algorithm>

ModuleCalls::ModuleCalls(Rhythm rhythm)
{
    if (rhythm == kOften)
        OrThrow(ThEventCreate(&m_news, 0, 0));
}
ModuleCalls::~ModuleCalls()
{
    if (m_news)
        ThEventDestroy(m_news);
}
std::shared_ptr<ModuleCalls> ModuleCalls::New(Rhythm rhythm) { return std::shared_ptr<ModuleCalls>(new ModuleCalls(rhythm)); }

void ModuleCalls::Keep(std::function<void()> call)
{
    bool wasServed = true;
    if (CodeOf([&] {
            const std::lock_guard hold(m_lock);
            m_waiting.push_back(std::move(call));
            wasServed = std::exchange(m_isServed, true);
        }))
        return call();
    if (wasServed) {
        if (m_news)
            (void)ThEventSignal(m_news);
    } else if (!GoOnBehindOthers()) {
        Serve();
    }
}

bool ModuleCalls::AreUnderWay()
{
    const std::lock_guard hold(m_lock);
    return m_isCalling || !m_waiting.empty();
}

void ModuleCalls::Serve()
{
    while (const std::function<void()> call = Next()) {
        const DeviceCall scope;
        (void)CodeOf([&] { call(); });
        if (m_news && DoErrandsWait(ErrandFor::kFeeds) && GoOnBehindOthers())
            return;
    }
}

// Queues the remaining calls behind other work. Otherwise a busy socket would keep its thread forever. Returns false if that fails.
bool ModuleCalls::GoOnBehindOthers()
{
    return !CodeOf([this] { SendOnErrand([self = shared_from_this()] { self->Serve(); }, nullptr, ErrandFor::kFeeds); });
}

std::function<void()> ModuleCalls::Next()
{
    constexpr int32_t kStaysMs = 20;
    for (bool stays = m_news;; stays = !ThEventWaitWithTimeout(m_news, kStaysMs)) {
        const std::lock_guard hold(m_lock);
        m_isCalling = !m_waiting.empty();
        if (m_isCalling) {
            std::function<void()> next = std::move(m_waiting.front());
            m_waiting.pop_front();
            return next;
        }
        if (!stays) {
            m_isServed = false;
            return nullptr;
        }
    }
}

// Returns how many milliseconds the engine's end may still wait for feeds. It waits in several places, but for one second in all.
static int32_t TimeLeftAtTheEnd()
{
    constexpr int32_t kPatience = 1000;
    static const uint32_t begin = MilliSecs();
    return std::max(0, kPatience - int32_t(MilliSecs() - begin));
}

bool AwaitModuleCalls() { return AwaitErrandThreads(ErrandFor::kFeeds, GetProcessEnd() ? TimeLeftAtTheEnd() : INT32_MAX); }

bool CallModuleElsewhere(void (*call)())
{
    const auto work = [=] {
        const DeviceCall scope;
        call();
    };
    if (CodeOf([&] { SendOnErrand(work, nullptr, ErrandFor::kFeeds); }))
        work();
    return AwaitModuleCalls();
}
