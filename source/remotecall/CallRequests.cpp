// Clients call units through references. They send values for some terminals; the others keep the unit's own. They may also stop such a
// call.
#include "context/ContextApi.h"
#include "context/ContextConfig.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "exec/dataspace/DataSpace.h"
#include "remotecall/ServerLog.h"
#include "remotecall/ServerRequests.h"
#include "remotecall/TCPPacketInflateHelper.h"
#include "server/calls/CallRecord.h"
#include "server/refs/KQRef.h"
#include "text/strings/StringUtils.h"
#include "types/core/variants/JqVariant.h"
#include "units/Gexon.h"

namespace {

class CallKQRefRequest final : public TCPServerRequestHandler {
public:
    explicit CallKQRefRequest(const ServerRequestSource& source) : TCPServerRequestHandler(source, kTSCallReturn) {}

private:
    void InflateFromFlat() override
    {
        TCPPacketInflateHelper reader(Context(), Body());
        ReadCall(reader);
        if (Error())
            reader.SkipRest();
    }
    OrNull<ConstPStr> WhyUnreadable() const override { return m_whyUnreadable[0] ? m_whyUnreadable : nullptr; }

    void ReadCall(TCPPacketInflateHelper& reader)
    {
        m_ref = reader.ReadLong();
        const auto connection = ResolveConnection();
        Gexon* const unit = connection && connection->Holds(ServerConnection::kKQRefs, m_ref) ? TargetKQ(m_ref) : nullptr;
        if (!unit) {
            DBG_REPORT(kDPrintf, "RcvCallParams:kTSCallSend: Could not resolve kqref " << m_ref);
            return SetError(kArgErr);
        }
        if (!Caller{.cameBy = Context()}.May(&ContextConfig::kqCallsEnabled, *unit->GetContext()))
            return SetError(kForbiddenErr);
        reader.ExchangeRefnums(connection.get());
        m_pane = TDRFunction(unit->GetCPTM());
        const std::vector<FlatTerminal>& terminals = connection->TerminalsOf(m_pane);
        m_params.reserve(terminals.size());
        m_numbers.reserve(terminals.size());  // reserved, because the parameters point to the numbers
        for (uint32_t i = 0; i < terminals.size() && !Error(); i++)
            SetError(ReadTerminal(reader, unit->GetContext(), i, terminals[i], connection->PeerVersion()));
        if (!Error() && reader.HasFailed())
            SetError(kFailureErr);
    }

    MgErr ReadTerminal(TCPPacketInflateHelper& reader, OrNull<const JQContext*> context, uint32_t i, const FlatTerminal& terminal, uint32_t version)
    {
        uint32_t size = reader.ReadLong();
        if (!size)
            return kNoErr;
        KQCallParam& param = m_params.emplace_back(terminal.IsOutput(), "", int32_t(i), terminal.type);
        if (param.isOutput)
            return kNoErr;
        if (size > uint32_t(reader.Left()))
            return kFailureErr;
        MgErr err = MakeRoom(terminal, &param.data);
        err = err ? err : terminal.Read(reader, size, param.data, kCmpAnyTypedef, version, context);
        if (err == kFailureErr && !reader.SizeOfTypeLike(terminal.type, terminal.flatType, kCmpAnyTypedef, version))
            PPrintf(m_whyUnreadable, "\"%p\" type descriptor does not match", terminal.type.GetName());
        reader.Skip(size);
        return err;
    }

    MgErr MakeRoom(const FlatTerminal& terminal, void** value)
    {
        if (terminal.plainSize) {
            *value = &m_numbers.emplace_back(0);
            return kNoErr;
        }
        JqVariant& made = *m_values.emplace_back(std::make_unique<JqVariant>());
        const MgErr err = made.SetContents(nullptr, terminal.type);
        *value = made.GetData();
        return err;
    }

    bool CanExecuteImmediatelySelf() const override { return true; }

    MgErr Start()
    {
        KQParamTable* table = nullptr;
        DSHeader* header = nullptr;
        ProxyCallerAsyncRef* async = nullptr;
        MgErr err = KQRefGetKQParamTable(m_ref, &table, &header, true);
        if (err)
            return err;
        async = static_cast<ProxyCallerAsyncRef*>(header->proxyCallerRef);
        if (!async)
            return kFailureErr;
        if (async->Stage() != ProxyCallerAsyncRef::kIdle || !async->BeginCall())
            return kWrongStateErr;  // a call in progress, from here or from another thread, must keep its inputs
        err = CodeOf([&] { return CallRecord(header, m_pane).Fill(m_params); });
        async->EndCall();
        if (err)
            return err;
        async->cbak = Ended;
        async->uDat = this;
        ProxyCallerAsyncRef* started = nullptr;
        err = CodeOf([&] { return KQRefStartProxyCall(m_ref, &started); });
        if (err)
            async->cbak = nullptr;
        return err;
    }

    bool ExecuteSelf() override
    {
        const MgErr err = Start();
        if (!err)
            return true;
        SetError(err);
        RespondWithError(nullptr);
        return false;
    }

    static void Ended(ProxyCallerAsyncRef* async, void* request)
    {
        const std::unique_ptr<CallKQRefRequest> self(static_cast<CallKQRefRequest*>(request));
        async->cbak = nullptr;
        if (async->Stage() == ProxyCallerAsyncRef::kKQRefDoneSuccessful)
            return self->ReturnOutputs(async->pTab);
        const auto connection = self->ResolveConnection();
        if (!connection)
            return;
        if (async->Stage() == ProxyCallerAsyncRef::kKQRefDoneReset)
            return void(connection->SendSimpleMessage(kTSResetDownReturn, self->UniqueID()));
        uint8_t text[256];
        StdStringToPStr(async->eStr, text);
        (void)connection->SendErrorReply(kTSErrorStopSend, self->UniqueID(), async->err, text);
    }

    bool IsWanted(uint32_t i) const
    {
        for (const KQCallParam& param : m_params)
            if (param.isOutput && param.index == int32_t(i))
                return true;
        return false;
    }

    static int32_t PutOutput(TCPServerPacket& packet, KQParamTable* table, uint32_t i, const FlatTerminal& terminal, uint32_t version)
    {
        const uint32_t place = terminal.flags & kTerminalInplace ? terminal.flags & kTerminalInplaceInput : i;
        const void* const value = int32_t(place) < table->count ? table->Params()[place].value : nullptr;
        return value ? terminal.Put(packet, value, version) : 0;
    }

    void ReturnOutputs(KQParamTable* table)
    {
        static constexpr uint8_t kWhy[] = "\x1b" "Error sending back outputs.";
        TCPServerParamPacket packet;
        MgErr err = packet.SetNParams(m_pane.NumTerminals());
        err = err ? err : Respond(packet, [&](ServerConnection& connection) {
            const std::vector<FlatTerminal>& terminals = connection.TerminalsOf(m_pane);
            for (uint32_t i = 0; i < terminals.size(); i++) {
                packet.PutLong(packet.GetParamSize(i));
                packet.SetParamSize(i, IsWanted(i) ? PutOutput(packet, table, i, terminals[i], connection.PeerVersion()) : 0);
            }
        });
        if (!err)
            return;
        SetError(err);
        RespondWithError(kWhy);
    }

    uint32_t m_ref = 0;
    TDRFunction m_pane;
    KQCallParams m_params;
    uint8_t m_whyUnreadable[256] = {};
    // Storage for the values of the inputs:
    std::vector<uint64_t> m_numbers;
    std::vector<std::unique_ptr<JqVariant>> m_values;
};

// Stops a call. The client gets the answer of that call, and none to this request. If the request is lost the connection ends, because the
// call might run for ever.
class ResetDownRequest final : public TCPServerRequestHandler {
public:
    explicit ResetDownRequest(const ServerRequestSource& source) : TCPServerRequestHandler(source, kNoErrorReply, kAnyLoop) {}

private:
    // Returns null if the client has no such unit, or isn't calling it.
    ProxyCallerAsyncRef* Call() const
    {
        const auto connection = ResolveConnection();
        DataSpace* const caller = connection && connection->Holds(ServerConnection::kKQRefs, UniqueID()) ? PxCallerDS(UniqueID()) : nullptr;
        return caller ? static_cast<ProxyCallerAsyncRef*>(caller->Header()->proxyCallerRef) : nullptr;
    }
    // Notes which call to stop, because the next one may begin before the main loop handles this request.
    void InflateFromFlat() override
    {
        if (const ProxyCallerAsyncRef* const call = Call())
            m_turn = call->Turn();
    }
    bool CanExecuteImmediatelySelf() const override { return false; }
    bool ExecuteSelf() override
    {
        ProxyCallerAsyncRef* const call = Call();
        if (!call) {
            DBG_REPORT(kDPrintf, "ResetDownRequest::ExecuteSelf: Could not resolve kqref " << UniqueID());
            TSrvrLog(kLogServer, TSMessageName(kTSResetDownSend), "FAILURE: Could not resolve kqRef=0x%lx", static_cast<unsigned long>(UniqueID()));
        } else if (call->Turn() == m_turn) {
            call->UserCancel();
        }
        return false;
    }

    uint32_t m_turn = 0;  // number of the call that is to be stopped
};

}  // namespace

RequestPtr NewCallKQRefRequest(const ServerRequestSource& source) { return std::make_unique<CallKQRefRequest>(source); }
RequestPtr NewResetDownRequest(const ServerRequestSource& source) { return std::make_unique<ResetDownRequest>(source); }
