#include "remotecall/PollingConnection.h"
#include "config/Settings.h"
#include "core/times/Clock.h"
#include "net/MainWait.h"
#include "remotecall/ConnInfo.h"
#include <utility>

PollingConnection::PollingConnection(const NCAddr& peer)
    : MessageConnection(peer), pingDelay(GetSetting("server.tcp.pingDelay")), pingTimeout(GetSetting("server.tcp.pingTimeout")), m_lastActivity(MilliSecs())
{
    if (pingDelay == 0)
        pingDelay = 1;  // with 0 the timer would start again in the same turn of the main loop, for ever
}

PollingConnection::~PollingConnection()
{
    OccurWaitDispose(&m_timeoutTimer);
    OccurWaitDispose(&m_delayTimer);
}

uint32_t PollingConnection::SilentFor() const { return MilliSecs() - m_lastActivity; }

template <auto kStep> static void OnTimer(void* cookie)
{
    if (const ConnInfoPtr connection = FindConnection(uint32_t(reinterpret_cast<uintptr_t>(cookie))))
        kStep(*connection);
}

MgErr PollingConnection::StartPingTimers()
{
    void* const cookie = reinterpret_cast<void*>(m_cookie);
    const OccurProc delayIsOver = OnTimer<[](PollingConnection& connection) {
        if (connection.pingDelay >= 0)
            (void)connection.ConnectionAliveCheck();
    }>;
    if (const MgErr err = OccurWaitCreate(&m_delayTimer, delayIsOver, cookie))
        return err;
    if (const MgErr err = OccurWaitCreate(&m_timeoutTimer, OnTimer<[](PollingConnection& connection) { connection.PingTimedOut(); }>, cookie))
        return err;
    return RestartDelay(pingDelay);
}

void PollingConnection::StopPingTimers()
{
    OccurWaitCancel(&m_delayTimer);
    OccurWaitCancel(&m_timeoutTimer);
}

MgErr PollingConnection::AliveCheck()
{
    if (pingDelay < 0)
        return kNoErr;
    const uint32_t silence = SilentFor();
    if (silence <= uint32_t(pingDelay))
        return RestartDelay(pingDelay - int32_t(silence));
    return CodeOf([this] { return SendPing(); }) ? RestartDelay(pingDelay) : kNoErr;  // if memory is short, the ping is sent later
}

MgErr PollingConnection::SendPing(OrNull<CheckConnAsyncRef**> waiter)
{
    if (pingTimeout < 0)
        return kNoErr;
    if (m_waiters.empty() || m_waitersAreKept)
        m_waiters.push_back(std::make_unique<CheckConnAsyncRef>());
    if (waiter)
        *waiter = m_waiters.back().get();
    if (m_pingState != kNoPing)
        return kNoErr;
    MgErr err = SendPingMessage();
    err = err ? err : OccurWaitStart(&m_timeoutTimer, pingTimeout);
    if (!err) {
        m_pingState = kPinged;
    } else {
        DropNewestWaiter();
        if (waiter)
            *waiter = nullptr;
    }
    return err;
}

void PollingConnection::DropNewestWaiter()
{
    if (!m_waiters.empty())
        m_waiters.pop_back();
}

void PollingConnection::NoteActivity()
{
    const uint32_t turn = NCMainTurn();
    // Reads the clock once for each turn, since the parts of a message mostly arrive together.
    if (std::exchange(m_activeTurn, turn) != turn)
        m_lastActivity = MilliSecs();
    m_isDoubted = false;
    if (EndPings(kNoErr))
        (void)RestartDelay(pingDelay);
}

bool PollingConnection::EndPings(MgErr err)
{
    if (std::exchange(m_pingState, kNoPing) == kNoPing)
        return false;
    OccurWaitCancel(&m_timeoutTimer);
    FinishWaiters(err);
    return true;
}

// Called when no answer has come in time. Data that arrived while the main thread was busy is read first, because it may hold the answer.
void PollingConnection::PingTimedOut()
{
    constexpr int32_t kToReadMs = 100;
    if (m_pingState == kPinged && !OccurWaitStart(&m_timeoutTimer, kToReadMs)) {
        m_pingState = kOverdue;
        return;
    }
    if (m_pingState != kPinged && m_pingState != kOverdue)
        return;
    m_pingState = kUnanswered;
    FinishWaiters(kUnresponsiveErr);
    ConnectionIsUnresponsive();
}

void PollingConnection::FinishWaiters(MgErr err)
{
    m_waitersAreKept = false;
    const auto waiters = std::exchange(m_waiters, {});
    for (auto waiter = waiters.rbegin(); waiter != waiters.rend(); ++waiter)
        (*waiter)->Finish(err, "", nullptr);
}
