// A connection of remote calls, seen from either side.
//
// Who keeps a connection keeps its cookie: the connection may end whenever anything is done with it. What FindConnection gives
// stays an object as long as it is held, but a closed one neither sends nor reads. Any thread may find a connection and send
// messages; everything else is the main loop's.
#pragma once
#include "core/times/SplitTimer.h"
#include "remotecall/FlatPanes.h"
#include "remotecall/Messages.h"
#include "remotecall/PollingConnection.h"
#include "remotecall/TCPServerPacket.h"
#include "types/core/variants/RefnumExchange.h"
#include "types/kinds/refnums/GivenRefs.h"
#include "types/kinds/RefVisitor.h"
#include <string>

struct ConnInfo;
using ConnInfoPtr = std::shared_ptr<ConnInfo>;

struct ConnInfo : PollingConnection, IRefnumExchange {
    enum State : int32_t { kConnecting, kOpen, kClosed, kNotConnected };
    enum LogLevel : int32_t { kImportant, kVerbose };
    using WriteAction = void (*)(ConnInfo&);

    ~ConnInfo() override;

    State GetState() const { return m_state; }
    uint32_t PeerVersion() const { return m_peerVersion.load(std::memory_order_relaxed); }  // 0 before the greeting
    const std::string& PeerName() const { return m_peerName; }
    const TSMessageHeader& Header() const { return m_header; }  // of the message received last
    UHandle Body() const { return m_body; }                     // null: it had none. Until the message has been handled

    const std::vector<FlatTerminal>& TerminalsOf(const TDRFunction& pane) { return m_flatPanes.Of(pane, PeerVersion()); }

    // -- Refnums inside values. Those of objects are the connection's; queues, events and all else stay known to the peer's machine, which
    // may give them back on any connection. Main loop
    uint32_t Received(const TDR& refnumType, uint32_t refnum) override;
    uint32_t Sent(const TDR& refnumType, uint32_t refnum) override;

    // -- Sending. kConnClosedErr: it is closed, or not open yet. kMemErr: a client who would have got one of the first two loses his
    // connection, so that those who answer him need not look at the result.
    MgErr SendSimpleMessage(TSMessage msg, uint32_t uniqueIDRefOrVersion, OrNull<WriteAction> afterwards = nullptr);
    MgErr SendErrorReply(TSMessage msg, uint32_t uniqueIDOrVersion, MgErr err, OrNull<ConstPStr> text = nullptr);  // null: no text
    MgErr SendPacket(TCPServerPacket& packet, OrNull<WriteAction> afterwards = nullptr);          // takes what has been built

    // 0 says goodbye first, and closes when that has been sent; anything else is why it closes at once. kArgErr: it has never
    // been connected.
    MgErr Close(MgErr whyOrNone);
    static void CloseAfterwards(ConnInfo& connection) { (void)connection.Close(kArgErr); }  // a WriteAction

    ConnInfoPtr Held() { return std::static_pointer_cast<ConnInfo>(shared_from_this()); }
    [[nodiscard]] bool Remember();  // others find it, and it lives until it is closed. False: no memory
    void Forget();                  // one that has never been connected ends so
    virtual void DBPrint(const char* title, LogLevel level) const;

    MgErr ReceivedError() const override { return m_header.err; }
    virtual RefVisitor GetProxifyingProc(const AsyncRef& request) { return nullptr; }  // for the references in its answer
    virtual void CloseIfServer(OrNull<const JQContext*> context) {}
    virtual void HandleUserChangeIfClient() {}
    virtual void HandleACLChangeIfServer(JQContext* context) {}

protected:
    enum MessageValidity { kValidMessage, kGreetingExpected, kOutOfRange, kWrongDirection, kGreetingAgain };

    // The limit is for the greeting; -1: none.
    ConnInfo(const std::string& peerName, const NCAddr& peer, int32_t greetingTimeoutMs);

    void SetState(State state) { m_state = state; }
    void SetSocket(uint32_t socket) { OpenWith(socket); }
    void SetGreeted(bool greeted = true) { m_established = greeted; }
    void SetPeerVersion(uint32_t versionOrNone) { m_peerVersion = versionOrNone; }
    int32_t TimeLeft() const override;  // for the greeting, and for the goodbye

private:
    // What the two sides do. A message that has been handled is followed by the next one, unless the connection has been closed.
    virtual MessageValidity CheckMessageValidity(TSMessage msg) const = 0;
    virtual void HandleCompletedMessageSelf() = 0;
    virtual void HandleReadWithError(MgErr err, const std::string& textOrNone) = 0;  // the header has an error, or there is no memory
    virtual MgErr SendClose() = 0;  // the goodbye, with CloseAfterwards
    virtual void CloseSelf(MgErr whyOrNone) = 0;  // lets go of what belongs to the other side
    virtual void LogHeader(LogLevel level, const char* title) const = 0;
    MgErr SendPingMessage() override { return SendSimpleMessage(kTSPingSend, 0); }

    std::span<uint8_t> HeaderPlace() override { return {reinterpret_cast<uint8_t*>(&m_header), sizeof m_header}; }
    uint32_t BodySize() override;
    uint32_t LongestBody() const override;
    void RefuseBody() override;
    bool HandleMessage(OrNull<UHandle> body) override;
    std::span<const uint8_t> PacketOf(ConnWriteQueElm& message) override;
    void HasSent(const ConnWriteQueElm& message) override;
    void HasRead() override;
    void End(MgErr why) override { (void)Close(why); }
    std::string ErrorText() const;
    MgErr SendOrEnd(MgErr err, TCPServerPacket& packet, OrNull<WriteAction> afterwards);

    std::atomic<State> m_state = kNotConnected;
    const std::string m_peerName;
    TSMessageHeader m_header = {};
    std::atomic<uint32_t> m_peerVersion = 0;
    const SplitTimer m_greetingTimer;
    std::atomic<bool> m_saysGoodbye = false;
    UHandle m_body = nullptr;
    FlatPanes m_flatPanes;
    GivenRefs m_givenObjects;
    ConnInfoPtr m_self;  // until it closes
};

// All that exist, by their cookies. Made on the first call; kMemErr.
[[nodiscard]] MgErr InitConnections();
void DisposeConnections();
ConnInfoPtr FindConnection(uint32_t cookie);  // null, also for 0
int32_t TSConnectionCount();
std::vector<ConnInfoPtr> AllConnections();

// Null: no memory. It lives until it is closed.
template <class Made, class... Args> std::shared_ptr<Made> NewConnection(Args&&... args)
{
    try {
        auto made = std::make_shared<Made>(std::forward<Args>(args)...);
        return made->Remember() ? made : nullptr;
    } catch (const std::bad_alloc&) {
        return nullptr;
    }
}

// Without a connection, as this engine speaks.
inline uint32_t GetPeerProtocolVersion(OrNull<const ConnInfo*> connection) { return connection ? connection->PeerVersion() : gJQEditorVersion; }

inline bool IsPeerUsingOldTypeDescriptors(OrNull<const ConnInfo*> connection)
{
    return GetPeerProtocolVersion(connection) <= kLastOldTypeDescriptorsVersion;
}

void PrintConnection(OrNull<const ConnInfo*> connection, ConnInfo::LogLevel level, const char* title);
