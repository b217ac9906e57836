// A connection of remote calls, on either side.
//
// A connection may end during any call that uses it. So code that needs it later stores its cookie, and calls FindConnection again.
// While a ConnInfoPtr is held the object remains valid, but after closing it neither sends nor reads. Any thread may find a connection
// and send messages; all other functions are for the main loop only.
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
    const TSMessageHeader& Header() const { return m_header; }  // of the last message received
    UHandle Body() const { return m_body; }                     // null if it had none. Valid until the message has been handled

    const std::vector<FlatTerminal>& TerminalsOf(const TDRFunction& pane) { return m_flatPanes.Of(pane, PeerVersion()); }

    // -- Refnums inside values are always those of the engine that is called. These functions are for that engine's side: refnums of objects
    // belong to the connection. All others, such as queues and events, remain known to the client's machine, which may send them back on any
    // connection. Main loop only.
    uint32_t Received(const TDR& refnumType, uint32_t refnum) override;
    uint32_t Sent(const TDR& refnumType, uint32_t refnum) override;

    // -- Sending. Returns kConnClosedErr if the connection is closed or not open yet. If one of the first two functions returns kMemErr
    // on the server's side, the client is disconnected, so callers that answer it can ignore the result.
    MgErr SendSimpleMessage(TSMessage msg, uint32_t uniqueIDRefOrVersion, OrNull<WriteAction> afterwards = nullptr);
    MgErr SendErrorReply(TSMessage msg, uint32_t uniqueIDOrVersion, MgErr err, OrNull<ConstPStr> text = nullptr);
    MgErr SendPacket(TCPServerPacket& packet, OrNull<WriteAction> afterwards = nullptr);          // takes the message that was built

    // With 0, says goodbye first, and closes when that has been sent. Any other value is the reason for closing at once. Returns
    // kArgErr if it has never been connected.
    MgErr Close(MgErr whyOrNone);
    static void CloseAfterwards(ConnInfo& connection) { (void)connection.Close(kArgErr); }  // a WriteAction

    ConnInfoPtr Held() { return std::static_pointer_cast<ConnInfo>(shared_from_this()); }
    // Registers the connection, so that FindConnection finds it, and keeps it alive until it is closed. Returns false if there is no
    // memory.
    [[nodiscard]] bool Remember();
    void Forget();                  // ends a connection that has never been connected
    virtual void DBPrint(const char* title, LogLevel level) const;

    MgErr ReceivedError() const override { return m_header.err; }
    virtual RefVisitor GetProxifyingProc(const AsyncRef& request) { return nullptr; }  // converts the references in the answer to a request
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
    int32_t TimeLeft() const override;  // until the greeting must have arrived, or the goodbye been sent

private:
    // The client's and the server's side implement these functions. After a message has been handled the next one is read, unless the
    // connection has been closed.
    virtual MessageValidity CheckMessageValidity(TSMessage msg) const = 0;
    virtual void HandleCompletedMessageSelf() = 0;
    virtual void HandleReadWithError(MgErr err, const std::string& textOrNone) = 0;  // header has an error, or no memory
    virtual MgErr SendClose() = 0;  // sends the goodbye, with CloseAfterwards
    virtual void CloseSelf(MgErr whyOrNone) = 0;  // releases what belongs to the peer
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
    ConnInfoPtr m_self;  // keeps the connection alive until it closes
};

// The table of all connections, by their cookies. The first call makes it. Returns kMemErr.
[[nodiscard]] MgErr InitConnections();
void DisposeConnections();
ConnInfoPtr FindConnection(uint32_t cookie);  // null if there is none, also for 0
int32_t TSConnectionCount();
std::vector<ConnInfoPtr> AllConnections();

// Makes a connection that lives until it is closed. Returns null if there is no memory.
template <class Made, class... Args> std::shared_ptr<Made> NewConnection(Args&&... args)
{
    try {
        auto made = std::make_shared<Made>(std::forward<Args>(args)...);
        return made->Remember() ? made : nullptr;
    } catch (const std::bad_alloc&) {
        return nullptr;
    }
}

// Returns this engine's own version if there is no connection.
inline uint32_t GetPeerProtocolVersion(OrNull<const ConnInfo*> connection) { return connection ? connection->PeerVersion() : gJQEditorVersion; }

inline bool IsPeerUsingOldTypeDescriptors(OrNull<const ConnInfo*> connection)
{
    return GetPeerProtocolVersion(connection) <= kLastOldTypeDescriptorsVersion;
}

void PrintConnection(OrNull<const ConnInfo*> connection, ConnInfo::LogLevel level, const char* title);
