#include "remotecall/client/ClientConnection.h"
#include "core/DebugStream.h"
#include "core/memory/LettingGo.h"
#include "net/NConn.h"
#include "objects/JQObjClasses.h"
#include "remotecall/client/ForeignRefs.h"
#include "remotecall/client/LocalRefs.h"
#include "remotecall/client/ProxyApp.h"
#include "remotecall/ServerLog.h"
#include "server/JQTargetRef.h"
#include "server/objects/JQObjRef.h"
#include "server/ProjRef.h"
#include "types/kinds/refnums/TDJQObjRefnum.h"
#include <algorithm>

ClientConnection::ClientConnection(const std::string& machine, const NCAddr& peer, int32_t timeoutMs, ProxyApp* app)
    : ConnInfo(machine, peer, timeoutMs), m_app(app)
{
}

// -- Opening

MgErr ClientConnection::Connect()
{
    const NCCallback connected = [](NCEvt* event, uint32_t) {
        const auto connection = std::static_pointer_cast<ClientConnection>(FindConnection(event->refcon));
        if (!connection)  // the connection was given up meanwhile
            return;
        const MgErr err = event->err ? event->err : connection->Connected();
        if (!err)
            return;
        DBG_REPORT(kDPrintf, "CliNCConnectCallback: callback reports error " << err);
        connection->EndRequests(err);
    };
    SetState(kConnecting);
    uint32_t socket = 0;
    MgErr err = NCConnectLow(nullptr, &Peer(), connected, Cookie(), TimeLeft(), &socket, 0, nullptr, false);
    SetSocket(socket);
    if (!err)
        err = Connected();
    if (err && err != kInProgressErr)
        DBG_REPORT(kDPrintf, "CliEstablishConnection: connect failed, err " << err);
    return err ? err : kInProgressErr;
}

MgErr ClientConnection::Connected()
{
    constexpr uint32_t kLowestVersion = 6;
    constexpr int32_t kOn = 1;
    SetState(kOpen);
    WatchPeer();
    if (const MgErr err = NCSetOption(Socket(), kNCNoDelay, &kOn))
        DBG_REPORT(kDPrintf, "CliConnectionComplete: couldn't set nodelay option; err=" << err);
    TCPServerPacket greeting;
    MgErr err = greeting.Build([&] {
        WriteMessageHeader(greeting, kNoErr, kTSClientSaysHeaveno, kLowestVersion);
        greeting.PutLong(gJQEditorVersion);
        greeting.PutLong(0);  // no credentials
    });
    err = err ? err : SendPacket(greeting);
    if (err)
        return err;
    Listen();
    return kNoErr;
}

void ClientConnection::HandleGreeting()
{
    SetPeerVersion(ConvertProtocolVersionToJQVersionIfNeeded(Header().uniqueID));
    if (!PeerVersion())
        return EndRequests(kPeerVersionErr);
    SetGreeted();
    (void)StartPingTimers();  // without the timers a silent peer is noticed only when the system reports it
    EndRequests(kNoErr);
}

// -- Messages

ConnInfo::MessageValidity ClientConnection::CheckMessageValidity(TSMessage msg) const
{
    if (!IsEstablished() && msg != kTSServerSaysHeaveno)
        return kGreetingExpected;
    if (msg >= kTSMessages)
        return kOutOfRange;
    if (IsEstablished() && msg == kTSServerSaysHeaveno)  // a second greeting would end all waiting requests
        return kGreetingAgain;
    return gMsgProp[msg].flags & kTSToServer ? kWrongDirection : kValidMessage;
}

void ClientConnection::EndRequest(MgErr err, const std::string& textOrNone, OrNull<ConnInfo*> reply)
{
    if (!m_app || !m_app->EndRequest(AsyncRef::FindByCookie(Header().uniqueID), err, textOrNone, reply))
        DBG_REPORT(kDPrintf, "ClientConnection::HandleCompletedMessageSelf: no asyncRef for msg: \"" << TSMessageName(Header().msg) << "\" ("
                                                                                                     << Header().msg << ")");
}

void ClientConnection::HandleCompletedMessageSelf()
{
    switch (Header().msg) {
    case kTSServerSaysHeaveno: return HandleGreeting();
    case kTSServerBye: return void(Close(kConnClosedErr));
    case kTSSecCredentialsReturn: return;
    case kTSPingReturn:
        if (!Header().uniqueID)  // no request waits for this answer: its arrival alone shows that the peer is there
            return;
        [[fallthrough]];
    default: return EndRequest(kNoErr, "", this);
    }
}

void ClientConnection::HandleReadWithError(MgErr err, const std::string& textOrNone)
{
    switch (Header().msg) {
    case kTSServerBye: return void(Close(kConnClosedErr));
    case kTSServerSaysHeaveno:
    case kTSSecCredentialsReturn: return EndRequests(err, textOrNone);
    default: return EndRequest(err, textOrNone, nullptr);
    }
}

void ClientConnection::EndRequests(MgErr err, const std::string& textOrNone)
{
    if (m_app)
        AwakenAllSleepers(m_app, err, textOrNone);
}

void ClientConnection::LogHeader(LogLevel level, const char* title) const
{
    if (IsVerboseServerLog())
        TSFormatHeaderLog(level ? kLogClientVerbose : kLogClient, title, *this);
}

RefVisitor ClientConnection::GetProxifyingProc(const AsyncRef& request)
{
    return m_app ? ProxifyObjRefs(*m_app, *this, request.GetOwnerKQ()) : nullptr;
}

const CRefPair& ClientConnection::PairsOf(int32_t classId) const
{
    if (JQObjClassInherits(classId, kClassUnit))
        return kqRefs;
    return classId == kClassApplication ? jqAppRefs : IsJQTargetRefClass(classId) ? jqTargetRefs : IsProjClassId(classId) ? projRefs : jqObjRefs;
}

static ForeignRefs::Engine EngineAt(const NCAddr& peer) { return {peer.ip, peer.port}; }

static ForeignRefs& Foreign()
{
    static ForeignRefs refs;
    return refs;
}

uint32_t ClientConnection::Received(const TDR& refnumType, uint32_t refnum)
{
    return refnumType.IsJQObjRef() ? 0 : Foreign().Received(EngineAt(Peer()), refnum);
}

uint32_t ClientConnection::Sent(const TDR& refnumType, uint32_t refnum)
{
    return refnumType.IsJQObjRef() ? PairsOf(TDRJQObjRefnum(refnumType).GetClassID()).FindServer(refnum) : Foreign().Sent(EngineAt(Peer()), refnum);
}

// -- Whether the peer is there

MgErr ClientConnection::Status() const
{
    if (GetState() != kOpen || !IsEstablished())
        return kConnClosedErr;
    return IsUnresponsive() ? kUnresponsiveErr : kNoErr;
}

// Checks whether the peer is there, but only while a request waits for it.
MgErr ClientConnection::ConnectionAliveCheck()
{
    const int64_t age = m_app ? OldestAsyncRefAge(m_app) : 0;
    if (age > pingDelay)
        return AliveCheck();
    return RestartDelay(int32_t(std::min<int64_t>(2 * int64_t(pingDelay) - age, INT32_MAX)));
}

MgErr ClientConnection::CheckNow(CheckConnAsyncRef** waiter)
{
    *waiter = nullptr;
    MgErr err = kNoErr;
    if (!IsUnresponsive() && pingTimeout >= 0 && SilentFor() > uint32_t(pingTimeout))
        err = SendPing(waiter);
    if (!err) {
        KeepWaiters();
        err = Status();
    }
    if (err && *waiter) {
        DropNewestWaiter();
        *waiter = nullptr;
    }
    return err;
}

// Sets the times for pings. In the parameters each new value is followed by a place that receives the old one.
MgErr ClientConnection::SetPingTiming(int32_t count, OrNull<const JQObjParamRec*> parameters)
{
    const auto change = [&](int32_t i, int32_t* setting) {
        const auto datum = [&](int32_t at) { return at < count ? static_cast<int32_t*>(parameters[at].data) : nullptr; };
        const int32_t before = *setting;
        if (datum(i))
            *setting = *datum(i) ? *datum(i) : 1;
        if (datum(i + 1))
            *datum(i + 1) = before;
        return datum(i) != nullptr;
    };
    const bool hasDelay = change(1, &pingDelay);
    (void)change(3, &pingTimeout);
    if (!hasDelay)
        return kNoErr;
    const auto silence = int64_t(SilentFor());
    if (pingDelay >= 0 && pingDelay <= silence)
        return ConnectionAliveCheck();
    return RestartDelay(pingDelay < 0 ? -1 : int32_t(pingDelay - silence));
}

void ClientConnection::HandleUserChangeIfClient()
{
    DBG_REPORT(kDWarnInternal, "CliSendCredentials : Security is not enabled but we are trying to send credentials");
    (void)Close(kConnRefusedErr);
}

// -- The end

void ClientConnection::GiveBack(TSMessage release, uint32_t serverRef)
{
    const LettingGo reserve;
    // Sent to a silent peer, too; if sending fails, the peer releases the reference when the connection ends.
    (void)SendSimpleMessage(release, serverRef);
}

void ClientConnection::ReleaseServerRef(CRefPair& pairs, uint32_t clientRef)
{
    const uint32_t server = pairs.TakeServer(clientRef);
    if (server && !pairs.FindClient(server) && IsEstablished())  // the peer counts a reference once, however often it has sent it
        GiveBack(pairs.release, server);
}

// Releases the references that came from the peer. Those that belong to a unit are kept until this engine releases the unit; each use of
// them returns an error.
void ClientConnection::ReleaseLocalRefs()
{
    for (const CRefPair::Pair& pair : jqObjRefs.TakeAll())
        if (JQObjRef* ref = nullptr; !ResolveJQObjRef(pair.client, &ref) && !ref->GetOwnerKQ())
            (void)ObroReleaseCore(ref);
    for (const CRefPair::Pair& pair : jqAppRefs.TakeAll())
        (void)JQAppRefRelease(pair.client);
    for (CRefPair* const pairs : {&kqRefs, &projRefs, &jqTargetRefs})
        (void)pairs->TakeAll();
}

void ClientConnection::LetGo()
{
    EndRequests(kConnClosedErr);
    ReleaseLocalRefs();
    m_app = nullptr;
    if (Close(kNoErr))
        Forget();
}

void ClientConnection::CloseSelf(MgErr whyOrNone)
{
    TSrvrLog(kLogClient, "Closing connection", "CLIENT closing ref=0x%08lx; \"%s\"", static_cast<unsigned long>(Cookie()), PeerName().c_str());
    if (IsVerboseServerLog())
        PrintConnection(this, kImportant, "ClientConnection::CloseSelf: connInfo");
    if (!m_app)
        return;
    const ProxyApp::Inside inside(m_app);
    EndRequests(whyOrNone ? whyOrNone : kConnClosedErr);  // this may release the last reference to m_app
    if (!m_app)
        return;
    ReleaseLocalRefs();
    if (m_app)
        std::exchange(m_app, nullptr)->ConnectionEnded();
}

void ClientConnection::DBPrint(const char* title, LogLevel level) const
{
    ConnInfo::DBPrint(title, level);
    const auto count = [](const CRefPair& pairs) { return int32_t(pairs.Pairs().size()); };
    DBG_REPORT(kDPrintf, "...(ClientConnection continued)\n\t\tkqRefs (" << count(kqRefs) << " elts); jqObjRefs (" << count(jqObjRefs)
                             << " elts); projRefs (" << count(projRefs) << " elts); jqTargetRefs (" << count(jqTargetRefs) << " elts); jqAppRefs ("
                             << count(jqAppRefs) << " elts)");
    if (m_app)
        m_app->DPrintfAppRef("\t\t...ClientConnection::m_apro");
    for (size_t i = 0; i < kqRefs.Pairs().size(); i++)
        DBG_REPORT(kDPrintf, "\t\tpair[" << DbgFmtNum(int32_t(i), "%02d") << "]={" << kqRefs.Pairs()[i].client << ";" << kqRefs.Pairs()[i].server << "}");
}
