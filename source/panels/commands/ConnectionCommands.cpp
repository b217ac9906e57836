// What a client says about the connection itself.
#include "core/DebugStream.h"
#include "core/VersionText.h"
#include "core/JQExcept.h"
#include "core/memory/MemoryManager.h"
#include "instruments/TagExchange.h"
#include "panels/commands/ClientCommand.h"
#include "panels/connection/RDListener.h"

constexpr uint32_t kPanelProtocolVersion = 17, kEngineVersion = 0x10008000;

static MgErr CheckClientVersion(const FPHeader& request)
{
    const uint32_t version = request.args[0], protocol = request.args[2];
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

static void Connect(ClientCommand& command)
{
    FPServerConnection& connection = command.connection;
    if (connection.IsEstablished())
        return;
    MgErr err = connection.Debugs() || connection.rights.watches ? kNoErr : kClientAddressErr;
    if (!err)
        err = CheckClientVersion(command.header);
    if (!err && connection.Debugs() && FindDebugServerConnectionByContext(connection.GetJQContext()))
        err = kDebuggedAlreadyErr;
    if (!err)
        connection.Establish(command.Text());
    FPMsgInfo reply(kFPConnectReply, command.header.serverRef);
    reply.args[3] = connection.Debugs() ? MakeQuadChar("POWE") : 0;  // the processor that units are compiled for
    (void)connection.SendPacket(std::move(reply.Answering(command.header, err)));
    if (!err)
        return;
    connection.WriteOn();
    connection.Close(err);
}

static void CloseConnection(ClientCommand& command) { command.connection.Close(kConnClosedErr); }

static void TakeAcknowledgement(ClientCommand& command) { command.connection.TakeAcknowledgement(command.header.answers); }

static void Ping(ClientCommand& command)
{
    FPMsgInfo reply(kFPPingReply);
    (void)command.connection.SendPacket(std::move(reply.Answering(command.header)));
}

static void TakeCloseNotice(ClientCommand& command)
{
    if (command.header.error)
        command.connection.Close(command.header.error);
}

// The names for I/O controls of this target, for their user.
static void SendTagList(ClientCommand& command)
{
    CompatibilityTagInfo info;
    if (!UnflattenCompatibilityTagInfo(command.data.data(), uint32_t(command.data.size()), &info))
        return command.Reply(kFPTagReply, kCorruptErr);
    FPMsgInfo reply(kFPTagReply);
    const std::string list = TagListReply(command.connection.Peer(), info);
    OrThrow(DSCopyBlockToHandle(reply.data.Slot(), list.data(), list.size()));
    (void)command.connection.SendPacket(std::move(reply.Answering(command.header)));
}

std::span<const ClientCommandKind> CommandsForConnections()
{
    static constexpr ClientCommandKind kKinds[] = {
        {kFPConnectRequest, Connect}, {kFPClose, CloseConnection}, {kFPAck, TakeAcknowledgement}, {kFPPing, Ping},
        {kFPTagRequest, SendTagList},
        {kFPCloseNotice, TakeCloseNotice},
        {kFPNodeFlagsStatus, TakeCloseNotice}, {kFPClientStatus96, TakeCloseNotice}, {kFPClientStatus97, TakeCloseNotice},
        {kFPClientStatus102, TakeCloseNotice}, {kFPClientStatus111, TakeCloseNotice},
    };
    return kKinds;
}
