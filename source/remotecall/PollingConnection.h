// Detects that a peer no longer answers, by sending it a ping after some silence. Only clients do that. Main loop only.
#pragma once
#include "core/signals/Occurrence.h"
#include "net/MessageConnection.h"
#include "server/AsyncRef.h"
#include <memory>
#include <vector>

// Waits for the next message from the peer.
class CheckConnAsyncRef final : public MethAsyncRef {
public:
    static constexpr int32_t kMethod = 2039;
    CheckConnAsyncRef() : MethAsyncRef(nullptr, 1, kMethod, 0, nullptr) {}
    const char* GetClassString() const override { return "CheckConnAsyncRef"; }
};

class PollingConnection : public MessageConnection {
public:
    ~PollingConnection() override;
    uint32_t Cookie() const { return m_cookie; }  // callbacks use it to find the connection

    // In milliseconds. Below 0, no pings are sent, or the answer may take for ever.
    int32_t pingDelay;    // silence before a ping is sent
    int32_t pingTimeout;  // time for the answer
    uint32_t SilentFor() const;
    bool IsUnresponsive() const { return m_pingState == kUnanswered; }
    // Call if the peer hasn't answered a ping in time: a router may have forgotten this connection, and let new ones through. Programs that open
    // the peer then get a new one, until the peer sends something by this one again.
    void Doubt() { m_isDoubted = true; }
    bool IsDoubted() const { return m_isDoubted || IsUnresponsive(); }

    MgErr StartPingTimers();
    void StopPingTimers();
    MgErr RestartDelay(int32_t delayMsOrNever) { return OccurWaitStart(&m_delayTimer, delayMsOrNever); }
    MgErr AliveCheck();
    // Sends a ping, unless one is under way. *waiter gets an object that ends with the answer and belongs to the connection, or null if
    // no answer is to be waited for. A waiter that no caller has kept is returned again.
    MgErr SendPing(OrNull<CheckConnAsyncRef**> waiter = nullptr);
    void KeepWaiters() { m_waitersAreKept = true; }
    void DropNewestWaiter();

protected:
    explicit PollingConnection(const NCAddr& peer);
    void NoteActivity();       // call after each read
    bool EndPings(MgErr err);  // returns false if no ping was under way
    uint32_t m_cookie = 0;

private:
    virtual MgErr SendPingMessage() = 0;
    virtual MgErr ConnectionAliveCheck() { return AliveCheck(); }  // called after pingDelay
    virtual void ConnectionIsUnresponsive() {}
    void PingTimedOut();
    void FinishWaiters(MgErr err);

    enum { kNoPing, kPinged, kOverdue, kUnanswered } m_pingState = kNoPing;
    uint32_t m_lastActivity, m_activeTurn = 0;  // m_activeTurn: the main loop's turn then
    OccurWait m_delayTimer = {}, m_timeoutTimer = {};
    std::vector<std::unique_ptr<CheckConnAsyncRef>> m_waiters;  // the newest is last
    bool m_waitersAreKept = false, m_isDoubted = false;
};
