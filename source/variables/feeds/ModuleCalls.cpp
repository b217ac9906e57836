#include "variables/feeds/ModuleCalls.h"
#include "core/threads/ThEvent.h"
#include "external/DeviceCalls.h"
#include "net/Errands.h"
#include <algorithm>

constinit CallTurns gFeedTurns(50);

void ModuleCalls::Keep(std::function<void()> call)
{
    CallTurns::Hold hold(m_turns.m_lock);
    const bool isInList = !m_waiting.empty();
    if (CodeOf([&] { m_waiting.push_back(std::move(call)); })) {
        hold.unlock();
        return call();
    }
    if (!isInList && !m_isCalling)
        m_turns.Append(shared_from_this());
    if (m_turns.m_service)
        m_turns.LetWatch(hold);
    else
        m_turns.BeginService(hold);
}

bool ModuleCalls::AreUnderWay()
{
    const std::lock_guard hold(m_turns.m_lock);
    return m_isCalling || !m_waiting.empty();
}

void CallTurns::Append(std::shared_ptr<ModuleCalls> calls)
{
    ModuleCalls* const last = std::exchange(m_last, calls.get());
    (m_first ? last->m_next : m_first) = std::move(calls);
}

std::shared_ptr<ModuleCalls> CallTurns::TakeFirst()
{
    std::shared_ptr<ModuleCalls> first = std::move(m_first);
    m_first = std::move(first->m_next);
    return first;
}

// Has a thread make the calls. Releases the lock.
void CallTurns::BeginService(Hold& hold)
{
    const Service service = m_service = ++m_latestService;
    m_callBegan = MilliSecs();
    hold.unlock();
    if (CodeOf([=, this] { SendOnErrand([=, this] { Serve(service); }, nullptr, ErrandFor::kFeeds); }))
        Serve(service);
}

// Ends when no calls are left, or when another thread has taken over during a long call.
void CallTurns::Serve(Service service)
{
    Hold hold(m_lock);
    while (m_first && (m_service == service || !m_service)) {
        m_service = service;
        MakeNextCall(hold);
    }
    if (m_service == service)
        m_service = 0;
    else
        LetWatch(hold);
}

void CallTurns::MakeNextCall(Hold& hold)
{
    const std::shared_ptr<ModuleCalls> calls = TakeFirst();
    std::function<void()> call = std::move(calls->m_waiting.front());
    calls->m_waiting.pop_front();
    calls->m_isCalling = true;
    m_callBegan = MilliSecs();
    LetWatch(hold);
    {
        const DeviceCall scope;
        (void)CodeOf([&] { call(); });
        call = nullptr;  // this may end a feed, which calls the module, too
    }
    hold.lock();
    calls->m_isCalling = false;
    if (!calls->m_waiting.empty())
        Append(calls);
}

// If calls wait for the end of the present one, has another thread watch it. Releases the lock.
void CallTurns::LetWatch(Hold& hold)
{
    const bool isNeeded = m_first && !std::exchange(m_isWatched, true);
    hold.unlock();
    if (!isNeeded || !CodeOf([this] { SendOnErrand([this] { Watch(); }, nullptr, ErrandFor::kFeeds); }))
        return;
    hold.lock();
    m_isWatched = false;
    hold.unlock();
}

void CallTurns::Watch()
{
    Hold hold(m_lock);
    while (m_first && m_service) {
        const int32_t left = m_patienceMs - MillisecCmp(MilliSecs(), m_callBegan);
        if (left <= 0) {
            const Service service = m_service = ++m_latestService;
            m_isWatched = false;
            hold.unlock();
            return Serve(service);
        }
        hold.unlock();
        ThSleep(uint32_t(left));
        hold.lock();
    }
    m_isWatched = false;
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
