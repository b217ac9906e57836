// Properties and methods of objects on another machine.
#include "core/JQExcept.h"
#include "remotecall/client/ProxyApp.h"
#include "server/JQTargetRef.h"
#include "server/objects/JQObjRef.h"
#include "server/ProjRef.h"
#include "types/kinds/refnums/TDJQObjDAZu.h"

struct ProxyApp::Asked {
    TSMessage message;
    CRefPair ClientConnection::*pairs;  // the connection's references of this kind
    uint32_t client;                    // this engine's refnum for the object
    int32_t classId;
    Gexon* owner = nullptr;             // the unit to which the object belongs
};

MgErr ProxyApp::ServerRefOf(const ClientConnection& connection, CRefPair ClientConnection::*pairs, uint32_t clientRef, uint32_t* server) const
{
    *server = (connection.*pairs).FindServer(clientRef);
    if (*server || pairs == &ClientConnection::kqRefs)
        return kNoErr;
    if (pairs == &ClientConnection::jqAppRefs)  // 0 stands for the peer's own application
        return ResolveJQAppRef(clientRef) == this ? kNoErr : kBadAppRefErr;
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

MgErr ProxyApp::AskProperties(const Asked& whom, const PropertyCall& call, VectorOutcome* outcome)
{
    const auto count = uint32_t(call.entries.size());
    return CodeOf([&] {
        return Ask(whom, {.count = count, .entries = call.entries.data(), .options = OptionsToSend(call)},
                   std::make_unique<PropAsyncRef>(this, whom.classId, count, call.entries.data(), whom.owner), &outcome->async);
    });
}

MgErr ProxyApp::CallMethod(const Asked& whom, const JQMethCallRec& call, MethodOutcome* outcome)
{
    const uint32_t kqRef = whom.pairs == &ClientConnection::kqRefs ? whom.client : 0;
    return CodeOf([&] {
        return Ask(whom, {.isMethod = true, .method = call.method, .ownFlags = uint64_t(call.flagsHigh) << 32 | call.flagsLow, .count = uint32_t(call.count), .entries = call.parameters},
                   std::make_unique<ProxyAppMethAsyncRef>(this, whom.classId, call.method, call.count, call.parameters, whom.owner, kqRef), &outcome->async);
    });
}

// -- Applications

MgErr ProxyApp::AppAttrVector(uint32_t appRef, const PropertyCall& call, VectorOutcome* outcome)
{
    return AskProperties({kTSAppAttrVectorSend, &ClientConnection::jqAppRefs, appRef, kClassApplication}, call, outcome);
}

MgErr ProxyApp::AppDoMethod(uint32_t appRef, const JQMethCallRec& call, MethodOutcome* outcome)
{
    constexpr int32_t kSetPingTiming = 2040;
    if (call.method != kSetPingTiming && call.method != CheckConnAsyncRef::kMethod)
        return CallMethod({kTSAppDoMethodSend, &ClientConnection::jqAppRefs, appRef, kClassApplication}, call, outcome);
    ClientConnectionPtr connection;
    const MgErr status = Connected(&connection);
    if (!connection)
        return call.method == kSetPingTiming ? kArgErr : status;
    if (call.method == kSetPingTiming) {
        const MgErr err = connection->SetPingTiming(call.count, call.parameters);
        return err ? err : connection->Status();
    }
    CheckConnAsyncRef* waiter = nullptr;
    const MgErr err = status ? status : connection->CheckNow(&waiter);
    outcome->async = waiter;
    return err ? err : waiter ? kInProgressErr : kNoErr;
}

// -- Units

MgErr ProxyApp::KQAttrVector(KQRef* ref, const PropertyCall& call, VectorOutcome* outcome)
{
    return AskProperties({kTSKQAttrVectorSend, &ClientConnection::kqRefs, ref->selfRef, ref->classId, ref->targetKQ}, call, outcome);
}

MgErr ProxyApp::KQDoMethod(KQRef* ref, const JQMethCallRec& call, MethodOutcome* outcome)
{
    return CallMethod({kTSKQDoMethodSend, &ClientConnection::kqRefs, ref->selfRef, kClassUnit, ref->targetKQ}, call, outcome);
}

// -- Objects, projects, targets

MgErr ProxyApp::ObjAttrVector(JQObjRef* ref, int32_t classId, const PropertyCall& call, VectorOutcome* outcome)
{
    constexpr uint32_t kOfPlugIn = 0x4;
    const TSMessage message = call.options.Word() & kOfPlugIn ? kTSObjAttrVectorSendForPlugInObject : kTSObjAttrVectorSend;
    return AskProperties({message, &ClientConnection::jqObjRefs, ref->SelfRef(), classId, ref->GetOwnerKQ()}, call, outcome);
}

MgErr ProxyApp::ObjDoMethod(JQObjRef* ref, int32_t classId, const JQMethCallRec& call, MethodOutcome* outcome)
{
    constexpr uint32_t kOfPlugIn = 0x4, kExternal = 0x8;
    const TSMessage message = call.kind & kOfPlugIn ? kTSObjDoMethodSendForPlugInObject : call.kind & kExternal ? kTSObjDoExternalMethodSend : kTSObjDoMethodSend;
    return CallMethod({message, &ClientConnection::jqObjRefs, ref->SelfRef(), classId, ref->GetOwnerKQ()}, call, outcome);
}

MgErr ProxyApp::ProjAttrVector(ProjRef* ref, int32_t classId, const PropertyCall& call, VectorOutcome* outcome)
{
    return AskProperties({kTSProjAttrVectorSend, &ClientConnection::projRefs, ref->SelfRef(), classId}, call, outcome);
}

MgErr ProxyApp::ProjDoMethod(ProjRef* ref, int32_t classId, const JQMethCallRec& call, MethodOutcome* outcome)
{
    return CallMethod({kTSProjMethSend, &ClientConnection::projRefs, ref->SelfRef(), classId}, call, outcome);
}

MgErr ProxyApp::JQTargetAttrVector(JQTargetRef* ref, int32_t classId, const PropertyCall& call, VectorOutcome* outcome)
{
    return AskProperties({kTSJQTargetAttrVectorSend, &ClientConnection::jqTargetRefs, ref->SelfRef(), classId}, call, outcome);
}

MgErr ProxyApp::JQTargetDoMethod(JQTargetRef* ref, int32_t classId, const JQMethCallRec& call, MethodOutcome* outcome)
{
    return CallMethod({kTSJQTargetMethSend, &ClientConnection::jqTargetRefs, ref->SelfRef(), classId}, call, outcome);
}
