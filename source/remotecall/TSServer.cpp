#include "remotecall/TSServer.h"
#include "config/CfgTokens.h"
#include "config/ConfigManager.h"
#include "context/ContextConfig.h"
#include "context/ContextIterators.h"
#include "context/ContextNotify.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "headless/interfaces/IJQMain.h"
#include "net/AccessLists.h"
#include "net/NConn.h"
#include "net/ServiceLocator.h"
#include "platform/Host.h"
#include "remotecall/ServerConnection.h"
#include "remotecall/ServerLog.h"
#include "text/strings/StringUtils.h"
#include <algorithm>

// -- One listener a context

namespace {

struct Listener {
    JQContext* context;
    uint32_t listener;
    uint16_t port;
};

}  // namespace

static constinit std::vector<Listener> gListeners;
static constinit bool gTSIncommingConnsAllowed = false;

void TSAllowIncomingConnections() { gTSIncommingConnsAllowed = true; }
bool TSAllowsIncomingConnections() { return gTSIncommingConnsAllowed; }

static Listener* FindListener(const JQContext* context)
{
    const auto found = std::ranges::find(gListeners, context, &Listener::context);
    return found == gListeners.end() ? nullptr : &*found;
}

// -- Clients who connect

static void Accept(JQContext* context, const NCAddr& peer, uint32_t socket)
{
    const auto octet = [&](int32_t shift) { return int32_t(peer.ip >> shift & 0xFF); };
    const ContextConfig& config = context->Config();
    MgErr err = kForbiddenErr;
    std::string name;
    if (FindListener(context) && TcpAccessCheck(config.tcp.list, peer.ip, config.tcpParanoid)) {
        uint8_t text[256];
        name = NCIPToStr2(peer.ip, text, 1) ? "" : StdStringFromPStr(text);
        const auto connection = NewConnection<ServerConnection>(context, name, peer, socket);
        err = connection ? kNoErr : kMemErr;
        if (connection)
            connection->Listen();
        else
            DBG_REPORT(kDPrintf, "TSNewServerConnHelper: Out of memory");
    } else {
        CntxtNotifyObservers(context, kContextServerStopped);
    }
    if (!err)
        return TSrvrLog(kLogServer, "New incoming connection", "CONNECTION ACCEPTED; client=\"%s\" (%ld.%ld.%ld.%ld)", name.c_str(), octet(24),
                        octet(16), octet(8), octet(0));
    TSrvrLog(kLogServer, "New incoming connection", "CONNECTION FAILED; err=%ld; client=\"%s\" (%ld.%ld.%ld.%ld)", err, name.c_str(), octet(24),
             octet(16), octet(8), octet(0));
    NCClose(socket);
}

static void ListenCallback(NCEvt* event, uint32_t socket);

// Those who wait already are let in at once.
static MgErr WaitForClients(uint32_t listener, JQContext* context)
{
    for (;;) {
        uint32_t socket = 0;
        NCAddr peer{};
        const MgErr err = NCWaitOnListen(listener, -1, ListenCallback, 0, &socket, &peer);
        if (err)
            return err == kInProgressErr ? kNoErr : err;
        Accept(context, peer, socket);
    }
}

static void CloseListener(const JQContext* context)
{
    Listener* const found = FindListener(context);
    if (!found)
        return;
    const uint32_t socket = found->listener;
    gListeners.erase(gListeners.begin() + (found - gListeners.data()));
    NCClose(socket);
}

// The first error may be that of a client who left before he was let in: the listener goes on.
static void ListenCallback(NCEvt* event, uint32_t socket)
{
    const auto found = std::ranges::find(gListeners, socket, &Listener::listener);
    if (found == gListeners.end())
        return;
    JQContext* const context = found->context;
    if (!event->err)
        Accept(context, event->peer.addr, event->peer.newConn);
    if (WaitForClients(socket, context))
        if (const MgErr err = WaitForClients(socket, context)) {
            DBG_REPORT(kDPrintf, "TCP KQ Server listener has closed with err " << err << ".");
            CloseListener(context);
        }
    CntxtNotifyObservers(context, kContextServerStarted);
}

// -- On and off

static MgErr Listen(JQContext* context, uint16_t* port)
{
    constexpr MgErr kOutOfRangeErr = 8;
    ContextConfig& config = context->Config();
    *port = uint16_t(config.tcpPort);
    if (*port != config.tcpPort) {
        DBG_REPORT(kDPrintf, "TSSetServerStatus: KQ Server port is being forced to another port -- override port = "
                                 << *port << ", contextConfig.tcpPort = " << config.tcpPort);
        return kOutOfRangeErr;
    }
    if (const MgErr err = BuildAccessList(&config.tcp.list, config.tcp.patterns))
        return err;
    NCAddr any{};
    NCInitIPAddr(&any, *port);
    uint32_t listener = 0;
    if (const MgErr err = NCCreateListenerLow(&any, &listener, 0, port))
        return err;
    gListeners.push_back({context, listener, *port});
    const MgErr err = WaitForClients(listener, context);
    if (err)
        CloseListener(context);
    return err;
}

static std::string ServiceName(const JQContext* context) { return StdStringFromLStr(context->GetConfigLStrOrDefault()); }

static void IgnoreResult(MgErr, void*) {}  // who looks for the server by its name doesn't find it; its port is known all the same

static void AnnounceServer(bool on, uint16_t port, const std::string& name)
{
    if (name.empty())
        return;
    const uint32_t limit = SvcLocUtil_GetServiceLocatorTimeout();
    if (on)
        SvcLocUtil_RegisterService(name, port, limit, {IgnoreResult, nullptr});
    else
        SvcLocUtil_RemoveService(name, limit, true, {IgnoreResult, nullptr});
}

static MgErr TurnOn(JQContext* context)
{
    uint16_t port = 0;
    const MgErr err = CodeOf([&] { return Listen(context, &port); });
    if (err)
        DBG_REPORT(kDPrintf, "TSSetServerStatus: Failed to Created Listener on Port " << context->Config().tcpPort);
    else
        DBG_REPORT(kDPrintf, "TSSetServerStatus: Listener Created on Port " << port);
    TSrvrLog(kLogServer, "Setting server status", "Turning on server. err=%ld, port=%ld", err, err ? context->Config().tcpPort : port);
    if (!err) {
        context->Registration() = {true, port};
        AnnounceServer(true, port, ServiceName(context));
    }
    return err;
}

static void TurnOff(JQContext* context, uint16_t port)
{
    TSrvrLog(kLogServer, "Setting server status", "Turning off server. port=%ld", port);
    CloseListener(context);
    TSCloseAllServerConns(context);
    context->Registration() = {false, 0};
    AnnounceServer(false, 0, ServiceName(context));
}

MgErr TSSetServerStatus(JQContext* context, bool on)
{
    const Listener* const running = FindListener(context);
    MgErr err = kNoErr;
    if (on && !running)
        err = TurnOn(context);
    else if (!on && running)
        TurnOff(context, running->port);
    CntxtNotifyObservers(context, kContextServerStarted);
    return err;
}

MgErr TSRestartServer(JQContext* context)
{
    if (!context)
        return kArgErr;
    if (!FindListener(context))
        return kNoErr;
    const MgErr err = TSSetServerStatus(context, false);
    return err ? err : TSSetServerStatus(context, true);
}

void TSShutdownServer(JQContext* context)
{
    if (context)
        (void)TSSetServerStatus(context, false);
    else
        for (ContextListIter contexts; JQContext* const each = contexts.GetContext(); contexts.NextContext())
            (void)TSSetServerStatus(each, false);
    TSCloseAllServerConns(context);
}

// -- The engine's start and end

constexpr int32_t kDefaultDataFolder = 21;

static void StartLog()
{
    static constexpr uint8_t kTitle[] = "\27Initializing TCP Server";
    int32_t verbose = 0, logging = 0;
    (void)CfgGetDefault(kCfgBool, CfgToken(194), &verbose);
    (void)CfgGetDefault(kCfgBool, CfgToken(195), &logging);
    SetVerboseServerLog(verbose);
    PathRef path;
    if (CfgGetDefault(kCfgPath, CfgToken(196), &path) && !Component<IPaths>::Get().FGetSpecialDir(kDefaultDataFolder, &path))
        (void)path.TryAppend("serverlog.txt");
    (void)TSSetLogPath(path, kTitle);
    if (verbose || logging)
        (void)TSSetLogging(true, kTitle);
}

static bool HasServer()
{
    constexpr uint32_t kNoServer = 2;
    static const bool has = !(GetQuormexRTBehaviors() & kNoServer);
    return has;
}

static MgErr Start()
{
    if (!HasServer()) {
        DBG_REPORT(kDPrintf, "InitTCPServer : KQ Server disabled via fq_emb");
        return kForbiddenErr;
    }
    StartLog();
    if (const MgErr err = InitConnections())
        return err;
    for (ContextListIter contexts; JQContext* const context = contexts.GetContext(); contexts.NextContext())
        if (context->Config().tcpEnabled)
            (void)TSSetServerStatus(context, true);  // it has told what is wrong, and the engine lives on
    return kNoErr;
}

MgErr InitTCPServer()
{
    const MgErr err = Start();
    if (err)
        DBG_REPORT(kDPrintf, "InitTCPServer : TCP KQ Server: can't start listener; err=" << err);
    return err;
}

void TSUninit()
{
    gTSIncommingConnsAllowed = false;
    for (ContextListIter contexts; JQContext* const context = contexts.GetContext(); contexts.NextContext())
        (void)TSSetServerStatus(context, false);
    DisposeConnections();
    CloseServerLog();
}

namespace {

class RemoteCallServer final : public IRemoteCallServer {
    uint32_t ListeningPort(const JQContext* context) override
    {
        const Listener* const running = FindListener(context);
        return running ? running->port : 0;
    }
    MgErr SetServerStatus(JQContext* context, bool on) override
    {
        if (on && !HasServer())
            return kForbiddenErr;
        return TSSetServerStatus(context, on);
    }
    void ShutDown(JQContext* context) override { TSShutdownServer(context); }
    bool IsConnected() override { return TSConnectionCount() > 0; }
    bool IsLogging() override { return IsServerLogging(); }
    PathRef LogPath() override { return ServerLogPath(); }
    MgErr SetLogging(bool on, ConstPStr title) override { return TSSetLogging(on, title); }
    MgErr SetLogPath(const PathRef& path, ConstPStr title) override { return TSSetLogPath(path, title); }
};

class ServerNames final : public IServer {
    MgErr UpdatePortWithServiceLocator(int32_t announce, uint16_t port, LStrHandle name) override
    {
        AnnounceServer(announce, port, StdStringFromLStr(name));
        return kNoErr;
    }
};

}  // namespace

IRemoteCallServer* GetRemoteCallServer()
{
    static constinit RemoteCallServer server;
    return &server;
}

IServer* GetServerNames()
{
    static constinit ServerNames names;
    return &names;
}
