// Properties and methods of what is on another machine.
#include "core/JQExcept.h"
#include "remotecall/client/ProxyApp.h"
#include "server/JQTargetRef.h"
#include "server/objects/JQObjRef.h"
#include "server/ProjRef.h"
#include "types/kinds/refnums/TDJQObjDAZu.h"

struct ProxyApp::Asked {
    TSMessage message;
    CRefPair ClientConnection::*pairs;  // of its kind
    uint32_t client;                    // its refnum here
    int32_t classId;
    Gexon* owner = nullptr;             // the unit to which it belongs
};

MgErr ProxyApp::ServerRefOf(const ClientConnection& connection, CRefPair ClientConnection::*pairs, uint32_t client, uint32_t* server) const
{
    *server = (connection.*pairs).FindServer(client);
    if (*server || pairs == &ClientConnection::kqRefs)
        return kNoErr;
    if (pairs == &ClientConnection::jqAppRefs)  // 0 is the peer's own application
        return ResolveJQAppRef(client) == this ? kNoErr : kBadAppRefErr;
    return kBadObjRefErr;
}

template <class Request, class Out>
MgErr ProxyApp::Ask(const Asked& whom, MemberRequest message, std::unique_ptr<Request> request, Out** async)
{
    ClientConnectionPtr connection;
    if (const MgErr err = Connected(&connection))
        return err;
    if (const MgErr err = ServerRefOf(*connection, whom.pairs, whom.client, &message.ref))
        return err;
    message.message = whom.message;
    message.uniqueID = request->GetCookie();
    message.classId = whom.classId;
    TCPServerParamPacket packet;
    packet.ExchangeRefnums(connection.get());
    const MgErr err = CliFlattenParamVector(message, connection->PeerVersion(), &packet);
    return err ? err : Send(*connection, packet, std::move(request), async);
}

MgErr ProxyApp::AskProperties(const Asked& whom, PropertyVector vector, const PropMethOptions& options, PropAsyncRefBase** async)
{
    const auto count = uint32_t(vector.size());
    return CodeOf([&] {
        return Ask(whom, {.count = count, .entries = vector.data(), .options = options},
                   std::make_unique<PropAsyncRef>(this, whom.classId, count, vector.data(), whom.owner), async);
    });
}

MgErr ProxyApp::CallMethod(const Asked& whom, int32_t method, uint32_t flagsHigh, uint32_t flagsLow, int32_t count, JQObjParamRec* parameters,
                           MethAsyncRef** async)
{
    const uint32_t kqRef = whom.pairs == &ClientConnection::kqRefs ? whom.client : 0;
    return CodeOf([&] {
        return Ask(whom, {.isMethod = true, .method = method, .ownFlags = uint64_t(flagsHigh) << 32 | flagsLow, .count = uint32_t(count), .entries = parameters},
                   std::make_unique<ProxyAppMethAsyncRef>(this, whom.classId, method, count, parameters, whom.owner, kqRef), async);
    });
}

// -- Applications

MgErr ProxyApp::AppAttrVector(uint32_t appRef, PropertyVector vector, const PropMethOptions& options, VectorOutcome* outcome)
{
    return AskProperties({kTSAppAttrVectorSend, &ClientConnection::jqAppRefs, appRef, kClassApplication}, vector, options, &outcome->async);
}

MgErr ProxyApp::AppDoMethod(uint32_t appRef, JQContext*, int32_t method, int32_t count, JQObjParamRec* parameters, const PropMethOptions&, PStr,
                            MethAsyncRef** async, const ConnInfo*)
{
    constexpr int32_t kSetPingTiming = 2040;
    if (method != kSetPingTiming && method != CheckConnAsyncRef::kMethod)
        return CallMethod({kTSAppDoMethodSend, &ClientConnection::jqAppRefs, appRef, kClassApplication}, method, 0, 0, count, parameters, async);
    ClientConnectionPtr connection;
    const MgErr status = Connected(&connection);
    if (!connection)
        return method == kSetPingTiming ? kArgErr : status;
    if (method == kSetPingTiming) {
        const MgErr err = connection->SetPingTiming(count, parameters);
        return err ? err : connection->Status();
    }
    CheckConnAsyncRef* waiter = nullptr;
    const MgErr err = status ? status : connection->CheckNow(&waiter);
    *async = waiter;
    return err ? err : waiter ? kInProgressErr : kNoErr;
}

// -- Units

MgErr ProxyApp::KQAttrVector(KQRef* ref, PropertyVector vector, const PropMethOptions& options, VectorOutcome* outcome)
{
    return AskProperties({kTSKQAttrVectorSend, &ClientConnection::kqRefs, ref->selfRef, ref->classId, ref->targetKQ}, vector, options, &outcome->async);
}

MgErr ProxyApp::KQDoMethod(KQRef* ref, JQContext*, int32_t method, int32_t count, JQObjParamRec* parameters, const PropMethOptions&, PStr,
                           MethAsyncRef** async, KQRefMethPB*)
{
    return CallMethod({kTSKQDoMethodSend, &ClientConnection::kqRefs, ref->selfRef, kClassUnit, ref->targetKQ}, method, 0, 0, count, parameters,
                      async);
}

// -- Objects, projects, targets

MgErr ProxyApp::ObjAttrVector(JQObjRef* ref, int32_t classId, PropertyVector vector, const PropMethOptions& options, VectorOutcome* outcome)
{
    constexpr uint32_t kOfPlugIn = 0x4;
    const TSMessage message = options.Word() & kOfPlugIn ? kTSObjAttrVectorSendForPlugInObject : kTSObjAttrVectorSend;
    return AskProperties({message, &ClientConnection::jqObjRefs, ref->SelfRef(), classId, ref->GetOwnerKQ()}, vector, options, &outcome->async);
}

MgErr ProxyApp::ObjDoMethod(JQObjRef* ref, JQContext*, int32_t classId, JQMethCallRec call, const PropMethOptions&, PStr, MethAsyncRef** async,
                            KQRefMethPB*)
{
    constexpr uint32_t kOfPlugIn = 0x4, kExternal = 0x8;
    const TSMessage message = call.kind & kOfPlugIn ? kTSObjDoMethodSendForPlugInObject : call.kind & kExternal ? kTSObjDoExternalMethodSend : kTSObjDoMethodSend;
    return CallMethod({message, &ClientConnection::jqObjRefs, ref->SelfRef(), classId, ref->GetOwnerKQ()}, call.method, call.flagsHigh, call.flagsLow,
                      call.count, call.parameters, async);
}

MgErr ProxyApp::ProjAttrVector(ProjRef* ref, JQContext*, const PropMethOptions& options, KQRefAttrPB* block, PStr, PropAsyncRefBase** async)
{
    return AskProperties({kTSProjAttrVectorSend, &ClientConnection::projRefs, ref->SelfRef(), block->classId}, {block->properties, block->count}, options, async);
}

MgErr ProxyApp::ProjDoMethod(ProjRef* ref, JQContext*, const PropMethOptions&, KQRefMethPB* block, PStr, MethAsyncRef** async)
{
    return CallMethod({kTSProjMethSend, &ClientConnection::projRefs, ref->SelfRef(), block->classId}, block->method, block->flagsHigh, block->flagsLow,
                      block->count, block->parameters, async);
}

MgErr ProxyApp::JQTargetAttrVector(JQTargetRef* ref, const PropMethOptions& options, KQRefAttrPB* block, PStr, PropAsyncRefBase** async)
{
    return AskProperties({kTSJQTargetAttrVectorSend, &ClientConnection::jqTargetRefs, ref->SelfRef(), block->classId}, {block->properties, block->count},
                         options, async);
}

MgErr ProxyApp::JQTargetDoMethod(JQTargetRef* ref, const PropMethOptions&, KQRefMethPB* block, PStr, MethAsyncRef** async)
{
    return CallMethod({kTSJQTargetMethSend, &ClientConnection::jqTargetRefs, ref->SelfRef(), block->classId}, block->method, block->flagsHigh,
                      block->flagsLow, block->count, block->parameters, async);
}
