#include "remotecall/client/CallUnit.h"
#include "components/PostWork.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "core/memory/LettingGo.h"
#include "core/threads/ThThread.h"
#include "exec/dataspace/DataSpace.h"
#include "remotecall/client/ProxyApp.h"
#include "types/kinds/containers/TDFunction.h"
#include "units/Gexon.h"
#include <algorithm>
#include <span>

static bool Travels(const KQParam& param) { return !param.size && param.value; }

static DSHeader* CalleeOf(uint32_t kqRef)  // null if the unit has been removed
{
    const KQRef* const ref = ResolveKQRef(kqRef);
    return ref && ref->targetDS ? ref->targetDS->Header() : nullptr;
}

// -- The call

// Writes the values of the terminals. The record may have fewer parameters than the unit has terminals.
static void PutTerminals(TCPServerParamPacket& packet, const TDRFunction& pane, KQParamTable* table, ClientConnection& connection)
{
    const std::vector<FlatTerminal>& terminals = connection.TerminalsOf(pane);
    const std::span<const KQParam> params(table->Params(), size_t(std::max(table->count, 0)));
    if (!terminals.empty() && std::ranges::none_of(params, Travels))  // this may be a mistake in the caller's code, so it is logged
        DBG_REPORT(kDPrintf, "A call to a unit of another engine passes no values in either direction");
    for (uint32_t i = 0; i < terminals.size(); i++) {
        const KQParam* const param = i < params.size() && Travels(params[i]) ? &params[i] : nullptr;
        packet.PutLong(packet.GetParamSize(i));
        const int32_t wanted = 1;
        packet.SetParamSize(i, !param ? 0 : terminals[i].IsOutput() ? wanted : terminals[i].Put(packet, param->value, connection.PeerVersion()));
    }
}

MgErr TSMarshallPxCallBase(uint32_t kqRef, KQParamTable* table, ProxyCalleeAsyncRef* request)
{
    if (!table || !request) {
        DBG_REPORT(kDWarn, "TSMarshallPxCallBase: " << (table ? "ProxyCalleeAsyncRef" : "KQParamTable") << " must be specified.");
        return kArgErr;
    }
    const KQRef* const ref = ResolveKQRef(kqRef);
    if (!ref || !ref->targetKQ || ref->app->IsThisApp())
        return kConnClosedErr;
    ClientConnectionPtr connection;
    if (const MgErr err = static_cast<ProxyApp*>(ref->app)->Connected(&connection))
        return err;
    return CodeOf([&] {
        const TDRFunction pane(ref->targetKQ->GetCPTM());
        TCPServerParamPacket packet;
        OrThrow(packet.SetNParams(pane.NumTerminals()));
        OrThrow(request->GetCookie() ? kNoErr : kMemErr);
        packet.ExchangeRefnums(connection.get());
        OrThrow(packet.Build([&] {
            WriteMessageHeader(packet, kNoErr, kTSCallSend, request->GetCookie());
            packet.PutLong(connection->kqRefs.FindServer(kqRef));
            PutTerminals(packet, pane, table, *connection);
        }));
        OrThrow(connection->SendPacket(packet));
        AddAsyncRef(request);
        return kNoErr;
    });
}

// -- The answer

KQParamTable* ProxyCalleeAsyncRef::GetKQParamTablePtr() const
{
    DSHeader* const callee = CalleeOf(vRef);
    if (!callee)
        DBG_REPORT(kDPrintf, "ProxyCalleeAsyncRef::GetKQParamTablePtr: Could not resolve kqref " << vRef);
    return callee ? PxCalleeParams(callee) : nullptr;
}

void ProxyCalleeAsyncRef::ReadReply(ConnInfo* reply)
{
    constexpr int32_t kAsCallersSeeIt = int32_t(0x80000008);
    KQParamTable* const table = GetKQParamTablePtr();
    const KQRef* const ref = ResolveKQRef(vRef);
    if (!table || !ref || !ref->targetKQ) {
        DBG_REPORT(kDWarn, "CliRcvKQCallParams: KQParamTable must be specified.");
        err = kArgErr;
        return;
    }
    const TDRFunction pane(ref->targetKQ->GetCPTM());
    if (!reply->Body()) {  // no body means that the call was stopped there, or that the unit has no terminals
        err = pane.NumTerminals() || reply->Header().msg != kTSCallReturn ? kStoppedErr : kNoErr;
        return;
    }
    ReplyReader reader(*this, *reply);
    err = CodeOf([&] {
        const std::vector<FlatTerminal>& terminals = reply->TerminalsOf(pane);
        for (uint32_t i = 0; i < terminals.size(); i++) {
            const uint32_t size = reader.ReadLong();
            OrThrow(size <= uint32_t(reader.Left()) ? kNoErr : kFailureErr);
            if (size && terminals[i].IsOutput() && int32_t(i) < table->count && Travels(table->Params()[i]))
                OrThrow(terminals[i].Read(reader, size, table->Params()[i].value, kAsCallersSeeIt, reply->PeerVersion(),
                                          ref->targetKQ->GetContext()));
            reader.Skip(size);
        }
        return reader.HasFailed() ? kFailureErr : kNoErr;
    });
    if (err)
        reader.Skip(uint32_t(reader.Left()));
}

void ProxyCalleeAsyncRef::UserCancel()
{
    cbak = nullptr;
    DBG_REPORT(kDWarnInternal, "ProxyCalleeAsyncRef::UserCancel: should never happen???");
}

void ProxyCalleeAsyncRef::DBPrint(const char* prefix) const
{
    AsyncRef::DBPrint(prefix);
    DBG_REPORT(kDPrintf, "... (ProxyCalleeAsyncRef continued)\n\t\tcbak=" << reinterpret_cast<const void*>(cbak) << "; vRef=" << vRef);
}

// -- Calls of compiled code. They are posted to the main thread, and the record of the waiting caller must stay in place until the answer

static bool IsStopped(const DSHeader* callee) { return __atomic_load_n(&callee->entry.callee.isBeingStopped, __ATOMIC_RELAXED); }

namespace {

class ClumpsCall final : public ProxyCalleeAsyncRef {
public:
    ClumpsCall(AppRefCore* app, uint32_t kqRef, DSHeader* callee) : ProxyCalleeAsyncRef(app, kqRef), m_callee(callee)
    {
        uDat = this;
        cbak = [](ProxyCalleeAsyncRef* ref, void*) { static_cast<ClumpsCall*>(ref)->Answer(); };
        isAwaited = [](const void* call) { return !IsStopped(static_cast<const ClumpsCall*>(call)->m_callee); };
        gCalls.push_back(this);
    }
    ~ClumpsCall() override
    {
        OccurWaitDispose(&m_limit);
        std::erase(gCalls, this);
    }

    static ClumpsCall* Find(const DSHeader* callee)
    {
        const auto found = std::ranges::find(gCalls, callee, &ClumpsCall::m_callee);
        return found == gCalls.end() ? nullptr : *found;
    }

    // Asks the peer to stop the call. The call ends with the peer's answer, or after a time limit if the peer is silent.
    void Stop()
    {
        constexpr int32_t kLongest = 1000;
        const auto connection = static_cast<ProxyApp*>(apro)->Connection();
        if (m_isStopped || CalleeOf(vRef) != m_callee || !IsStopped(m_callee))
            return;
        const LettingGo reserve;  // memory must not be short here, or the call might continue for ever on both sides
        m_isStopped = true;
        if (connection)
            (void)connection->SendSimpleMessage(kTSResetDownSend, connection->kqRefs.FindServer(vRef));
        if (OccurWaitCreate(&m_limit, ProxyApp::TimeIsUp, reinterpret_cast<void*>(GetCookie())) || OccurWaitStart(&m_limit, kLongest))
            DBG_REPORT(kDWarn, "a stopped call waits for its answer: no memory");
    }

private:
    void Answer() const
    {
        if (CalleeOf(vRef) == m_callee)
            PxCalleeReplied(m_callee, !err && HasLostCaller() ? kStoppedErr : err, eStr);  // a stopped call gets no outputs
        else
            DBG_REPORT(kDPrintf, "FinishPxCallee: Bad uniqueID (kqref=" << vRef << ")");
    }

    static constinit std::vector<ClumpsCall*> gCalls;  // the calls in progress

    DSHeader* const m_callee;
    OccurWait m_limit = {};
    bool m_isStopped = false;
};

constinit std::vector<ClumpsCall*> ClumpsCall::gCalls;

class RemoteKQCalls final : public IRemoteKQCalls {
public:
    MgErr StartRemoteKQCall(uint32_t kqRef, DSHeader* callee) override
    {
        if (!ThIsStartUpThread())
            return PostWork<Start>({}, kqRef, callee);
        Start(kqRef, callee);
        return kNoErr;
    }
    // Posts the stop request, so it always follows the start of its call. If it is handled late, it may find the next call, which
    // continues unless it was stopped, too.
    void SendResetDown(DSHeader* callee) override { (void)PostWork<Stop>({}, callee); }

private:
    static void Start(uint32_t kqRef, DSHeader* callee)
    {
        if (CalleeOf(kqRef) != callee)  // the unit was removed, and its caller before it
            return;
        const MgErr err = CodeOf([&] {
            OrThrow(IsStopped(callee) ? kStoppedErr : kNoErr);
            auto call = std::make_unique<ClumpsCall>(ResolveKQRef(kqRef)->app, kqRef, callee);
            OrThrow(TSMarshallPxCallBase(kqRef, PxCalleeParams(callee), call.get()));
            (void)call.release();
            return kNoErr;
        });
        if (err)
            PxCalleeReplied(callee, err, "");
    }

    static void Stop(DSHeader* callee)
    {
        if (ClumpsCall* const call = ClumpsCall::Find(callee))
            call->Stop();
    }
};

}  // namespace

IRemoteKQCalls* GetRemoteKQCalls()
{
    static constinit RemoteKQCalls calls;
    return &calls;
}
