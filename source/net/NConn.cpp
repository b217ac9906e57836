// Starts and stops the connection layer, and creates and closes connections.
#include "config/Settings.h"
#include "core/Guarded.h"
#include "core/signals/Occurrence.h"
#include "core/times/Clock.h"
#include "net/Errands.h"
#include "net/MainWait.h"
#include "net/NConnInfo.h"
#include "net/SocketMonitor.h"
#include <atomic>

constinit ThMutex gNCRights;
constinit CookieJar<NConnInfo*> gNCJar;
constinit NCSettings gNCSettings;

static uint32_t gPoll, gPollHandler;
static std::optional<MgErr> gNCInited;
// Lets callers that have a connection skip the lock, since the layer must be set up then.
static constinit std::atomic<bool> gIsSetUp = false;

bool NCLooksUpNames() { return gNCSettings.looksUpNames; }

static void ReadNetSettings()
{
    gNCSettings = {
        .looksUpNames = ReadSetting("DNSLookupEnabled"), .reuseAddress = ReadSetting("SocketSetReuseAddr"),
        .listenBacklog = ReadSetting("SocketListenBacklog"), .sendBuffer = ReadSetting("SocketSendBufferSize"),
        .receiveBuffer = ReadSetting("SocketRecvBufferSize"), .sendChunk = ReadSetting("SocketSendChunkSize"),
    };
}

static MgErr SetUp()
{
    if (!gPollHandler)
        return kMemErr;
    ReadNetSettings();
    if (gNCJar.Create()) {
        DBG_REPORT(kDPrintf, "NCInit: Couldn't alloc new cookie jar");
        return kMemErr;
    }
    return InitNotify();
}

MgErr NCInit()
{
    if (gIsSetUp.load(std::memory_order_relaxed))
        return kNoErr;
    if (!gNCRights)
        return kMemErr;  // the service isn't running. This isn't remembered: it may start later
    ThMutexHolder lock(gNCRights);
    if (!gNCInited)
        gNCInited = SetUp();
    gIsSetUp = !*gNCInited;
    return *gNCInited;
}

// Connections with events that the monitor has left to the main loop, the latest first. Linked through the connections themselves, because
// an event is reported only once and must not be lost for lack of memory.
static constinit NConnInfo* gNews;

static void NoteNews(NConnInfo& conn)
{
    if (!conn.hasNews && !conn.monitorThread)
        conn.nextWithNews = std::exchange(gNews, &conn);
    conn.hasNews = true;
}

static void ForgetNews(const NConnInfo& conn)
{
    NConnInfo** link = &gNews;
    while (*link && *link != &conn)
        link = &(*link)->nextWithNews;
    if (*link)
        *link = conn.nextWithNews;
}

static void HandleNews()
{
    {
        ThMutexHolder lock(gNCRights);
        while (NConnInfo* const conn = gNews) {
            gNews = conn->nextWithNews;
            HandleNetEvent(*conn);
        }
    }
    NCProcessCallbacks(false);
}

static void NCPollHandler(void*)
{
    OnOccurrence(gPollHandler, 1);
    HandleNews();
}

// Set when the main thread's own wait has found events: then no other thread has to wake it.
static constinit bool gHasSeen = false;  // used only by the main thread

void NoteSeen(uint32_t cookie)
{
    NConnInfo* const conn = FindConn(cookie);
    if (!conn)
        return;
    conn->canRead = true;
    IgnoreForMain(cookie);
    NoteNews(*conn);
    gHasSeen = true;
}

bool NCHasSeen() { return gHasSeen || NCOthersAreDue(); }

static bool TakeSeen()
{
    const bool any = NCHasSeen();
    gHasSeen = false;
    return any;
}

void NCServeSeen()
{
    if (TakeSeen())
        HandleNews();
}

void NCPutOffSeen()
{
    if (TakeSeen())
        Occur(gPoll);
}

void NetLoopEvent(uint32_t cookie, NotifyEvents events)
{
    {
        ThMutexHolder lock(gNCRights);
        NConnInfo* conn = FindConn(cookie);
        if (!conn)  // the connection was closed after the monitor had seen the event
            return;
        conn->canRead |= bool(events & kCanRead);
        if (events & kCanRead)
            IgnoreForMain(cookie);
        conn->canWrite |= bool(events & kCanWrite);
        NoteNews(*conn);
        if (!conn->monitorThread) {
            Occur(gPoll);
            return;
        }
        HandleNetEvent(*conn);
    }
    NCProcessCallbacks(true);
}

void LeaveToMainLoop(NConnInfo& conn)
{
    NoteNews(conn);
    Occur(gPoll);
}

NConnInfo* FindConn(uint32_t cookie)
{
    NConnInfo* conn = nullptr;
    return gNCJar.IsValid() && !gNCJar.GetCookieInfo(cookie, &conn) ? conn : nullptr;
}

bool NCIsValidConnection(uint32_t conn) { return gNCJar.IsACookie(conn); }

NConnInfo* NewConn(NCKind kind, bool monitorThread)
{
    auto conn = std::make_unique<NConnInfo>();
    conn->kind = kind;
    conn->monitorThread = monitorThread;
    conn->cookie = gNCJar.NewCookie(conn.get());
    return conn->cookie ? conn.release() : nullptr;
}

static void SetBufferSize(const JQSocket& socket, SocketOption option, int32_t size)
{
    if (size >= 0)
        (void)SocketSetOption(socket.GetFd(), option, size);  // if this fails, the system's default size is used
}

MgErr TakeSocket(NConnInfo& conn, std::unique_ptr<JQSocket> socket)
{
    conn.sock = std::move(socket);
    if (MgErr err = SockToMgErr(conn.sock->SetNonBlocking())) {
        DBG_REPORT(kDPrintf, "NCAcceptConn: SetNonBlock failed: err=" << err);
        return err;
    }
    SetBufferSize(*conn.sock, SocketOption::kSendBuffer, gNCSettings.sendBuffer);
    SetBufferSize(*conn.sock, SocketOption::kReceiveBuffer, gNCSettings.receiveBuffer);
    const MgErr err = StartNotify(conn.sock->GetFd(), NetLoopEvent, conn.cookie);
    if (err)
        DBG_REPORT(kDPrintf, "NCAcceptConn: Notify failed: err=" << err);
    return err;
}

MgErr OpenSocket(NConnInfo& conn)
{
    auto socket = JQSocket::Open(conn.kind == kDatagram);
    if (!socket->IsValid())
        return SockToMgErr(socket->GetSockError());
    // Allows a listener to use a port on which connections of an earlier listener remain, which can take minutes. A port on which another
    // listener is still active stays refused.
    const bool sharesAddress = conn.kind == kListener || conn.receivesMulticast || conn.sendsMulticast;
    if ((gNCSettings.reuseAddress || sharesAddress) && SocketSetOption(socket->GetFd(), SocketOption::kReuseAddress, 1))
        DBG_REPORT(kDPrintf, "SetSockOpt(SOL_SOCKET, SO_REUSEADDR) failed with " << socket->GetSockError());
    return TakeSocket(conn, std::move(socket));
}

MgErr CloseConn(uint32_t cookie)
{
    NConnInfo* conn = FindConn(cookie);
    if (!conn)
        return kArgErr;
    if (conn->isClosing)
        return kNoErr;
    conn->isClosing = true;
    if (conn->sock && conn->sock->IsValid()) {
        StopNotify(NetLoopEvent, cookie);
        StopStandingIn(*conn);
        if (conn->kind == kListener)  // the monitor may still be waiting for the socket, which would keep it open
            (void)SocketStopListening(conn->sock->GetFd());
        conn->sock->CloseSock();
    }
    for (const NCNewClient& client : conn->clients)
        CloseConn(client.conn);
    EndOperation(conn->read, conn->kind == kListener ? kNCAccepted : conn->kind == kDatagram ? kNCReadFrom : kNCRead, kConnClosedErr);
    EndOperation(conn->write, conn->kind == kConnecting ? kNCConnected : kNCWritten, kConnClosedErr);
    gNCJar.DisposeCookie(cookie);
    IgnoreForMain(cookie);
    ForgetNews(*conn);
    delete conn;
    return kNoErr;
}

MgErr NCClose(uint32_t cookie)
{
    NCCleanUpProc cleanUp = nullptr;
    uint32_t arg = 0;
    bool monitorThread = true;
    {
        ThMutexHolder lock(gNCRights);
        if (NConnInfo* conn = FindConn(cookie)) {
            cleanUp = std::exchange(conn->cleanUpProc, nullptr);
            arg = conn->cleanUpArg;
            monitorThread = conn->monitorThread;
        }
    }
    if (cleanUp)
        cleanUp(arg);
    MgErr err;
    {
        ThMutexHolder lock(gNCRights);
        err = CloseConn(cookie);
    }
    NCProcessCallbacks(monitorThread);
    AwaitCallbacksOf(cookie);  // afterwards the caller may free the memory to which callbacks write
    return err;
}

MgErr NCSetConnCleanUpCallBack(uint32_t cookie, NCCleanUpProc proc, uint32_t refcon)
{
    ThMutexHolder lock(gNCRights);
    NConnInfo* conn = FindConn(cookie);
    if (!conn)
        return kArgErr;
    if (!proc) {
        DBG_REPORT(kDWarnInternal, "NCSetConnCleanUpCallBack : Can't set a null clean-up callback.");
        return kArgErr;
    }
    if (conn->cleanUpProc) {
        DBG_REPORT(kDWarnInternal, "NCSetConnCleanUpCallBack : We only have room for one clean-up callback.");
        return kFailureErr;
    }
    conn->cleanUpProc = proc;
    conn->cleanUpArg = refcon;
    return kNoErr;
}

MgErr NCSetOption(uint32_t cookie, NCOption option, const int32_t* value)
{
    ThMutexHolder lock(gNCRights);
    const NConnInfo* conn = FindConn(cookie);
    if (!conn || option >= kNCOptions)
        return kArgErr;
    if (conn->read || conn->write || conn->kind == kListener)
        return kConnBusyErr;
    const int32_t fd = conn->sock->GetFd();
    const int32_t result = option == kNCNoDelay      ? SocketSetOption(fd, SocketOption::kNoDelay, *value != 0)
                           : option == kNCMostUnsent ? SocketSetOption(fd, SocketOption::kMostUnsent, *value)
                                                     : SocketWatchPeer(fd, *value);
    return result ? SockToMgErr(conn->sock->GetSockError()) : kNoErr;
}

MgErr NCGetRawNetObject(uint32_t cookie, int32_t* fd)
{
    ThMutexHolder lock(gNCRights);
    const NConnInfo* conn = FindConn(cookie);
    *fd = conn ? conn->sock->GetFd() : -1;
    return conn ? kNoErr : kArgErr;
}

static MgErr AdoptSocket(std::unique_ptr<JQSocket> socket, uint32_t* cookie)
{
    if (!cookie || !socket || !socket->IsValid())
        return kArgErr;
    *cookie = 0;
    if (MgErr err = NCInit())
        return err;
    ThMutexHolder lock(gNCRights);
    NConnInfo* conn = NewConn(kStream, false);
    if (!conn)
        return kMemErr;
    const MgErr err = TakeSocket(*conn, std::move(socket));
    if (err)
        CloseConn(conn->cookie);
    else
        *cookie = conn->cookie;
    return err;
}
MgErr NCAdoptSocket(std::unique_ptr<JQSocket> socket, uint32_t* conn) { return Guarded<&AdoptSocket, kErrorCode>(std::move(socket), conn); }

// Creates at the engine's start what any thread may need for its first connection. The rest is set up when the first connection is made.
namespace {
struct ConnectionManager_Service : BasicService {
    ConnectionManager_Service() : BasicService("ConnectionManager", {OccurrenceManagerService()}) {}

    MgErr Init() override
    {
        if (MgErr err = ThMutexCreate(&gNCRights, "gNCRights"))
            return err;
        NCLeaveToMonitor();  // the main thread may wait in another way than in an earlier run of the engine
        gPoll = AllocOccur();
        gPollHandler = gPoll ? AllocOccurHdlr(gPoll, NCPollHandler, nullptr) : 0;
        if (gPollHandler)
            OnOccurrence(gPollHandler, 1);
        else
            DBG_REPORT(kDPrintf, "NCInit: Couldn't alloc gPoll occurrence");
        LetErrandThreadsStay(true);
        return kNoErr;  // errors are reported when the first connection is made
    }

    MgErr Uninit() override
    {
        LetErrandThreadsStay(false);
        CookieList conns;
        if (gNCJar.IsValid() && !gNCJar.GetCookieList(conns)) {
            for (int32_t i = 0; i < conns.Count(); ++i)
                NCClose(conns.At(i));
        }
        NCProcessCallbacks(false);
        if (gNCInited == kNoErr)
            StopNotifyThread();
        gNCInited.reset();
        gIsSetUp = false;
        DropSpares();
        DeallocOccurHdlr(std::exchange(gPollHandler, 0));
        DeallocOccur(std::exchange(gPoll, 0));
        gNCJar.Dispose();
        ThMutexDestroy(std::exchange(gNCRights, nullptr));
        return kNoErr;
    }
};
}  // namespace

IServiceObject* ConnectionManagerService()
{
    static ConnectionManager_Service service;
    return &service;
}
