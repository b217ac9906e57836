// Debugs a built application through the listener's port. The engine sends it all units at once.
#pragma once
#include "engine/support/DebuggedRemotely.h"
#include "engine/support/DebuggingHost.h"
#include "engine/support/PanelClients.h"

// Acts as a debugging client of the engine over one socket. The constructor connects and collects
// the units that the engine announces; Attach finds one of them by name and makes a Picture of it,
// whose channel the later requests are addressed to. Each request is sent first and its reply
// fetched with Await, which hands changes that arrive in between to TakeTransaction and
// TakeMethod. Changes are therefore taken in only while a call waits for its reply.
class RemoteDebugger : public Watcher {
public:
    explicit RemoteDebugger(const SocketClient::RunUntil& runUntil) : m_client(PortForDebuggers(), runUntil)
    {
        m_client.Say(kFPConnectRequest, "\4Otto", {0x10008000, 0, 17});
        EXPECT_EQ(HearUntil(m_client, kFPConnectReply).header.error, kNoErr);
        m_client.Say(kFPDbgKQsRequest);
        // The continue below comes back to this condition, so kFPMainKQDone ends the loop without
        // being stored as a unit.
        for (FPHeader header{}; header.opCode != kFPMainKQDone;) {
            const PanelClient::Message message = m_client.HearOfUnits();
            header = message.header;
            if (header.opCode == kFPKQDownload)
                m_client.SayOf(header.serverRef, kFPClientDownloadKQAck);
            else if (header.opCode == kFPSubKQIdentity)
                m_client.SayOf(header.serverRef, kFPClientDownloadMainKQAck);
            else
                continue;
            m_units.emplace_back(header, message.data);
        }
    }

    Picture& Attach(const std::string& unit, uint32_t) override
    {
        constexpr size_t kFlagsOfNode = 8;
        const auto known = std::ranges::find(m_units, unit, &DebuggedUnit::name);
        if (known == m_units.end())
            throw std::runtime_error("the debugger doesn't have the unit " + unit);
        m_client.SayOf(known->ref, kFPNodeFlagsRequest);
        // The reply holds eight bytes for each node, so 24 bytes give 3 nodes.
        const size_t nodes = Await(kFPNodeFlags).data.size() / kFlagsOfNode;
        Picture& picture = Add(known->debugger, known->ref, known->execution, known->unit);
        EXPECT_EQ(picture.state.KQInitProcStage(int32_t(nodes)), kNoErr);
        return picture;
    }
    void Update() override
    {
        // Changes that the engine sends ahead of its ping reply have gone through Await when this
        // returns.
        m_client.Say(kFPPing);
        (void)Await(kFPPingReply);
    }
    void KeepWires(const Picture& picture, bool keeps) override
    {
        m_client.SayOf(picture.channel, kFPSetAfterProbes, "", {keeps});
        EXPECT_EQ(Await(kFPAfterProbesSet).header.error, kNoErr);
    }
    std::string ValueOnWire(const Picture& picture, uint32_t wire) override
    {
        m_client.SayOf(picture.channel, kFPGetProbeValue, "", {wire});
        const PanelClient::Message value = Await(kFPProbeValueReply);
        // To the caller an error looks the same as an empty value.
        return value.header.error ? "" : value.data;
    }

    PanelClient::Message Await(int32_t opCode)
    {
        // Messages that are neither awaited nor a change are dropped, so replies to several
        // requests must be awaited in the order they come.
        for (;;) {
            PanelClient::Message message = m_client.HearOfUnits();
            if (message.header.opCode == opCode)
                return message;
            MemInputBuf input(reinterpret_cast<const uint8_t*>(message.data.data()), uint32_t(message.data.size()));
            BinDataReader reader(&input, GetNonSwappingEndianizer());
            if (message.header.opCode == kFPTransactionCommit)
                TakeTransaction(reader);
            if (message.header.opCode == kFPAsyncMethodCall)
                TakeMethod(reader);
        }
    }
    PanelClient& Line() { return m_client; }

private:
    void SendChange(const std::string& record) override { m_client.Say(kFPAsyncMethodCall, record); }

    PanelClient m_client;
    std::vector<DebuggedUnit> m_units;
};
