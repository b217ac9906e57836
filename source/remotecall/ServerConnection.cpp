#include "remotecall/ServerConnection.h"
#include "context/ContextApi.h"
#include "context/ContextConfig.h"
#include "context/JQContext.h"
#include "core/DebugStream.h"
#include "core/Surely.h"
#include "core/memory/LettingGo.h"
#include "components/PostWork.h"
#include "diagnostics/AlwaysLogged.h"
#include "net/AccessQuestions.h"
#include "net/DbgFmtAddr.h"
#include "net/NConn.h"
#include "objects/JQObjClasses.h"
#include "remotecall/ServerLog.h"
#include "remotecall/TCPPacketInflateHelper.h"
#include "remotecall/TCPServerRequestHandler.h"
#include "remotecall/TSServer.h"
#include "server/JQTargetRef.h"
#include "server/refs/KQRef.h"
#include "server/refs/Opening.h"
#include "server/objects/JQObjRef.h"
#include "server/ProjRef.h"
#include "server/ThisApp.h"
#include "text/strings/StringUtils.h"
#include "types/kinds/refnums/TDJQObjRefnum.h"
#include <algorithm>
#include <cstring>

constexpr int32_t kProjectItemClass = 74;

constexpr int32_t kTimeToGreetMs = 60000;

static TSMessageHeader HeaderIn(const uint8_t* bytes)
{
    TSMessageHeader header;
    std::memcpy(&header, bytes, sizeof header);
    return header;
}

// Turns a ping into its answer. Returns false if the message isn't a ping. Clients send pings while they wait for the engine.
static bool AnswerPing(uint8_t* bytes)
{
    TSMessageHeader header = HeaderIn(bytes);
    const bool isPing = header.msg == kTSPingSend && !header.err && !header.length;
    header.msg = kTSPingReturn;
    std::memcpy(bytes, &header, sizeof header);
    return isPing;
}

static constexpr NCMessageKind kPings{[](const uint8_t* header) { return HeaderIn(header).length; }, AnswerPing};
static_assert(sizeof(TSMessageHeader) == NCMessageKind::kHeader);

ServerConnection::ServerConnection(JQContext* context, const std::string& peerName, const NCAddr& peer, uint32_t socket)
    : ConnInfo(peerName, peer, kTimeToGreetMs), m_context(context)
{
    SetState(kOpen);
    SetSocket(socket);
    WatchPeer();
    constexpr int32_t kOn = 1;
    if (const MgErr err = NCSetOption(socket, kNCNoDelay, &kOn))
        DBG_REPORT(kDPrintf, "ServerConnection ctor: couldn't set nodelay option; err=" << err);
    if (const MgErr err = NCStandIn(socket, kPings))
        DBG_REPORT(kDPrintf, "A client may disconnect while the engine is busy, because its pings aren't answered then, err=" << err);
}

ServerConnection::~ServerConnection() { OccurWaitDispose(&m_patience); }

JQContext* ServerConnection::Context() const { return JQContext::IsValidContext(m_context) ? m_context : nullptr; }

uint32_t ServerConnection::GetAppRefnum() const
{
    const JQContext* const context = Context();
    return context && context->GetThisApp() ? context->GetThisApp()->GetSelfRef() : 0;
}

// -- References

static void ReleaseKQRef(uint32_t ref)
{
    const KQRef* const record = ResolveKQRef(ref);
    if (!record)
        return;
    // Posted if the unit runs, because the unit that has started the run may be about to end it.
    if (record->kqroFlags & kKqroRunning && !PostKQRefRelease(ref))
        return;
    (void)KQRefRelease(ref);
}

struct ServerConnection::RefKindProps {
    const char* name;
    void (*release)(uint32_t ref);
    const char* missing[2];  // log texts before and after the number of a reference that the client doesn't have
};

constexpr ServerConnection::RefKindProps ServerConnection::kRefKindProps[kRefKinds] = {
    {"KQRef", ReleaseKQRef, {"HandleCompletedMessageSelf: kTSPostedKQRefRelease: couldn't find kqRef ", " in serverKQRefList"}},
    {"JQObjRef", [](uint32_t ref) { (void)JQObjRefRelease(ref); },
     {"TSHandleHeaderRead: kTSReleaseObjRef: couldn't find objRef ", " in serverJQObjRefList"}},
    {"proj ref", [](uint32_t ref) { (void)ProjRefRelease(ref); },
     {"TSHandleHeaderRead: kTSReleaseProjRef: couldn't find projRef ", " in serverJQProjRefList"}},
    {"JQTarget ref", [](uint32_t ref) { (void)JQTargetRefRelease(ref); },
     {"TSHandleHeaderRead: kTSReleaseJQTargetRef: couldn't find jqTargetRef ", " in serverJQTargetList"}},
    {"JQApp ref", [](uint32_t ref) { (void)JQAppRefRelease(ref); },
     {"TSHandleHeaderRead: kTSReleaseJQAppRef: couldn't find appRef ", " in serverJQAppRefList"}},
};

MgErr ServerConnection::Add(RefKind kind, uint32_t ref)
{
    return CodeOf([&] { m_refs[kind].Add(ref); });
}

ServerConnection::RefKind ServerConnection::KindOf(int32_t classId)
{
    if (JQObjClassInherits(classId, kClassUnit))
        return kKQRefs;
    switch (classId) {
    case kClassApplication: return kAppRefs;
    case kClassTarget: return kTargetRefs;
    case kProjectItemClass: return kProjRefs;
    default: return kObjRefs;
    }
}

bool ServerConnection::Holds(RefKind kind, uint32_t ref) const
{
    return m_refs[kind].Has(ref) || (kind == kAppRefs && ref == GetAppRefnum());
}

bool ServerConnection::HoldsAny(int32_t classId, uint32_t ref) const
{
    if (classId != kClassGeneric)
        return Holds(KindOf(classId), ref);
    for (int32_t kind = 0; kind < kRefKinds; kind++)
        if (Holds(RefKind(kind), ref))
            return true;
    return false;
}

// Returns whether a program may call the unit by this type, which describes the unit's terminals.
static bool MayBeCalledAs(const TDR& type, uint32_t ref)
{
    Gexon* const unit = TargetKQ(ref);
    bool fits = false;
    return unit && !CheckRefType(type, unit, &fits, nullptr);
}

uint32_t ServerConnection::Received(const TDR& refnumType, uint32_t refnum)
{
    if (!refnumType.IsJQObjRef() || !HoldsAny(TDRJQObjRefnum(refnumType).GetClassID(), refnum))
        return ConnInfo::Received(refnumType, refnum);
    return !refnumType.IsJQObjStrictKQRef() || MayBeCalledAs(refnumType, refnum) ? refnum : 0;
}

const JQContext* ServerConnection::ContextOf(RefKind kind, uint32_t ref)
{
    const AppRefCore* app = nullptr;
    if (kind == kAppRefs) {
        app = ResolveJQAppRef(ref);
    } else if (kind == kKQRefs) {
        const KQRef* const record = ResolveKQRef(ref);
        app = record ? record->app : nullptr;
    } else if (JQObjRef* object = nullptr; kind == kObjRefs && !ResolveJQObjRef(ref, &object)) {
        app = object->App();
    } else if (JQTargetRef* target = nullptr; kind == kTargetRefs && !ResolveJQTargetRef(ref, &target, false)) {
        app = target->App();
    }
    return app && app->IsThisApp() ? app->GetContext() : nullptr;
}

void ServerConnection::GiveUp(const JQContext* application)
{
    if (ApplicationOf(application) != application)  // then no reference leads to it as an application
        return;
    for (int32_t kind = 0; kind < kRefKinds; kind++) {
        const auto leadsThere = [=](uint32_t ref) { return ApplicationOf(ContextOf(RefKind(kind), ref)) == application; };
        for (size_t left = m_refs[kind].MoveToEnd(leadsThere); left; left--)
            ReleaseLast(RefKind(kind));
    }
}

const JQContext* ApplicationOf(OrNull<const JQContext*> context)
{
    const auto isOnItsOwn = [](const JQContext& one) { return one.Settings() || GetRemoteCallServer()->ListeningPort(&one); };
    while (context && context != gMyComputerJQContext && !isOnItsOwn(*context))
        context = context->Maker();
    return context;
}

void AskWhetherAppAdmits(const JQContext* application, uint32_t ip, std::function<void(bool isAllowed)> answer)
{
    if (GetRemoteCallServer()->ListeningPort(application))
        AskAccessList(RulesOf(application, &ContextConfig::tcp), ip, std::move(answer));
    else
        answer(false);
}

void ServerConnection::GiveBack(RefKind kind, uint32_t ref)
{
    (void)m_refs[kind].Remove(ref);
    ReleaseRef(kind, ref);
}

void ServerConnection::ReleaseRef(RefKind kind, uint32_t ref) { kRefKindProps[kind].release(ref); }

void ServerConnection::Release(RefKind kind)
{
    const RefKindProps& props = kRefKindProps[kind];
    if (m_refs[kind].Remove(Header().uniqueID))
        props.release(Header().uniqueID);
    else
        DBG_REPORT(kDPrintf, props.missing[0] << Header().uniqueID << props.missing[1]);
}

static bool EndsWithItsRun(uint32_t kqRef)
{
    const KQRef* const record = ResolveKQRef(kqRef);
    return !record || record->kqroFlags & kKqroAutoRelease;
}

void ServerConnection::ReleaseLast(RefKind kind)
{
    const uint32_t ref = m_refs[kind].TakeLast();
    if (IsVerboseServerLog())
        DBG_REPORT(kDPrintf, "ServerConnection::CloseSelf: releasing leftover server " << kRefKindProps[kind].name << " " << ref);
    if (kind != kKQRefs || !EndsWithItsRun(ref))
        Surely([&] { ReleaseRef(kind, ref); });
}

void ServerConnection::CloseSelf(MgErr)
{
    TSrvrLog(kLogServer, "Closing connection", "SERVER closing ref=0x%08lx; \"%s\"", Cookie(), PeerName().c_str());
    if (IsVerboseServerLog())
        PrintConnection(this, kImportant, "ServerConnection::CloseSelf: connInfo");
    for (int32_t kind = 0; kind < kRefKinds; kind++)
        while (m_refs[kind].Count())
            ReleaseLast(RefKind(kind));
}

// -- Messages

ConnInfo::MessageValidity ServerConnection::CheckMessageValidity(TSMessage msg) const
{
    if (!IsEstablished() && msg != kTSClientSaysHeaveno)
        return kGreetingExpected;
    if (msg >= kTSMessages)
        return kOutOfRange;
    return gMsgProp[msg].flags & kTSToServer ? kValidMessage : kWrongDirection;
}

void ServerConnection::HandleCompletedMessageSelf()
{
    const uint32_t id = Header().uniqueID;
    switch (Header().msg) {
    case kTSClientSaysHeaveno: return HandleGreeting();
    case kTSSecCredentialsSend: return HandleCredentials();
    case kTSClientBye: return void(Close(kArgErr));
    case kTSPingSend: return void(SendSimpleMessage(kTSPingReturn, id));
    case kTSReleaseRef: return Release(kKQRefs);
    case kTSReleaseObjRef: return Release(kObjRefs);
    case kTSReleaseProjRef: return Release(kProjRefs);
    case kTSReleaseJQTargetRef: return Release(kTargetRefs);
    case kTSReleaseJQAppRef: return Release(kAppRefs);
    default: return HandleRequest();
    }
}

void ServerConnection::HandleRequest()
{
    const TSMessageHeader& header = Header();
    JQContext* const context = Context();
    if (!context)
        return void(Close(kArgErr));
    const ServerRequestSource source{Cookie(), std::static_pointer_cast<ServerConnection>(Held()), PeerVersion(), header.uniqueID, context, Body()};
    if (auto request = NewServerRequest(TSMessage(header.msg), source))
        return TCPServerRequestHandler::Handle(std::move(request));
    DBG_REPORT(kDPrintf, "ServerConnection::HandleCompletedMessageSelf:  unexpected server message \""
                             << TSMessageName(header.msg) << "\" (" << header.msg << "); uid=" << DbgFmtHex(header.uniqueID));
    (void)SendErrorReply(kTSUnrecognizedMsgReturn, header.uniqueID, kUnknownMessageErr);
}

void ServerConnection::HandleReadWithError(MgErr err, const std::string& textOrNone)
{
    const TSMessageHeader header = Header();
    const bool isLostStop = header.msg == kTSResetDownSend && !header.err;  // if a stop request is lost, the call might run for ever
    if (header.msg == kTSClientSaysHeaveno || header.msg == kTSClientBye || isLostStop)
        return void(Close(err));
    if (gMsgProp[header.msg].reply == kTSNoReply)
        return;
    uint8_t explanation[256];
    StdStringToPStr(textOrNone, explanation);
    (void)SendErrorReply(TSMessage(gMsgProp[header.msg].reply), header.uniqueID, err, explanation);
}

MgErr ServerConnection::SendClose() { return SendSimpleMessage(kTSServerBye, 0, CloseAfterwards); }

// Tells people about a client that has read nothing for some seconds: it may wait for the engine, which waits for the client.
void ServerConnection::HasToRead()
{
    constexpr int32_t kPatienceMs = 5000;
    const OccurProc tell = [](void* cookie) {
        const auto connection = std::static_pointer_cast<ServerConnection>(FindConnection(uint32_t(reinterpret_cast<uintptr_t>(cookie))));
        if (!connection || !connection->IsHeldBack())
            return;
        const AlwaysLogged event;
        DBG_REPORT(kDPrintf, "The engine takes no further requests from " << DbgFmtAddr(connection->Peer()) << " until that client reads its answers: "
                                 << connection->Queue().Count() << " wait, with " << (connection->Queue().Bytes() >> 20) << " MB");
    };
    if (m_patience.created || !OccurWaitCreate(&m_patience, tell, reinterpret_cast<void*>(Cookie())))
        (void)OccurWaitStart(&m_patience, kPatienceMs);
}

void ServerConnection::LogHeader(LogLevel level, const char* title) const { TSFormatHeaderLog(level ? kLogServerVerbose : kLogServer, title, *this); }

// -- Who may use the server

static std::string ReadCredentials(TCPPacketInflateHelper& reader)
{
    const AutoDSHandle<LStrHandle> text(reader.ReadLStrHandle());
    return StdStringFromLStr(text);
}

void ServerConnection::Refuse(TSMessage reply, MgErr err)
{
    (void)SendErrorReply(reply, gJQEditorVersion, err);
    WriteOn();
    (void)Close(kArgErr);
}

bool ServerConnection::MayConnect() const { return Component<IServerUserAccess>::Get().MayConnect(Context(), m_credentials); }

MgErr ServerConnection::NotAuthorized() const { return IsPeerUsingOldTypeDescriptors(this) ? kForbiddenErr : kNotAuthorizedErr; }

void ServerConnection::HandleGreeting()
{
    constexpr uint32_t kFirstWithCredentials = 9, kFirstToKnowWhy = 0x08602000;
    if (!TSAllowsIncomingConnections())
        return Refuse(kTSServerSaysHeaveno, kConnRefusedErr);
    uint32_t clientVersion = Header().uniqueID;
    if (Body()) {
        TCPPacketInflateHelper reader(Context(), Body());
        clientVersion = reader.ReadLong();
        if (clientVersion >= kFirstWithCredentials)
            m_credentials = ReadCredentials(reader);
    }
    const uint32_t negotiated = ServerVersionNegotiate(Header().uniqueID, clientVersion);
    SetPeerVersion(ConvertProtocolVersionToJQVersionIfNeeded(negotiated));
    const JQContext* const context = Context();
    if (!context || context->StateFlags() & kContextMarked)
        return Refuse(kTSServerSaysHeaveno, PeerVersion() >= kFirstToKnowWhy ? kNoFurtherLoadsErr : kConnRefusedErr);
    if (!PeerVersion())
        return Refuse(kTSServerSaysHeaveno, kPeerVersionErr);
    if (!MayConnect())
        return Refuse(kTSServerSaysHeaveno, NotAuthorized());
    SetGreeted();
    (void)SendSimpleMessage(kTSServerSaysHeaveno, negotiated);
}

void ServerConnection::HandleCredentials()
{
    TCPPacketInflateHelper reader(Context(), Body());
    m_credentials = ReadCredentials(reader);
    if (!MayConnect())
        return Refuse(kTSSecCredentialsReturn, kNotAuthorizedErr);
    (void)SendSimpleMessage(kTSSecCredentialsReturn, Header().uniqueID);
}

void ServerConnection::HandleACLChangeIfServer(JQContext* context)
{
    if (ApplicationOf(Context()) != context)
        return AskWhetherAppAdmits(context, Peer().ip, [=, cookie = Cookie()](bool isAllowed) {
            const auto connection = std::static_pointer_cast<ServerConnection>(FindConnection(cookie));
            if (connection && !isAllowed)
                connection->GiveUp(context);
        });
    if (context != m_context)
        return;
    if (!MayConnect())
        return Refuse(kTSSecCredentialsReturn, NotAuthorized());
    AskAccessList(RulesOf(context, &ContextConfig::tcp), Peer().ip, [cookie = Cookie()](bool isAllowed) {
        const auto connection = std::static_pointer_cast<ServerConnection>(FindConnection(cookie));
        if (connection && !isAllowed)
            connection->Refuse(kTSSecCredentialsReturn, connection->NotAuthorized());
    });
}

void ServerConnection::CloseIfServer(OrNull<const JQContext*> context)
{
    if (!context || context == m_context)
        (void)Close(kNoErr);
    else if (ApplicationOf(Context()) != context)
        GiveUp(context);
}

void TSCloseAllServerConns(OrNull<const JQContext*> context)
{
    for (const ConnInfoPtr& connection : AllConnections())
        connection->CloseIfServer(context);
}

void TSHandleACLChange(JQContext* context)
{
    const LettingGo reserve;  // disconnects only clients that have lost their access, not others because memory is short
    for (const ConnInfoPtr& connection : AllConnections())
        connection->HandleACLChangeIfServer(context);
}

static void HandlePostedACLChange(JQContext* context)
{
    if (JQContext::IsValidContext(context))
        TSHandleACLChange(context);
}

void TSPostACLChange(JQContext* context)
{
    if (PostWork<HandlePostedACLChange>({.disturbs = Disturbs::kEvents}, context))
        TSHandleACLChange(context);
}

void ServerConnection::DBPrint(const char* title, LogLevel level) const
{
    ConnInfo::DBPrint(title, level);
    DBG_REPORT(kDPrintf, "...(ServerConnection continued)\n\t\tm_kqRefList=" << static_cast<const void*>(&m_refs[kKQRefs]) << " ("
                             << int32_t(m_refs[kKQRefs].Count()) << " elts); m_jqObjRefList=" << static_cast<const void*>(&m_refs[kObjRefs])
                             << " (" << int32_t(m_refs[kObjRefs].Count()) << " elts)");
    if (level != kVerbose)
        return;
    for (const RefKind kind : {kKQRefs, kObjRefs}) {
        int32_t place = 0;
        for (const uint32_t ref : m_refs[kind])
            DBG_REPORT(kDPrintf, "\t\tsrvr" << (kind == kKQRefs ? "KQ" : "Obj") << "Ref[" << DbgFmtNum(place++, "%02d") << "]= " << ref);
    }
}
