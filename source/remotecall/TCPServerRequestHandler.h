// What a client asks for. A request runs at once, inside the connection's callback, when it can't get in the way of what the main
// loop is doing; else it is posted there. It answers with one message.
#pragma once
#include "components/IJQMain.h"
#include "remotecall/ServerConnection.h"

struct ServerRequestSource {
    uint32_t cookie;  // of the connection
    std::weak_ptr<ServerConnection> connection;
    uint32_t peerVersion;
    uint32_t uniqueID;
    JQContext* context;
    UHandle body;         // only while the request reads it
};

class TCPServerRequestHandler {
public:
    virtual ~TCPServerRequestHandler() = default;
    TCPServerRequestHandler(const TCPServerRequestHandler&) = delete;
    TCPServerRequestHandler& operator=(const TCPServerRequestHandler&) = delete;

    // Reads, runs and answers it, now or later.
    static void Handle(std::unique_ptr<TCPServerRequestHandler> request);

protected:
    TCPServerRequestHandler(const ServerRequestSource& source, TSMessage replyOrNone, LoopKind loopKind = kOutermostLoop)
        : m_source(source), m_reply(replyOrNone), m_loopKind(loopKind) {}

    uint32_t UniqueID() const { return m_source.uniqueID; }
    JQContext* Context() const { return m_source.context; }
    UHandle Body() const { return m_source.body; }
    TSMessage Reply() const { return m_reply; }
    // Once it is set, the request is only answered with it.
    MgErr Error() const { return m_error; }
    void SetError(MgErr err) { m_error = err; }

    static void Post(std::unique_ptr<TCPServerRequestHandler> request);  // the main loop runs it, perhaps once more
    // Null, reported: the client has gone. Then nothing is sent.
    std::shared_ptr<ServerConnection> ResolveConnection() const;
    uint32_t GetPeerVersion() const { return m_source.peerVersion; }
    // With the error that is set; a null text is none.
    void RespondWithError(OrNull<ConstPStr> errorText);
    // Builds the reply: put gets the connection, is called twice, as by TCPServerPacket::Build, and finds the header written.
    template <class Put> MgErr Respond(TCPServerPacket& packet, Put put)  // put(ConnInfo&), twice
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
    virtual bool CanExecuteImmediatelySelf() const = 0;
    // True: it answers later. Then whoever completes it deletes it.
    virtual bool ExecuteSelf() = 0;

    static void Execute(std::unique_ptr<TCPServerRequestHandler> request);
    static void ExecutePosted(std::unique_ptr<TCPServerRequestHandler> request);

    ServerRequestSource m_source;
    const TSMessage m_reply;
    const LoopKind m_loopKind;
    MgErr m_error = kNoErr;
};

constexpr auto kNoErrorReply = TSMessage(0xFFFFFFFF);  // in place of the reply's number: an error ends the connection

// The request that a message stands for; null: none. std::bad_alloc
std::unique_ptr<TCPServerRequestHandler> NewServerRequest(TSMessage message, const ServerRequestSource& source);
