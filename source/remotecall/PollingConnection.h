// Asks a silent peer whether he is still there, and knows it when he isn't. Only a client does that. Main loop.
#pragma once
#include "core/signals/Occurrence.h"
#include "net/MessageConnection.h"
#include "server/AsyncRef.h"
#include <memory>
#include <vector>

// Waits for the next sign of life.
class CheckConnAsyncRef final : public MethAsyncRef {
public:
    static constexpr int32_t kMethod = 2039;
    CheckConnAsyncRef() : MethAsyncRef(nullptr, 1, kMethod, 0, nullptr) {}
    const char* GetClassString() const override { return "CheckConnAsyncRef"; }
};

class PollingConnection : public MessageConnection {
public:
    ~PollingConnection() override;
    uint32_t Cookie() const { return m_cookie; }  // all callbacks, and who keeps the connection, know it by this

    // Milliseconds. Below 0: it never asks, or no answer takes too long.
    int32_t pingDelay;    // of silence, before it asks
    int32_t pingTimeout;  // for the answer
    uint32_t SilentFor() const;
    bool IsUnresponsive() const { return m_pingState == kUnanswered; }

    MgErr StartPingTimers();
    void StopPingTimers();
    MgErr RestartDelay(int32_t delayMsOrNever) { return OccurWaitStart(&m_delayTimer, delayMsOrNever); }
    MgErr AliveCheck();
    // Unless one is under way already. The waiter, which stays the connection's, ends with the answer; null in *waiter: there is
    // none. One that nobody keeps is handed out again.
    MgErr SendPing(OrNull<CheckConnAsyncRef**> waiter = nullptr);
    void KeepWaiters() { m_waitersAreKept = true; }
    void DropNewestWaiter();

protected:
    explicit PollingConnection(const NCAddr& peer);
    void NoteActivity();       // after each read
    bool EndPings(MgErr err);  // false: none was under way
    uint32_t m_cookie = 0;

private:
    virtual MgErr SendPingMessage() = 0;
    virtual MgErr ConnectionAliveCheck() { return AliveCheck(); }  // when the delay is over
    virtual void ConnectionIsUnresponsive() {}
    void PingTimedOut();
    void FinishWaiters(MgErr err);

    enum { kNoPing, kPinged, kOverdue, kUnanswered } m_pingState = kNoPing;
    uint32_t m_lastActivity, m_activeTurn = 0;  // and the main loop's turn
    OccurWait m_delayTimer = {}, m_timeoutTimer = {};
    std::vector<std::unique_ptr<CheckConnAsyncRef>> m_waiters;  // the newest comes last
    bool m_waitersAreKept = false;
};
