#include "remotecall/client/ProxyObjects.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "remotecall/client/ProxyApp.h"
#include "server/JQTargetRef.h"
#include "server/objects/JQObjRef.h"
#include "server/ProjRef.h"
#include "types/kinds/refnums/TDJQObjRefnum.h"

// -- References in this engine

namespace {

// A reference to an object on another machine. This engine knows only its refnum.
class ProxyJQObjRef final : public JQObjRef {
public:
    using JQObjRef::JQObjRef;
    int32_t GetObjIndex() const override { return Unknown("GetObjIndex"); }
    void SetObjIndex(int32_t) override { Unknown("SetObjIndex"); }
    int32_t GetObjSubKind() const override { return Unknown("GetObjSubKind"); }
    void SetObjSubKind(int32_t) override { Unknown("SetObjSubKind"); }

private:
    static int32_t Unknown(const char* what)
    {
        DBG_REPORT(kDWarn, "ProxyJQObjRef::" << what);
        return 0;
    }
};

}  // namespace

MgErr ProxyApp::NewProxyJQObjRef(OrNull<Gexon*> owner, int32_t classId, JQObroFlags flags, JQObjRef** ref)
{
    std::unique_ptr<JQObjRef> made(new (std::nothrow) ProxyJQObjRef(this, owner, classId));
    if (made)
        made->SetObroFlags(flags);
    return EnterJQObjRef(std::move(made), ref);
}

// -- Objects

void GetObjAsyncRef::ReleaseOpened()
{
    if (JQObjRef* ref = nullptr; !ResolveJQObjRef(std::exchange(oRef, 0), &ref))
        (void)ref->App()->ReleaseObjRef(ref);
}

void GetObjAsyncRef::ReadReply(ConnInfo* reply)
{
    auto& connection = static_cast<ClientConnection&>(*reply);
    ReplyReader reader(*this, connection);
    const uint32_t server = reader.ReadLong();
    JQObjRef* ref = nullptr;
    err = reader.HasFailed() ? kFailureErr : ResolveJQObjRef(oRef, &ref);
    err = err ? err : connection.jqObjRefs.AddPair(oRef, server);
    if (err && server)
        connection.GiveBack(connection.jqObjRefs.release, server);
}

void GetObjAsyncRef::DBPrint(const char* prefix) const
{
    AsyncRef::DBPrint(prefix);
    DBG_REPORT(kDPrintf, "... (GetObjAsyncRef continued)\n\t\tcbak=" << reinterpret_cast<const void*>(cbak) << "; oRef=" << oRef);
}

static void PutNames(TCPServerPacket& packet, OrNull<_LStrArray**> names)
{
    const int32_t count = names && *names ? (*names)->count : 0;
    packet.PutLong(uint32_t(count));
    for (int32_t i = 0; i < count; i++) {
        packet.PutLStrHandle((*names)->elements[i]);
        packet.Align2();
    }
}

MgErr ProxyApp::GetObjRef(uint32_t kqRefOrNone, uint32_t objRefOrNone, const TDR& type, int32_t word, OrNull<LStrHandle> lastText,
                          OrNull<_LStrArray**> names, int32_t nextWord, OrNull<LStrHandle> text, uint32_t, JQObjRef**, std::string*,
                          GetObjAsyncRef** async)
{
    ClientConnectionPtr connection;
    if (const MgErr err = Connected(&connection))
        return err;
    const KQRef* const unit = kqRefOrNone ? ResolveKQRef(kqRefOrNone) : nullptr;
    JQObjRef* parent = nullptr;
    if (!unit && ResolveJQObjRef(objRefOrNone, &parent))
        return kArgErr;
    const uint32_t serverUnit = unit ? connection->kqRefs.FindServer(kqRefOrNone) : 0, serverObject = unit ? 0 : connection->jqObjRefs.FindServer(objRefOrNone);
    if (!serverUnit && !serverObject)
        return kArgErr;
    return CodeOf([&] {
        JQObjRef* made = nullptr;
        OrThrow(NewProxyJQObjRef(unit ? unit->targetKQ : parent->GetOwnerKQ(), TDRJQObjRefnum(type).GetClassID(), kObroPlain, &made));
        const uint32_t number = made->SelfRef();
        const MgErr err = CodeOf([&] {
            auto request = std::make_unique<GetObjAsyncRef>(this, number);
            TCPServerPacket packet;
            OrThrow(packet.Build([&] {
                WriteMessageHeader(packet, kNoErr, kTSGetObjRefSend, request->GetCookie());
                packet.PutLong(serverUnit);
                packet.PutLong(serverObject);
                packet.PutTypeDescriptor(type, connection->PeerVersion());
                packet.PutLong(uint32_t(word));
                packet.PutLong(uint32_t(nextWord));
                packet.PutLStrHandle(text);
                packet.Align2();
                PutNames(packet, names);
                packet.PutLStrHandle(lastText);
            }));
            return Send(*connection, packet, std::move(request), async);
        });
        if (err != kInProgressErr)
            (void)JQObjRefRelease(number);
        return err;
    });
}

// -- Casts

void TypeCastAsyncRef::ReadReply(ConnInfo* reply)
{
    auto& connection = static_cast<ClientConnection&>(*reply);
    ReplyReader reader(*this, connection);
    const uint32_t server = reader.ReadLong();
    if (server == cRef) {
        result = lRef;
        return;
    }
    err = kFailureErr;
    if (server)
        connection.GiveBack(release, server);
}

void TypeCastAsyncRef::DBPrint(const char* prefix) const
{
    AsyncRef::DBPrint(prefix);
    DBG_REPORT(kDPrintf, "... (TypeCastAsyncRef continued)\n\t\tcbak=" << reinterpret_cast<const void*>(cbak) << "; lRef=" << lRef << ", cRef=" << cRef);
}

MgErr ProxyApp::Cast(CRefPair ClientConnection::*pairs, TSMessage message, uint32_t clientRef, const TDR& from, const TDR& to, int32_t flags,
                     TypeCastAsyncRef** async)
{
    const auto connection = Connection();
    const uint32_t server = connection ? (*connection.*pairs).FindServer(clientRef) : 0;
    if (!server)
        return kArgErr;
    return CodeOf([&] {
        auto request = std::make_unique<TypeCastAsyncRef>(this, clientRef, server, (*connection.*pairs).release);
        TCPServerPacket packet;
        OrThrow(packet.Build([&] {
            WriteMessageHeader(packet, kNoErr, message, request->GetCookie());
            packet.PutLong(server);
            packet.PutTypeDescriptor(from, connection->PeerVersion());
            packet.PutTypeDescriptor(to, connection->PeerVersion());
            packet.PutLong(uint32_t(flags));
        }));
        return Send(*connection, packet, std::move(request), async);
    });
}

MgErr ProxyApp::TypeCastObjRef(JQObjRef* ref, const TDR& from, const TDR& to, int32_t flags, OrNull<PStr**>, OrNull<PStr>, TypeCastAsyncRef** async)
{
    return Cast(&ClientConnection::jqObjRefs, kTSTypeCastObjSend, ref->SelfRef(), from, to, flags, async);
}
MgErr ProxyApp::TypeCastProjRef(ProjRef* ref, const TDR& from, const TDR& to, int32_t flags, OrNull<PStr**>, OrNull<PStr>, TypeCastAsyncRef** async)
{
    return Cast(&ClientConnection::projRefs, kTSTypeCastProjRefSend, ref->SelfRef(), from, to, flags, async);
}
MgErr ProxyApp::TypeCastKQRef(KQRef* ref, const TDR& from, const TDR& to, int32_t flags, OrNull<PStr**>, OrNull<PStr>, TypeCastAsyncRef** async)
{
    return Cast(&ClientConnection::kqRefs, kTSKQTypeCastObjSend, ref->selfRef, from, to, flags, async);
}
MgErr ProxyApp::TypeCastJQTargetRef(JQTargetRef* ref, const TDR& from, const TDR& to, int32_t flags, OrNull<PStr**>, OrNull<PStr>, TypeCastAsyncRef** async)
{
    return Cast(&ClientConnection::jqTargetRefs, kTSTypeCastJQTargetRefSend, ref->SelfRef(), from, to, flags, async);
}
