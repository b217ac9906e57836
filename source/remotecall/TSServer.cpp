/*
 * Turns the server of each context on and off, lets clients in and announces the server at the
 * service locator. TSSetServerStatus compares the wish with gListeners; TurnOn and TurnOff then
 * change that list, the context's Registration and the announcement together. Failed starts are
 * noted in gFailedStarts, and TSListenAgain retries those that wait for a port. A client passes
 * through Accept, the access question, LetIn and Serve, which find its context by the listener's
 * socket number.
 */
#include "remotecall/TSServer.h"
#include "components/IJQMain.h"
#include "config/CfgTokens.h"
#include "config/ConfigManager.h"
#include "config/Settings.h"
#include "context/ContextConfig.h"
#include "context/ContextIterators.h"
#include "context/ContextNotify.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "core/memory/LettingGo.h"
#include "core/MGAppInterface.h"
#include "core/Surely.h"
#include "core/threads/Lock.h"
#include "diagnostics/DebugTools.h"
#include "files/resources/ResourceManager.h"
#include "net/AccessLists.h"
#include "net/AccessQuestions.h"
#include "net/Listening.h"
#include "net/ServiceLocator.h"
#include "platform/Host.h"
#include "remotecall/ServerConnection.h"
#include "remotecall/ServerLog.h"
#include "remotecall/ServerPort.h"
#include "text/strings/StringUtils.h"
#include <algorithm>
#include <deque>

// -- One listener for each context

namespace {

// A context's server counts as running exactly while it has an entry in gListeners. The port is
// the one that was opened, which the settings may no longer name.
struct Listener {
    JQContext* context;
    uint32_t listener;
    uint16_t port;
};

// The last attempt to start a server that isn't running.
struct FailedStart {
    JQContext* context;
    MgErr err;
    bool waitsForPort;  // another program has the port; the server tries again until it is free
};

}  // namespace

static constinit std::vector<Listener> gListeners;
static constinit std::vector<FailedStart> gFailedStarts;
static constinit bool gTSIncommingConnsAllowed = false;

void TSAllowIncomingConnections() { gTSIncommingConnsAllowed = true; }
bool TSAllowsIncomingConnections() { return gTSIncommingConnsAllowed; }

// The result points into gListeners, so adding or erasing an entry makes it invalid. Callers must
// copy what they need before they change the list.
template <class Key> static Listener* FindBy(Key Listener::*member, const Key& key)
{
    const auto found = std::ranges::find(gListeners, key, member);
    return found == gListeners.end() ? nullptr : &*found;
}
static Listener* FindListener(const JQContext* context) { return FindBy(&Listener::context, const_cast<JQContext*>(context)); }

// -- Clients that connect

static MgErr Serve(JQContext* context, const std::string& name, const NCAddr& peer, uint32_t socket)
{
    // After kMemErr the socket still belongs to LetIn, which closes it.
    const auto connection = NewConnection<ServerConnection>(context, name, peer, socket);
    if (connection)
        connection->ListenLater();  // a request may take long, and until this function returns no other client is let in
    else
        DBG_REPORT(kDPrintf, "TSNewServerConnHelper: Out of memory");
    return connection ? kNoErr : kMemErr;
}

static void LetIn(uint32_t listener, const NCAddr& peer, uint32_t socket, bool isAllowed)
{
    // The listener is looked up again, because the server may have been turned off between Accept
    // and the answer to the access question. The client is then refused with kForbiddenErr.
    const Listener* const found = FindBy(&Listener::listener, listener);
    // octet(24) gives the first number of the address and octet(0) the last. The shift binds more
    // tightly than &, so the value is shifted first and masked then.
    const auto octet = [&](int32_t shift) { return int32_t(peer.ip >> shift & 0xFF); };
    uint8_t text[256];
    // The name of a refused client isn't looked up.
    const std::string name = !isAllowed || NCIPToStr2(peer.ip, text, 1) ? "" : StdStringFromPStr(text);
    const MgErr err = found && isAllowed ? Serve(found->context, name, peer, socket) : kForbiddenErr;
    if (!err)
        return TSrvrLog(kLogServer, "New incoming connection", "CONNECTION ACCEPTED; client=\"%s\" (%ld.%ld.%ld.%ld)", name.c_str(), octet(24),
                        octet(16), octet(8), octet(0));
    if (found && !isAllowed)
        CntxtNotifyObservers(found->context, kContextServerStopped);
    TSrvrLog(kLogServer, "New incoming connection", "CONNECTION FAILED; err=%ld; client=\"%s\" (%ld.%ld.%ld.%ld)", err, name.c_str(), octet(24),
             octet(16), octet(8), octet(0));
    // Only clients that weren't accepted get here. The socket of an accepted one is in use by its
    // connection.
    NCClose(socket);
}

static void Accept(uint32_t listener, uint32_t socket, const NCAddr& peer)
{
    const Listener* const found = FindBy(&Listener::listener, listener);
    if (!found)
        return void(NCClose(socket));
    JQContext* const context = found->context;
    // The lambda holds copies, among them the listener's number instead of `found`, so it can
    // still run after the list has changed.
    AskForNewcomer(socket, RulesOf(context, &ContextConfig::tcp), "server.tcp.access", peer, [=](bool isAllowed) { LetIn(listener, peer, socket, isAllowed); });
    CntxtNotifyObservers(context, kContextServerStarted);
}

static void CloseListener(uint32_t socket)
{
    // The socket is closed only if its entry was there. A second call for the same number
    // therefore does nothing, even if the system has given that number to another socket since.
    if (std::erase_if(gListeners, [=](const Listener& one) { return one.listener == socket; }))
        NCClose(socket);
}

// -- The port

static MgErr Listen(JQContext* context, uint16_t* port)
{
    ContextConfig& config = context->Config();
    *port = uint16_t(config.tcpPort);
    // The setting itself is tested, not *port, which has only 16 bits: 70000 would have become
    // 4464 there.
    if (!IsPort(config.tcpPort)) {
        DBG_REPORT(kDPrintf, "TSSetServerStatus: KQ Server port is being forced to another port -- override port = "
                                 << *port << ", contextConfig.tcpPort = " << config.tcpPort);
        return kPermissionErr;
    }
    // The access list is built before there is a listener, so no client can arrive while it isn't
    // ready. If it can't be built, the port isn't opened.
    if (const MgErr err = BuildAccessList(&config.tcp.list, config.tcp.patterns))
        return err;
    NCAddr any{};
    NCInitIPAddr(&any, *port);
    uint32_t listener = 0;
    if (const MgErr err = NCCreateListenerLow(&any, &listener, false, port))
        return err;
    // The entry must be in the list before KeepListening, since Accept closes clients whose
    // listener it doesn't find. If KeepListening fails, CloseListener removes the entry and closes
    // the socket.
    gListeners.push_back({context, listener, *port});
    const MgErr err = KeepListening(listener, Accept);
    if (err)
        CloseListener(listener);
    return err;
}

// -- The server's name

namespace {

// Tells the service locator the server's name and port. Calls are made one after the other, so that a name that is withdrawn and then
// announced again ends up announced. Errors are ignored: a client then can't find the server by name, but can still connect to its port.
class Announcements {
public:
    void Add(const std::string& name, uint16_t port);  // port 0 withdraws the name
    void SetEnding(bool isEnding);  // while the engine ends, names are only withdrawn, without waiting for the locator

private:
    struct Announcement {
        std::string name;
        uint16_t port;
    };
    static void HasDone(MgErr, void* self) { static_cast<Announcements*>(self)->GoOn(); }  // called on any thread
    void Begin(const Announcement& next);
    void GoOn();

    // Guards m_isEnding and m_waiting. It is never held during a call to the locator, because
    // HasDone needs it too and might be called before that call returns.
    Lock<"announcements"> m_lock;
    bool m_isEnding = false;
    std::deque<Announcement> m_waiting;  // the first call is in progress
};

Announcements& TheAnnouncements()
{
    static Announcements announcements;
    return announcements;
}

}  // namespace

static void WithdrawAtOnce(const std::string& name) { SvcLocUtil_RemoveService(name, SvcLocUtil_GetServiceLocatorTimeout(), true, {nullptr, nullptr}); }

void Announcements::Begin(const Announcement& next)
{
    const uint32_t limit = SvcLocUtil_GetServiceLocatorTimeout();
    const LocatorDone done{HasDone, this};
    if (next.port)
        SvcLocUtil_RegisterService(next.name, next.port, limit, done);
    else
        SvcLocUtil_RemoveService(next.name, limit, false, done);
}

void Announcements::Add(const std::string& name, uint16_t port)
{
    const Announcement added{name, port};
    bool isEnding = false;
    {
        const std::lock_guard lock(m_lock);
        isEnding = m_isEnding;
        if (!isEnding)
            m_waiting.push_back(added);
        // More than one entry means that a call is in progress, and GoOn will come to this one. If
        // a name is withdrawn and announced again, the first Add makes a queue of 1 and begins;
        // the second makes it 2 and returns. While the engine ends the queue is empty, and the
        // code below goes on.
        if (m_waiting.size() > 1)
            return;
    }
    if (!isEnding)
        Begin(added);
    else if (!port)
        WithdrawAtOnce(name);
}

void Announcements::GoOn()
{
    Announcement next;
    {
        const std::lock_guard lock(m_lock);
        // The entry of the call that is done goes first. The queue may be empty already if
        // SetEnding took it during the call; then nothing follows.
        if (!m_waiting.empty())
            m_waiting.pop_front();
        if (m_waiting.empty())
            return;
        next = std::move(m_waiting.front());  // the empty entry stays in the queue until the call is done
    }
    Begin(next);
}

void Announcements::SetEnding(bool isEnding)
{
    std::deque<Announcement> left;
    {
        const std::lock_guard lock(m_lock);
        m_isEnding = isEnding;
        // The queue is emptied under the lock, so a call that is still in progress finds nothing
        // to continue with. The locator is called only after the lock is released.
        left.swap(m_waiting);
    }
    // Entry 0 is the call in progress, so it isn't repeated. Of the others only withdrawals are
    // made: after "A on, A off, B on", A is withdrawn and B is never announced.
    for (size_t i = 1; i < left.size(); i++)
        if (!left[i].port)
            WithdrawAtOnce(left[i].name);
}

// Announces the server. If memory is short it is only missing at the locator: the server itself is on or off all the same.
static void AnnounceServer(LStrHandle name, uint16_t port)
{
    (void)CodeOf([=] {
        // A server without a name isn't announced.
        if (LHStrLen(name))
            TheAnnouncements().Add(StdStringFromLStr(name), port);
    });
}

// -- On and off

// Notes why the server isn't running. If memory is short, the reason is lost.
static void SetLastError(JQContext* context, MgErr err, bool waitsForPort = false)
{
    // A context has at most one entry, so the former one goes first. With kNoErr this only clears
    // it.
    std::erase_if(gFailedStarts, [=](const FailedStart& one) { return one.context == context; });
    if (err)
        (void)CodeOf([=] { gFailedStarts.push_back({context, err, waitsForPort}); });
}

static MgErr LastError(const JQContext* context)
{
    const auto found = std::ranges::find(gFailedStarts, context, &FailedStart::context);
    return found == gFailedStarts.end() ? kNoErr : found->err;
}

static void HasTurnedOn(JQContext* context, uint16_t port)
{
    context->Registration() = {true, port};
    AnnounceServer(context->GetConfigLStrOrDefault(), port);
}

static void StartListenTimer() { Component<IJQMain>::Get().StartTimer(kServerListenTimer, 1000); }

static bool WaitForPort(const JQContext& context)
{
    const int32_t port = context.Config().tcpPort;
    // A port that another context of this engine holds isn't waited for: the user is told, but no
    // timer starts and the result is false.
    const bool isOwn = std::ranges::find(gListeners, port, &Listener::port) != gListeners.end();
    (void)CodeOf([&] {
        const std::string why = isOwn ? " to " + StdStringFromPStr(context.Name()) + ": another application of this engine has port " + std::to_string(port) :
                                        " yet: " + WhoHasPort(CfgToken(kServerPortSetting), port);
        TellUser("Clients and other engines can't connect" + why, kDPrintf);
    });
    if (!isOwn)
        StartListenTimer();
    return !isOwn;
}

// Starts the server at the port of the settings. A former listener is closed only once the new one works, so an error leaves the server at
// its old port.
static MgErr TurnOn(JQContext* context, OrNull<const Listener*> former)
{
    // Copied before Listen adds to gListeners, after which `former` may point to freed memory.
    const uint32_t formerSocket = former ? former->listener : 0;
    uint16_t port = 0;
    const MgErr err = CodeOf([&] { return Listen(context, &port); });
    if (err)
        DBG_REPORT(kDPrintf, "TSSetServerStatus: Failed to Created Listener on Port " << context->Config().tcpPort);
    else
        DBG_REPORT(kDPrintf, "TSSetServerStatus: Listener Created on Port " << port);
    TSrvrLog(kLogServer, "Setting server status", "Turning on server. err=%ld, port=%ld", err, err ? context->Config().tcpPort : port);
    // For a moment the context has two entries in the list, and the former one is found first. The
    // name is withdrawn before HasTurnedOn announces it with the new port; in the other order the
    // server would end up withdrawn.
    if (!err && formerSocket) {
        CloseListener(formerSocket);
        AnnounceServer(context->GetConfigLStrOrDefault(), 0);
    }
    if (!err)
        HasTurnedOn(context, port);
    // A port in use is left to WaitForPort below, which has its own text for it.
    if (err && err != kAddressInUseErr)
        Surely([&] {
            TellUser("Clients and other engines can't connect: " + WhyNotOpen(CfgToken(kServerPortSetting), context->Config().tcpPort, err), kDWarn);
        });
    const bool isOff = err && !formerSocket;  // otherwise the server continues at its old port
    // WaitForPort must come last in the condition, because it tells the user and may start the
    // timer. If a server at port 3000 should move to 4000 and that is taken, isOff is false: the
    // caller gets the error, but none is noted and nothing waits.
    SetLastError(context, isOff ? err : kNoErr, isOff && err == kAddressInUseErr && WaitForPort(*context));
    return err;
}

void TSListenAgain()
{
    bool someWait = false;
    // Goes through a copy, because SetLastError erases from gFailedStarts inside the loop.
    for (const FailedStart& waiting : std::vector<FailedStart>(gFailedStarts)) {
        uint16_t port = 0;
        // The context may have been closed since its start failed, so it is checked before it is
        // used.
        if (!waiting.waitsForPort || !JQContext::IsValidContext(waiting.context))
            continue;
        // Listen reads the settings again, so a port that was changed meanwhile is the one tried.
        // Any error, not only a port in use, keeps the entry waiting.
        if (CodeOf([&] { return Listen(waiting.context, &port); })) {
            someWait = true;
            continue;
        }
        HasTurnedOn(waiting.context, port);
        SetLastError(waiting.context, kNoErr);
        CntxtNotifyObservers(waiting.context, kContextServerStarted);
        (void)CodeOf([=] { TellUser("Clients and other engines can connect now: port " + std::to_string(port) + " is free", kDPrintf); });
    }
    if (someWait)
        StartListenTimer();
}

static void TurnOff(JQContext* context, const Listener& running)
{
    const LettingGo reserve;
    TSrvrLog(kLogServer, "Setting server status", "Turning off server. port=%ld", running.port);
    // Erases the entry that `running` refers to, so `running` can't be used after this. The
    // listener goes before the connections, so that no new client arrives while they are being
    // closed.
    CloseListener(running.listener);
    TSCloseAllServerConns(context);
    context->Registration() = {false, 0};
    AnnounceServer(context->GetConfigLStrOrDefault(), 0);
}

// Returns whether the server has to change its port. If the settings name none, any port will do.
static bool HasToMove(const JQContext& context, const Listener& running)
{
    const int32_t port = context.Config().tcpPort;
    return port && port != running.port;
}

MgErr TSSetServerStatus(JQContext* context, bool on)
{
    const Listener* const running = FindListener(context);
    // Turning on a server that already has the right port changes nothing. Turning off one that
    // isn't running only ends its wait for a port: its error stays, so the status text still tells
    // why it failed.
    MgErr err = kNoErr;
    if (on && (!running || HasToMove(*context, *running)))
        err = TurnOn(context, running);
    else if (!on && running)
        TurnOff(context, *running);
    else if (!on)
        for (FailedStart& failed : gFailedStarts)
            failed.waitsForPort &= failed.context != context;
    // Observers are told in every case, also after an error, after turning off, or if nothing
    // changed.
    CntxtNotifyObservers(context, kContextServerStarted);
    return err;
}

MgErr TSRestartServer(JQContext* context)
{
    if (!context)
        return kArgErr;
    // A server that is off stays off, and one whose port still fits the settings goes on
    // undisturbed. Only a changed port leads to a new listener.
    return FindListener(context) ? TSSetServerStatus(context, true) : kNoErr;
}

static void PutStatusText(PStr text, int32_t entry, int32_t value)
{
    constexpr int32_t kStatusTexts = 30060;
    uint8_t format[256] = {};
    if (gMGApp)
        (void)RGetIndString(gMGApp->GetJQRsrcFileRefNum(), format, kStatusTexts, entry);  // the text is empty after an error
    PPrintfp(text, format, value);
}

bool TSGetServerStatusText(const JQContext* context, OrNull<PStr> text)
{
    constexpr int32_t kListens = 1, kHasFailed = 2, kIsOff = 3;
    const Listener* const running = FindListener(context);
    const MgErr err = LastError(context);
    // The number in the text is the port while the server listens, else the last error, which is 0
    // if the server is simply off.
    if (text)
        PutStatusText(text, running ? kListens : err ? kHasFailed : kIsOff, running ? running->port : err);
    return running;
}

void TSShutdownServer(OrNull<JQContext*> context)
{
    if (context)
        (void)TSSetServerStatus(context, false);
    else
        for (ContextListIter contexts; JQContext* const each = contexts.GetContext(); contexts.NextContext())
            (void)TSSetServerStatus(each, false);
    std::erase_if(gFailedStarts, [=](const FailedStart& one) { return !context || one.context == context; });  // the context may be closing
    TSCloseAllServerConns(context);
}

// -- The engine's start and end

constexpr int32_t kDefaultDataFolder = 21;

static void StartLog()
{
    // \27 is octal for 23, the length of the text that follows, as a Pascal string needs. It has
    // to change with the text.
    static constexpr uint8_t kTitle[] = "\27Initializing TCP Server";
    const bool verbose = ReadSetting("server.log.verbose");
    SetVerboseServerLog(verbose);
    PathRef path;
    // The file name is appended only if the path came from the default folder. A path that the
    // settings give is used as it is.
    if (CfgGetDefault(kCfgPath, CfgToken(kServerLogPathSetting), &path) && !Component<IPaths>::Get().FGetSpecialDir(kDefaultDataFolder, &path))
        (void)path.TryAppend("serverlog.txt");
    (void)TSSetLogPath(path, kTitle);
    if (verbose || ReadSetting("server.log.enabled"))
        (void)TSSetLogging(true, kTitle);
}

static bool HasServer()
{
    constexpr uint32_t kNoServer = 2;
    // Worked out at the first call and then kept, so later changes to the behaviors have no
    // effect.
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
    // Must come before any server starts: after a former TSUninit the announcements are still
    // ending, and new names would be dropped.
    TheAnnouncements().SetEnding(false);
    if (const MgErr err = InitConnections())
        return err;
    for (ContextListIter contexts; JQContext* const context = contexts.GetContext(); contexts.NextContext())
        if (context->Config().tcpEnabled)
            (void)TSSetServerStatus(context, true);  // errors have been reported, and the engine works without the server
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
    // Comes before the servers are turned off, so that their names are withdrawn at once instead
    // of being queued behind a call that may not finish in time.
    TheAnnouncements().SetEnding(true);
    for (ContextListIter contexts; JQContext* const context = contexts.GetContext(); contexts.NextContext())
        (void)TSSetServerStatus(context, false);
    // Turning off keeps the errors of failed starts, so they are cleared separately.
    gFailedStarts.clear();
    DisposeConnections();
    // The log is closed last, since turning off the servers writes to it.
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
        // Only turning on is refused. Turning off is passed on even where the engine has no
        // server.
        if (on && !HasServer())
            return kForbiddenErr;
        return TSSetServerStatus(context, on);
    }
    void ShutDown(OrNull<JQContext*> context) override { TSShutdownServer(context); }
    bool IsConnected() override { return TSConnectionCount() > 0; }
    bool IsLogging() override { return IsServerLogging(); }
    PathRef LogPath() override { return ServerLogPath(); }
    MgErr SetLogging(bool on, ConstPStr title) override { return TSSetLogging(on, title); }
    MgErr SetLogPath(const PathRef& path, ConstPStr title) override { return TSSetLogPath(path, title); }
};

class ServerNames final : public IServer {
    MgErr UpdatePortWithServiceLocator(Bool32 announce, uint16_t portOrNone, OrNull<LStrHandle> name) override
    {
        // Without `announce` the port becomes 0, which withdraws the name. The caller gets kNoErr
        // in any case, since the locator is called without waiting for its result and its errors
        // are ignored.
        AnnounceServer(name, announce ? portOrNone : 0);
        return kNoErr;
    }
};

}  // namespace

IRemoteCallServer* GetRemoteCallServer()
{
    // The object has no fields of its own: the state is in the lists above, so one object serves
    // all callers.
    static constinit RemoteCallServer server;
    return &server;
}

IServer* GetServerNames()
{
    static constinit ServerNames names;
    return &names;
}
