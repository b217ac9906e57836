// Each application context waits for one development host.
#include "components/IJQMain.h"
#include "components/IRemotePanel.h"
#include "config/Settings.h"
#include "core/DebugStream.h"
#include "diagnostics/DebugTools.h"
#include "host/connection/RTEmbConnection.h"
#include "host/connection/RTEstablish.h"
#include "host/connection/RTProtocol.h"
#include "net/AccessQuestions.h"
#include "net/Listening.h"
#include "net/ServiceLocator.h"
#include "text/strings/StringUtils.h"
#include <algorithm>
#include <utility>

static std::string ApplicationName(const JQContext* context) { return StdStringFromPStr(context->Name()); }
static std::string ServiceName(const JQContext* context) { return ApplicationName(context) + "/RTServiceName"; }

static void Ignore(MgErr, void*) {}  // without the service a host can't find the context by name, but it can still connect to the port

static void WithdrawService(const JQContext* context)
{
    SvcLocUtil_RemoveService(ServiceName(context), SvcLocUtil_GetServiceLocatorTimeout(), true, {Ignore, nullptr});
}

static void StartListenTimer() { Component<IJQMain>::Get().StartTimer(kHostListenTimer, 1000); }

MgErr RTProtocol::InitFPProtoServer()
{
    const bool isValid = JQContext::IsValidContext(m_context);
    if (!isValid || ReadSetting("RT_FPProtocol.Family")) {
        DBG_REPORT(kDWarn, "InitFPProtoServer: unknown family");
        state = kListenerFailed;
        return isValid ? kNoErr : kArgErr;  // the context works without a host
    }
    if (!m_context->Settings())  // the engine's own context has no settings, and so no port
        return kNoErr;
    const int32_t port = ReadSetting("RT_FPProtocol.Port", m_context->Settings());
    m_port = uint16_t(port);
    const MgErr err = IsPort(port) ? OpenListener() : MgErr(kArgErr);
    if (!err)
        return kNoErr;
    state = kListenerFailed;
    DBG_REPORT(kDPrintf, "InitFPProtoServer: can't create listener!");
    if (err != kAddressInUseErr) {
        TellUser("Development hosts can't connect: " + WhyNotOpen("RT_FPProtocol.Port", port, err), kDWarn);
        return kNoErr;
    }
    const bool isOwn = std::ranges::any_of(gRTProtocolList, [this](RTProtocol* other) { return other->m_listener && other->m_port == m_port; });
    m_waitsForPort = !isOwn;
    if (m_waitsForPort) {
        TellUser("Development hosts can't connect yet: " + WhoHasPort("RT_FPProtocol.Port", m_port), kDPrintf);
        StartListenTimer();
    } else if (isOwn) {
        TellUser("Development hosts can't connect to " + ApplicationName(m_context) + ": another application of this engine has port " +
                     std::to_string(m_port), kDPrintf);
    }
    return kNoErr;  // the context works without a host
}

static RTProtocol* FindListeningProtocol(const std::vector<RTProtocol*>& protocols, uint32_t listener)
{
    for (RTProtocol* const protocol : protocols)
        if (protocol->Listener() == listener)
            return protocol;
    return nullptr;
}

// Checks the peer's access before anything that it sends is read: a development host can load and run code.
static void Admit(uint32_t listener, uint32_t socket, const NCAddr& peer)
{
    AskForNewcomer(socket, HostRules, "RTTarget.TcpAccess", peer, [=](bool isAllowed) {
        if (!isAllowed)
            RejectHostConnection(socket, kHostAddressRefused);
        else if (RTProtocol* const protocol = FindListeningProtocol(gRTProtocolList, listener))
            protocol->FinishListen(socket, peer);
        else
            NCClose(socket);
    });
}

MgErr RTProtocol::OpenListener()
{
    NCAddr any{};
    NCInitIPAddr(&any, m_port);
    if (const MgErr err = NCCreateListenerLow(&any, &m_listener, false, &m_port)) {
        m_listener = 0;
        return err;
    }
    SvcLocUtil_RegisterService(ServiceName(m_context), m_port, SvcLocUtil_GetServiceLocatorTimeout(), {Ignore, nullptr});
    const MgErr err = KeepListening(m_listener, Admit);
    DBG_REPORT(kDPrintf, "JQ RT: FP Protocol Server " << (err ? "failed to start" : "started") << " on Internet on port = " << m_port);
    if (err)
        CloseListener();
    return kNoErr;
}

void RTProtocol::ListenAgain()
{
    if (!m_waitsForPort)
        return;
    m_waitsForPort = OpenListener() != kNoErr;
    if (m_waitsForPort)
        return StartListenTimer();
    state = kCreated;
    TellUser("Development hosts can connect now: port " + std::to_string(m_port) + " is free", kDPrintf);
}

void ListenForHostsAgain() { std::ranges::for_each(gRTProtocolList, &RTProtocol::ListenAgain); }
void CloseHostListeners() { std::ranges::for_each(gRTProtocolList, &RTProtocol::CloseListener); }

void RTProtocol::CloseListener()
{
    m_waitsForPort = false;
    const uint32_t listener = std::exchange(m_listener, 0);
    if (!listener)
        return;
    WithdrawService(m_context);
    NCClose(listener);
}

void RTProtocol::FinishListen(uint32_t socket, const NCAddr& peer)
{
    if (m_connection) {
        // Sent before the refusal: the ping may show that the old host has disconnected, and other sockets can be read while this one is
        // closed.
        PingHost(*m_connection);
        return RejectHostConnection(socket, kOtherHostConnected);
    }
    if (Component<IRemotePanel>::Get().IsDebuggedRemotely(m_context))
        return RejectHostConnection(socket, kDebuggedRemotely);
    if (AllocateConn(peer)) {
        DBG_REPORT(kDPrintf, "Remote KQ Call: Incoming connection lost due to unsuficient memory");
        NCClose(socket);
        return;
    }
    m_connection->Accept(socket);
    constexpr int32_t kOn = 1;
    if (MgErr err = NCSetOption(socket, kNCNoDelay, &kOn))
        DBG_REPORT(kDPrintf, "FinishListen: couldn't set nodelay option; err=" << err);
    state = kAccepted;
    m_connection->Listen();
}
