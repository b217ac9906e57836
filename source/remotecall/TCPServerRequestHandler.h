// A request of a client. If it can't interfere with what the main loop is doing, it runs at once, in the connection's callback; else it
// is posted to the main loop. It answers with one message.
#pragma once
#include "components/IJQMain.h"
#include "remotecall/ServerConnection.h"

struct ServerRequestSource {
    uint32_t cookie;  // of the connection
    std::weak_ptr<ServerConnection> connection;
    uint32_t peerVersion;
    uint32_t uniqueID;
    JQContext* context;
    UHandle body;         // valid only while the request reads it
};

class TCPServerRequestHandler {
public:
    virtual ~TCPServerRequestHandler() = default;
    TCPServerRequestHandler(const TCPServerRequestHandler&) = delete;
    TCPServerRequestHandler& operator=(const TCPServerRequestHandler&) = delete;

    // Reads, runs and answers a request, now or later.
    static void Handle(std::unique_ptr<TCPServerRequestHandler> request);

protected:
    TCPServerRequestHandler(const ServerRequestSource& source, TSMessage replyOrNone, LoopKind loopKind = kOutermostLoop)
        : m_source(source), m_reply(replyOrNone), m_loopKind(loopKind) {}

    uint32_t UniqueID() const { return m_source.uniqueID; }
    JQContext* Context() const { return m_source.context; }
    UHandle Body() const { return m_source.body; }
    TSMessage Reply() const { return m_reply; }
    // If an error is set, the request isn't run: the error is its answer.
    MgErr Error() const { return m_error; }
    void SetError(MgErr err) { m_error = err; }

    static void Post(std::unique_ptr<TCPServerRequestHandler> request);  // the main loop runs it, if necessary more than once
    // Returns null, and reports it, if the client has disconnected. Send nothing then.
    std::shared_ptr<ServerConnection> ResolveConnection() const;
    uint32_t GetPeerVersion() const { return m_source.peerVersion; }
    // Sends the error that was set; the text may be null.
    void RespondWithError(OrNull<ConstPStr> errorText);
    // Builds and sends the reply. `put` writes what follows the header. It gets the connection, and is called twice, as by
    // TCPServerPacket::Build.
    template <class Put> MgErr Respond(TCPServerPacket& packet, Put put)
    {
        const auto connection = ResolveConnection();
        if (!connection)
            return kNoErr;
        packet.ExchangeRefnums(connection.get());
        const MgErr err = packet.Build([&] {
            WriteMessageHeader(packet, kNoErr, m_reply, m_source.uniqueID);
            put(*connection);
        });
        return err ? err : connection->SendPacket(packet);
    }

private:
    virtual void InflateFromFlat() = 0;
    virtual OrNull<ConstPStr> WhyUnreadable() const { return nullptr; }  // a text for the error that InflateFromFlat has set
    virtual bool CanExecuteImmediatelySelf() const = 0;
    // Returns true if it answers later. The code that completes the request then deletes it.
    virtual bool ExecuteSelf() = 0;

    static void Execute(std::unique_ptr<TCPServerRequestHandler> request);
    static void ExecutePosted(std::unique_ptr<TCPServerRequestHandler> request);

    ServerRequestSource m_source;
    const TSMessage m_reply;
    const LoopKind m_loopKind;
    MgErr m_error = kNoErr;
};

constexpr auto kNoErrorReply = TSMessage(0xFFFFFFFF);  // instead of a reply's number: an error ends the connection

// Makes the request for a message. Returns null if it isn't a request. Throws std::bad_alloc.
std::unique_ptr<TCPServerRequestHandler> NewServerRequest(TSMessage message, const ServerRequestSource& source);
