// Units on another machine. In this engine each has a stand-in, to which the references lead: a unit without code that has the same
// connector pane.
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "exec/dataspace/DataSpace.h"
#include "remotecall/client/ProxyApp.h"
#include "server/proxy/PxCallees.h"
#include "server/refs/Opening.h"
#include "text/strings/StringUtils.h"
#include "types/kinds/refnums/TDJQObjRefnum.h"
#include "units/Gexon.h"

// -- References in this engine

static TDR PaneOf(const TDR& type)
{
    if (type && type.IsJQObjStrictKQRef())
        return TDRJQObjRefnum(type).GetContainedType();
    return type && type.IsFunction() ? type : TDR();
}

MgErr ProxyApp::MakeProxyKQRef(uint32_t appRef, const QualifiedName& name, const TDR& typeOrNone, bool clonesHere, KQRef** ref)
{
    *ref = nullptr;
    return CodeOf([&] {
        std::string text;
        OrThrow(name.ToString(text));
        text += "@" + m_machine + ":" + std::to_string(m_peer.port);
        const auto identity = LinkIdentity::LinkIdentityOrEmptyPath(QualifiedName(text), GetContext(), nullptr);
        const TDR pane = PaneOf(typeOrNone);
        const int32_t classId = typeOrNone && typeOrNone.IsJQObjRef() ? TDRJQObjRefnum(typeOrNone).GetClassID() : int32_t(kClassUnit);
        Gexon* standIn = nullptr;
        OrThrow(PxCalleeFindOrCreate(identity, pane, &standIn));
        if (const MgErr err = NewKQRefObj(standIn, appRef, pane ? kKqroReservedAtOpening : kKqroPlain, clonesHere ? kKQRefClonesHere : kKQRefPlain, ref, classId)) {
            CloseUnitWithoutRefs(standIn, true);
            return err;
        }
        (*ref)->reservation = pane ? kKQRefReserved : kKQRefFree;
        m_kqroRefCount++;
        return kNoErr;
    });
}

MgErr ProxyApp::MakeKQRefForOwner(Gexon* pxCallee, int32_t classId, KQRef** ref)
{
    *ref = nullptr;
    if (pxCallee->Kind() != kPxCalleeKQ)
        return kArgErr;
    const MgErr err = NewKQRefObj(pxCallee, m_selfRef, kKqroPlain, kKQRefPlain, ref, classId);
    if (!err)
        m_kqroRefCount++;
    return err;
}

// -- Opening

namespace {

class GetRemoteKQAsyncRef final : public GetKQAsyncRef {
public:
    using GetKQAsyncRef::GetKQAsyncRef;

private:
    void ReadReply(ConnInfo* reply) override
    {
        auto& connection = static_cast<ClientConnection&>(*reply);
        ReplyReader reader(*this, connection);
        const uint32_t server = reader.ReadLong();
        const bool isReentrant = reader.ReadLong();
        err = reader.HasFailed() ? kFailureErr : Take(connection, server, isReentrant);
        if (err && server)
            connection.GiveBack(connection.kqRefs.release, server);
    }

    // Stores the peer's reference. If the unit is reentrant, the reference gets a data space of its own, because several callers may run
    // the unit at the same time.
    MgErr Take(ClientConnection& connection, uint32_t server, bool isReentrant) const
    {
        KQRef* const ref = ResolveKQRef(vRef);
        Gexon* const standIn = ref ? ref->targetKQ : nullptr;
        if (!standIn || ref->kqroFlags & kKqroMarked)
            return kBadKQRefErr;
        DataSpace* dataSpace = standIn->m_execution.dataBlock;
        if (isReentrant)
            standIn->m_persistFlags1 |= kKQReentrant;
        if (isReentrant && ref->reservation == kKQRefReserved)
            if (const MgErr err = PxCalleeCreateDS(standIn, &dataSpace))
                return err;
        {
            const ThMutexHolder holder(gKQRefMutex);
            ref->targetDS = dataSpace;
        }
        return connection.kqRefs.AddPair(vRef, server);
    }
};

struct Opening {
    uint32_t server, options;
    ConstPath path;
    const QualifiedName& name;
    const TDR& type;
    LStrHandle password;
    uint32_t pathSize = 0;  // 0 until the path has been measured

    void Put(TCPServerPacket& packet, uint32_t version)
    {
        constexpr uint32_t kLastWithoutApp = 0x09012014;
        if (version > kLastWithoutApp)
            packet.PutLong(server);
        packet.PutLong(options);
        packet.PutLong(pathSize);
        if (path)
            pathSize = uint32_t(packet.PutPath(*path));
        else
            PutName(packet, version);
        packet.Align2();
        PutType(packet, version);
        packet.PutLStrHandle(password);
    }

private:
    void PutName(TCPServerPacket& packet, uint32_t version) const
    {
        std::string text;
        OrThrow(name.ToString(text));
        if (version > kLastOldTypeDescriptorsVersion) {
            packet.PutLStr(text);
            return;
        }
        uint8_t shortText[256];
        StdStringToPStr(text, shortText);
        packet.PutPStr(shortText);
    }

    void PutType(TCPServerPacket& packet, uint32_t version) const
    {
        const bool isShort = version <= kLastOldTypeDescriptorsVersion;
        const TDR sent = isShort ? PaneOf(type) : type;
        if (sent)
            packet.PutTypeDescriptor(sent, version);
        else if (isShort)
            packet.PutWord(0);
        else
            packet.PutLong(0);
    }
};

}  // namespace

MgErr ProxyApp::GetRemoteKQRefCommon(uint32_t appRef, OrNull<ConstPath> path, const QualifiedName& name, const KQRefRequest& wanted, KQRef** ref,
                                     GetKQAsyncRef** async)
{
    *ref = nullptr;
    *async = nullptr;
    if (!(wanted.options & kKQRefClonesHere)) {
        DBG_REPORT(kDWarn, "ProxyApp::GetRemoteKQRefCommon: non native caller to ProxyApp::GetRemoteKQRefCommon");
        return kArgErr;
    }
    ClientConnectionPtr connection;
    uint32_t server = 0;
    if (const MgErr err = Connected(&connection))
        return err;
    if (const MgErr err = ServerRefOf(*connection, &ClientConnection::jqAppRefs, appRef, &server))
        return err;
    KQRef* made = nullptr;
    if (const MgErr err = MakeProxyKQRef(appRef, name, wanted.type, true, &made))
        return err;
    const uint32_t number = made->selfRef;
    const MgErr err = CodeOf([&] {
        auto request = std::make_unique<GetRemoteKQAsyncRef>(this, number);
        Opening opening{server, wanted.options, path, name, wanted.type, wanted.password};
        TCPServerPacket packet;
        OrThrow(packet.Build([&] {
            WriteMessageHeader(packet, kNoErr, kTSGetKQRefSend, request->GetCookie());
            opening.Put(packet, connection->PeerVersion());
        }));
        return Send(*connection, packet, std::move(request), async);
    });
    if (err == kInProgressErr)
        *ref = made;
    else
        (void)KQRefRelease(number);
    return err;
}

MgErr ProxyApp::GetRefByName(uint32_t appRef, const QualifiedName& name, const KQRefRequest& request, KQRef** ref, GetKQAsyncRef** async)
{
    return GetRemoteKQRefCommon(appRef, nullptr, name, request, ref, async);
}

MgErr ProxyApp::GetRefByPath(uint32_t appRef, ConstPath path, const KQRefRequest& request, KQRef** ref, OrNull<GetKQAsyncRef**> async)
{
    if (!path || path->Name().empty())
        return kArgErr;
    // Names the stand-in by the whole path, because two libraries may each have a unit of that name.
    return CodeOf([&] {
        return GetRemoteKQRefCommon(appRef, path, QualifiedName(path->ToString(PathRef::kStringUnix)), request, ref, async);
    });
}
