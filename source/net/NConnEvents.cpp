// Handles connections whose socket is ready or whose time is up, and runs the callbacks that follow.
#include "core/Guarded.h"
#include "core/Temporarily.h"
#include "core/times/Clock.h"
#include "core/times/Uptime.h"
#include "diagnostics/DebugTools.h"
#include "exec/cleanup/CleanupTable.h"
#include "net/DbgFmtAddr.h"
#include "net/NConnInfo.h"
#include "net/ServiceLocator.h"
#include "net/SocketMonitor.h"
#include "platform/Sockets.h"
#include <algorithm>
#include <atomic>
#include <cstring>
#include <memory>
#include <type_traits>

// Finished operations, in the order in which their callbacks are due.
static constinit NCParamBlock* gFirstPending = nullptr;
static constinit NCParamBlock** gPendingEnd = &gFirstPending;
// Finished operations that are kept for reuse, so that existing connections survive a short lack of memory.
static constinit NCParamBlock* gSpares = nullptr;
static constinit int32_t gSpareCount = 0;

static Operation TakeFirst(NCParamBlock** link)
{
    NCParamBlock* const first = *link;
    *link = first->next;
    return Operation(first);
}

void KeepSpare(OrNull<Operation> over)
{
    constexpr int32_t kMost = 32;
    if (!over || gSpareCount >= kMost)
        return;
    over->next = gSpares;
    gSpares = over.release();
    gSpareCount++;
}

void DropSpares()
{
    while (gSpares)
        (void)TakeFirst(&gSpares);
    gSpareCount = 0;
}

Operation NewOperation(const NConnInfo& conn, OrNull<NCCallback> callback, uint32_t refcon, int32_t timeoutMs)
{
    gSpareCount -= gSpares != nullptr;
    Operation operation = gSpares ? TakeFirst(&gSpares) : std::make_unique<NCParamBlock>();
    NCParamBlock& block = *operation = {};
    block.conn = conn.cookie;
    block.monitorThread = conn.monitorThread;
    block.callback = callback;
    block.event.refcon = refcon;
    block.timeoutMs = timeoutMs;
    return operation;
}

static bool HasCome(uint32_t time) { return int32_t(MilliSecs() - time) >= 0; }
static bool HasLimit(const Operation& place) { return place && place->timeoutMs > 0; }
static bool IsOver(const Operation& place) { return HasLimit(place) && HasCome(place->deadline); }

// Asks the monitor for a call at the earliest deadline, since it keeps only one time for each connection.
static MgErr AskForNextTime(const NConnInfo& conn)
{
    std::optional<uint32_t> next = conn.keepsBytes ? MilliSecs() : conn.acceptAgain;
    for (const Operation* place : {&conn.read, &conn.write}) {
        if (HasLimit(*place) && (!next || int32_t((*place)->deadline - *next) < 0))
            next = (*place)->deadline;
    }
    return next ? NotifyAt(NetLoopEvent, conn.cookie, *next) : kNoErr;
}

static MgErr Watch(const NConnInfo& conn, const Operation& place)
{
    if (&place == &conn.write)
        return ChangeNotify(NetLoopEvent, conn.cookie, kWatchWrite);
    const bool isMains = !conn.monitorThread && (conn.kind == kStream || conn.kind == kConnecting);
    return isMains ? WatchForMain(conn) : ChangeNotify(NetLoopEvent, conn.cookie, kWatchRead);
}

MgErr WatchForClients(const NConnInfo& listener) { return listener.acceptAgain ? kNoErr : Watch(listener, listener.read); }

static bool IsStopped(const NCParamBlock& operation) { return operation.stopMark && __atomic_load_n(operation.stopMark, __ATOMIC_RELAXED); }

MgErr WaitFor(NConnInfo& conn, Operation& place, Operation operation)
{
    place = std::move(operation);
    if (IsStopped(*place))
        place->timeoutMs = 1;
    if (HasLimit(place))  // the clock is read only here, because most operations finish without waiting
        place->deadline = MilliSecs() + place->timeoutMs;
    MgErr err = conn.kind == kListener ? WatchForClients(conn) : Watch(conn, place);
    if (!err && (HasLimit(place) || conn.keepsBytes))
        err = AskForNextTime(conn);
    if (!err)
        return kInProgressErr;
    place.reset();
    return err;
}

void EndOperation(OrNull<Operation>& place, NCEventKind what, MgErr err)
{
    if (!place)
        return;
    place->event.what = what;
    place->event.err = err;
    place->next = nullptr;
    *gPendingEnd = place.release();
    gPendingEnd = &(*gPendingEnd)->next;
}

// A callback that a thread is running for the monitor. NCClose waits for these. Callbacks on the main loop aren't listed, because they may
// themselves wait for others.
struct RunningCallback {
    uint32_t conn = 0;  // 0 if no callback is running; the record isn't in the list then
    RunningCallback* next = nullptr;
};
static constinit RunningCallback* gRunning = nullptr;  // guarded by gNCRights
static constinit std::atomic<uint32_t> gCallbacksEnded = 0;
static constinit thread_local bool tRunsCallback = false;

// Set if more callbacks are due on the main loop: the one that is running may run a loop of its own, which has to call the others.
static constinit std::atomic<bool> gOthersAreDue = false;
bool NCOthersAreDue() { return gOthersAreDue.load(std::memory_order_relaxed); }

// Adds the record to the list until CallbackEnd removes it. Not inlined, because the compiler would warn about the pointer to a local
// variable.
[[gnu::noinline]] static void NoteRunning(RunningCallback* running) { running->next = std::exchange(gRunning, running); }

static Operation TakeCallback(bool onlyMonitorThread, RunningCallback* running, Operation over)
{
    Operation due;
    ThMutexHolder lock(gNCRights);
    KeepSpare(std::move(over));
    for (NCParamBlock** link = &gFirstPending; NCParamBlock* const one = *link; link = &one->next) {
        if (onlyMonitorThread && !one->monitorThread)
            continue;
        running->conn = one->monitorThread ? one->conn : 0;
        if (running->conn)
            NoteRunning(running);
        if (!one->next)
            gPendingEnd = link;
        due = TakeFirst(link);
        break;
    }
    if (!onlyMonitorThread)
        gOthersAreDue.store(gFirstPending, std::memory_order_relaxed);
    return due;
}

struct CallbackEnd {
    const RunningCallback* running;

    ~CallbackEnd()
    {
        if (!running->conn)
            return;
        {
            ThMutexHolder lock(gNCRights);
            RunningCallback** place = &gRunning;
            while (*place != running)
                place = &(*place)->next;
            *place = running->next;
        }
        ++gCallbacksEnded;
        gCallbacksEnded.notify_all();
    }
};

// Runs the callbacks that are due. If one throws, the error is only logged: the other callbacks still have to run, and the caller isn't
// responsible for them.
void NCProcessCallbacks(bool onlyMonitorThread)
{
    RunningCallback running;
    for (Operation due; (due = TakeCallback(onlyMonitorThread, &running, std::move(due)));) {
        const CallbackEnd end{&running};
        const Temporarily runsCallback(&tRunsCallback, true);
        if (const MgErr err = CodeOf([&] { due->callback(&due->event, due->conn); }))
            DBG_REPORT(kDWarn, "The callback of a connection fails, err=" << err);
    }
}

static bool RunsCallbackOf(uint32_t conn)
{
    ThMutexHolder lock(gNCRights);
    const RunningCallback* running = gRunning;
    while (running && running->conn != conn)
        running = running->next;
    return running;
}

void AwaitCallbacksOf(uint32_t conn)
{
    for (uint32_t ended = gCallbacksEnded; !tRunsCallback && !tCallsElementCleanups && RunsCallbackOf(conn); ended = gCallbacksEnded)
        gCallbacksEnded.wait(ended);
}

MgErr NCEndStoppedWaits(uint32_t cookie)
{
    const ThMutexHolder lock(gNCRights);
    const NConnInfo* const conn = FindConn(cookie);
    if (!conn)
        return kArgErr;
    for (const Operation* place : {&conn->read, &conn->write})
        if (*place && IsStopped(**place)) {
            (*place)->timeoutMs = 1;
            (*place)->deadline = MilliSecs();
        }
    return AskForNextTime(*conn);
}

// Returns whether a connect failed because there is no service locator. Few controllers have one, yet it is asked whenever a server starts
// or ends, so this is no fault.
static bool IsAbsentLocator(const SocketAddress& wanted, int32_t systemError)
{
    return systemError == ECONNREFUSED && wanted == SocketAddress{kThisMachine, gServiceLocatorPort};
}

static MgErr ResultOfConnect(const JQSocket& socket, const SocketAddress& wanted)
{
    int32_t systemError = 0;
    if (SocketGetPending(socket.GetFd(), &systemError)) {
        systemError = socket.GetSockError();
        DBG_REPORT(kDPrintf, "FinishConnect: getsockopt failed, errno = " << systemError);
    } else if (systemError && !IsAbsentLocator(wanted, systemError)) {
        DBG_REPORT(kDPrintf, "FinishConnect: error on socket, errno = " << systemError << ": " << DbgFmtAddr(wanted.ip, wanted.port) << ", "
                                                                        << std::strerror(systemError));
    }
    return SockToMgErr(systemError);
}

static void ContinueConnect(NConnInfo& conn)
{
    const bool isReady = std::exchange(conn.canWrite, false);
    MgErr err = isReady ? ResultOfConnect(*conn.sock, conn.wanted) : IsOver(conn.write) ? kNetTimeoutErr : kInProgressErr;
    if (!err || err == kInProgressErr)
        err = conn.sock->FinishConnect(err);
    if (err == kInProgressErr && isReady && Watch(conn, conn.write))
        err = kMemErr;
    if (err == kInProgressErr)
        return;
    EndOperation(conn.write, kNCConnected, err);
    conn.kind = kStream;
    if (err)
        CloseConn(conn.cookie);
}

// Connections that are refused for this reason can come all the time, so the operator is told once an hour.
static void TellOfFullHouse()
{
    constexpr uint32_t kHour = 3600;
    static std::atomic<uint32_t> next = 0;
    const uint32_t now = UptimeInSecs();
    if (now < next)
        return;
    next = now + kHour;
    TellUser("Clients and hosts that connect now are refused: the engine may have " + std::to_string(MostOpenFiles()) +
                 " files and connections open, and has nearly all of them. In a service's unit file, LimitNOFILE= sets that limit", kDPrintf);
}

// Accepts one client. If it can't be served, the others aren't affected. Returns kInProgressErr if no client was waiting after all.
static MgErr AcceptClient(NConnInfo& listener)
{
    SocketAddress peer;
    auto socket = listener.sock->Accept(&peer);
    for (int tries = 25; !socket->IsValid() && listener.sock->GetSockError() == EINTR && tries; --tries)
        socket = listener.sock->Accept(&peer);
    if (!socket->IsValid())
        return SockToMgErr(listener.sock->GetSockError());
    if (SocketIsAmongLast(socket->GetFd())) {
        TellOfFullHouse();
        return kNoErr;
    }
    NConnInfo* conn = NewConn(kStream, listener.monitorThread);
    if (!conn)
        return kMemErr;
    if (TakeSocket(*conn, std::move(socket))) {
        CloseConn(conn->cookie);
        return kNoErr;
    }
    try {
        NCNewClient& client = listener.clients.emplace_back();
        client.conn = conn->cookie;
        client.peer.ip = peer.ip;
        client.peer.port = peer.port;
    } catch (const std::bad_alloc&) {
        CloseConn(conn->cookie);
        return kMemErr;
    }
    return kNoErr;
}

static void HandOutClient(NConnInfo& listener)
{
    if (!listener.read)
        return;
    NCEvt& event = listener.read->event;
    if (!listener.clients.empty()) {
        event.peer = {listener.clients.front().peer, {listener.clients.front().conn}};
        listener.clients.pop_front();
        EndOperation(listener.read, kNCAccepted, kNoErr);
    } else if (listener.acceptErr) {
        EndOperation(listener.read, kNCAccepted, std::exchange(listener.acceptErr, kNoErr));
    } else if (IsOver(listener.read)) {
        EndOperation(listener.read, kNCAccepted, kNetTimeoutErr);
    }
}

// Pause after a failed accept: the cause, such as too many open files, would mostly affect the next client, too.
static constexpr uint32_t kAcceptPauseMs = 100;

// Returns whether enough accepted clients wait to be taken over. Each has a descriptor, even if it is never taken over, so further clients
// stay in the system's queue until then.
static bool IsFull(const NConnInfo& listener)
{
    constexpr size_t kMostUnclaimed = 5;
    return !listener.read && listener.clients.size() >= kMostUnclaimed;
}

static void ContinueListening(NConnInfo& listener)
{
    const bool mayTry = listener.acceptAgain && HasCome(*listener.acceptAgain);
    if (std::exchange(listener.canRead, false) || mayTry) {
        listener.acceptAgain.reset();
        MgErr err = Guarded<&AcceptClient, kErrorCode>(listener);
        if (err == kInProgressErr)
            err = kNoErr;
        if (!err)
            err = IsFull(listener) ? kNoErr : WatchForClients(listener);
        if (err) {
            DBG_REPORT(kDPrintf, "NCAcceptConn: accept failed, err=" << err);
            listener.acceptErr = err;
            listener.acceptAgain = MilliSecs() + kAcceptPauseMs;
        }
    }
    HandOutClient(listener);
}

// Continues a read. Returns true if bytes were lost, which makes the connection useless.
static bool ContinueRead(NConnInfo& conn)
{
    const bool isOver = IsOver(conn.read), hasMore = std::exchange(conn.keepsBytes, false);
    if (!conn.read || !(std::exchange(conn.canRead, false) || hasMore || isOver))
        return false;
    conn.isDrained = false;
    NCParamBlock& block = *conn.read;
    MgErr err = conn.kind == kDatagram ? ReceiveDatagram(conn, block) : ReadSome(conn, block);
    if (err == kInProgressErr && isOver) {
        IgnoreForMain(conn.cookie);
        (void)ChangeNotify(NetLoopEvent, conn.cookie, kIgnoreRead);
        err = GiveUpReading(conn, block);
    } else if (err == kInProgressErr) {
        err = Watch(conn, conn.read);
        if (!err)
            return false;
    }
    EndOperation(conn.read, conn.kind == kDatagram ? kNCReadFrom : kNCRead, err);
    return err == kMemErr;
}

static void ContinueWrite(NConnInfo& conn)
{
    const bool isOver = IsOver(conn.write);
    if (!conn.write || !(std::exchange(conn.canWrite, false) || isOver))
        return;
    MgErr err = WriteSome(conn, *conn.write);
    if (err == kInProgressErr && isOver) {
        (void)ChangeNotify(NetLoopEvent, conn.cookie, kIgnoreWrite);
        err = kNetTimeoutErr;
    } else if (err == kInProgressErr) {
        err = Watch(conn, conn.write);
        if (!err)
            return;
    }
    if (err && conn.talk)
        conn.talk->next = {};  // drops the next message, because part of this one is missing
    EndOperation(conn.write, kNCWritten, err);
}

void HandleNetEvent(NConnInfo& conn)
{
    const uint32_t cookie = conn.cookie;
    conn.hasNews = false;
    if (conn.kind == kConnecting) {
        ContinueConnect(conn);
    } else if (conn.kind == kListener) {
        ContinueListening(conn);
    } else {
        const bool isLost = ContinueRead(conn);
        ContinueWrite(conn);
        if (isLost)
            CloseConn(cookie);
    }
    if (const NConnInfo* still = FindConn(cookie))
        (void)AskForNextTime(*still);
}
