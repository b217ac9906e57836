// Commands of clients about the connection itself.
#include "core/DebugStream.h"
#include "core/VersionText.h"
#include "core/JQExcept.h"
#include "core/memory/MemoryManager.h"
#include "instruments/TagExchange.h"
#include "panels/commands/ClientCommand.h"
#include "panels/connection/RDListener.h"

// Both are compared for equality, so a client with a higher number is refused just like one with a
// lower number.
constexpr uint32_t kPanelProtocolVersion = 17, kEngineVersion = 0x10008000;

static MgErr CheckClientVersion(const FPHeader& request)
{
    const auto [version, zero, protocol] = request.Words<FPConnectWords>();
    // The protocol is checked first, so a client that differs in both numbers gets
    // kPanelProtocolErr and the engine version isn't looked at.
    if (protocol != kPanelProtocolVersion) {
        DBG_REPORT(kDPrintf, "Incompatible Remote Panel Protocol version. server version = " << kPanelProtocolVersion
                                                                                             << ". client version = " << protocol);
        return kPanelProtocolErr;
    }
    if (version == kEngineVersion)
        return kNoErr;
    DBG_REPORT(kDPrintf, "Incompatible Quormex version. server version = " << VersionToString(kEngineVersion, kVersionText).c_str()
                                                                           << ". client version = " << VersionToString(version, kVersionText).c_str());
    return kPanelVersionErr;
}

void commands::Connect(ClientCommand& command)
{
    FPServerConnection& connection = command.connection;
    // A repeated request on an established connection is ignored and gets no reply.
    if (connection.IsEstablished())
        return;
    // A debugger's connection passes without the right to watch; any other needs rights.watches.
    // The later checks run only while err is still zero, so the client is told the first reason
    // for a refusal.
    MgErr err = connection.Debugs() || connection.rights.watches ? kNoErr : kClientAddressErr;
    if (!err)
        err = CheckClientVersion(command.header);
    if (!err && connection.Debugs() && IsDebuggedRemotely(connection.GetJQContext()))
        err = kDebuggedAlreadyErr;
    if (!err)
        connection.Establish(command.Text());
    // Built for success and refusal alike: Answering puts err into the reply, and only after
    // sending it does a failure lead to closing.
    FPMsgInfo reply(kFPConnectReply, command.header.serverRef);
    reply.Saying(FPConnectReplyWords{{}, connection.Debugs() ? MakeQuadChar("POWE") : 0});
    (void)connection.SendPacket(std::move(reply.Answering(command.header, err)));
    if (!err)
        return;
    // The reply with the error has to be handed over before this point, since Close ends the
    // connection that carries it.
    connection.WriteOn();
    connection.Close(err);
}

void commands::CloseConnection(ClientCommand& command) { command.connection.Close(kConnClosedErr); }

void commands::TakeAcknowledgement(ClientCommand& command) { command.connection.TakeAcknowledgement(command.header.answers); }

void commands::Ping(ClientCommand& command)
{
    command.connection.TellWhatIsShown();  // sent first, so that the client has all news when the answer arrives
    FPMsgInfo reply(kFPPingReply);
    (void)command.connection.SendPacket(std::move(reply.Answering(command.header)));
}

void commands::DoNothing(ClientCommand&) {}  // the message is only a sign of life

void commands::TakeCloseNotice(ClientCommand& command)
{
    // A notice without an error leaves the connection open.
    if (command.header.error)
        command.connection.Close(command.header.error);
}

// Sends the names for I/O controls of this target, which the client offers to its user.
void commands::SendTagList(ClientCommand& command)
{
    // The answer may come after this command is finished, so the callback keeps copies of the
    // number and the header instead of a reference to the command, and looks the connection up
    // again.
    AnswerTagRequest(command.connection.Peer(), command.data, [number = command.connection.Number(), header = command.header](MgErr err, const std::string& list) {
        const FPServerConnectionPtr connection = HeldFPConnection(number);
        if (!connection)
            return;
        FPMsgInfo reply(kFPTagReply);
        // An earlier error is kept and skips the copy; otherwise a failed copy becomes the error,
        // and the half-built reply is dropped in favour of a plain error reply.
        err = err ? err : DSCopyBlockToHandle(reply.data.Slot(), list.data(), list.size());
        err ? (void)connection->Reply(kFPTagReply, header, err) : (void)connection->SendPacket(std::move(reply.Answering(header)));
    });
}
