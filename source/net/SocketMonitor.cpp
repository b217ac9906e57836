/*
 * Runs one thread that waits for many sockets and calls a procedure when a socket is ready or its
 * time has come. Other threads don't touch the watched entries: they queue requests under a mutex
 * and wake the thread through a channel, and it applies them between two waits. Each report is
 * given once, so a procedure that wants more must ask again with ChangeNotify or NotifyAt.
 * InitNotify has to come before any request.
 */
#include "net/SocketMonitor.h"
#include "config/Settings.h"
#include "core/DebugStream.h"
#include "core/threads/ThEvent.h"
#include "core/threads/ThMutex.h"
#include "core/threads/ThThread.h"
#include "core/times/Clock.h"
#include "platform/Sockets.h"
#include <algorithm>
#include <atomic>
#include <cerrno>
#include <cstring>
#include <optional>
#include <vector>

namespace {

// Identifies an entry in later requests; the descriptor isn't part of it. If two entries had the
// same pair, requests would reach only the first.
struct Name {
    NotifyProc proc;
    uint32_t arg;
    friend bool operator==(const Name&, const Name&) = default;
};

struct Watched {
    Name name;
    std::optional<uint32_t> time;
};

enum class RequestKind { kStart, kStop, kChange, kTime };
struct WatchRequest {
    RequestKind kind;
    Name name;
    uint32_t value;  // a descriptor, an operation or a time
};

class Monitor {
public:
    MgErr Start();
    void Stop();
    MgErr Ask(const char* who, const WatchRequest& request);

private:
    static int32_t Run(void* self);
    void WaitOnce();
    void Report();
    void Apply();
    void Apply(const WatchRequest& request);
    void Change(size_t at, NotifyOp op);
    int32_t MsToNextTime() const;
    bool IsToStop(const Name& name) const;
    void ReportBad(int32_t systemError);

    // Used only by the monitor's thread. The first entry is the channel that wakes it.
    std::vector<Watched> m_watched;
    // Runs parallel to m_watched: the same index means the same socket, so entries are added and
    // erased in both.
    std::vector<SocketWait> m_waits;

    ThMutex m_requestRights = nullptr;
    // Has room reserved for the next requests: if one were lost, a listener would never accept clients again.
    std::vector<WatchRequest> m_requests;
    std::vector<WatchRequest> m_taken;     // used only by the monitor's thread; has as much room
    // Starts minus stops among the accepted requests; it determines how much room is reserved.
    size_t m_started = 0;
    int32_t m_wakeUp[2] = {-1, -1};
    ThThread m_thread = nullptr;
    std::atomic<bool> m_running{false}, m_exited{false};
};

constinit Monitor gMonitor;

MgErr Monitor::Start()
{
    if (ThMutexCreate(&m_requestRights, "Net Xfer"))
        return kMemErr;
    if (WakeUpChannelOpen(m_wakeUp)) {
        // Saved at once, because the calls that follow could overwrite it.
        const int32_t systemError = SocketError();
        DBG_REPORT(kDPrintf, "InitNotify: pipe: err = " << systemError << ", " << strerror(systemError));
        m_wakeUp[0] = m_wakeUp[1] = -1;
        Stop();
        return kMemErr;
    }
    // Entry 0 has an empty name and stands for the wake-up channel, which is why the loops over
    // sockets begin at 1.
    m_watched.push_back({});
    m_waits.push_back({.fd = m_wakeUp[0], .read = true, .write = false});
    // Set before the thread exists, or its loop could end at once.
    m_running = true;
    m_exited = false;
    const MgErr err = ThThreadCreate(&m_thread, Run, this, "Quormex Socket Monitor Thread");
    if (err)
        Stop();
    return err;
}

void Monitor::Stop()
{
    if (m_thread) {
        DBG_REPORT(kDPrintf, "Shutting down net loop thread");
        // Cleared before the wake-up, so that the thread finds it false when its wait returns.
        m_running = false;
        WakeUp(m_wakeUp[1]);
        // Waits for the thread in 5000 steps of at least 1 ms, then goes on without it.
        for (int32_t ms = 0; !m_exited && ms < 5000; ++ms)
            ThSleep(1);
        if (!m_exited)
            DBG_REPORT(kDWarn, "Event loop not responding, continuing...");
        ThThreadDestroy(m_thread);
        m_thread = nullptr;
    }
    // Closed only after the wait for the thread, which uses the channel. Ends of -1 were never
    // opened, as after a failed Start.
    for (int32_t& end : m_wakeUp) {
        if (end >= 0)
            SocketClose(end);
        end = -1;
    }
    ThMutexDestroy(m_requestRights);
    m_requestRights = nullptr;
    m_requests.clear();
    m_taken.clear();
    m_started = 0;
    m_watched.clear();
    m_waits.clear();
}

MgErr Monitor::Ask(const char* who, const WatchRequest& request)
{
    constexpr size_t kMostRequests = 6;  // most requests that a connection can make before the thread takes them
    ThMutexHolder lock(m_requestRights);
    try {
        // Memory is obtained when a socket is added, where failure can still be handled. With 2
        // sockets started, the third reserves room for (2 + 1) * 6 = 18 requests, so later changes
        // and stops needn't allocate.
        if (request.kind == RequestKind::kStart)
            m_requests.reserve(std::max(m_requests.capacity(), (m_started + 1) * kMostRequests));
        m_requests.push_back(request);
        m_started += request.kind == RequestKind::kStart;
        m_started -= request.kind == RequestKind::kStop;
    } catch (const std::bad_alloc&) {
        DBG_REPORT(kDPrintf, who << "Xfer buffer full");
        return kFailureErr;
    }
    // Only the first request in an empty queue wakes the thread; the others are taken along with
    // it. The lock is still held, so the thread can't empty the queue in between.
    if (m_requests.size() == 1)
        WakeUp(m_wakeUp[1]);
    return kNoErr;
}

int32_t Monitor::Run(void* self)
{
    auto* monitor = static_cast<Monitor*>(self);
    (void)ThThreadSetPriority(ThThreadGetCurrent(), kThVeryHigh);
    while (monitor->m_running) {
        try {
            monitor->WaitOnce();
        } catch (const std::bad_alloc&) {
            ThSleep(10);  // other threads may free memory meanwhile
            // The failed pass may have drained the channel while its requests are still queued, so
            // the thread wakes itself to try again.
            WakeUp(monitor->m_wakeUp[1]);
        }
    }
    monitor->m_exited = true;
    return 0;
}

int32_t Monitor::MsToNextTime() const
{
    int32_t least = -1;
    const uint32_t now = MilliSecs();
    for (const Watched& one : m_watched) {
        if (one.time) {
            // The signed difference survives a wrap of the clock: from 0xFFFFFFF0 to 0x10 it is 32
            // ms. Times already past give 0, and -1 is returned if no time is set.
            const int32_t left = std::max(0, int32_t(*one.time - now));
            least = least < 0 ? left : std::min(least, left);
        }
    }
    return least;
}

void Monitor::WaitOnce()
{
    const int32_t ready = SocketsWait(m_waits, MsToNextTime());
    // After Stop has cleared the flag, no procedure is called any more.
    if (!m_running)
        return;
    // A wait interrupted by a signal is no failure and is simply repeated.
    const bool hasFailed = ready < 0 && SocketError() != EINTR;
    if (hasFailed)
        ReportBad(SocketError());
    const bool isAsked = m_waits[0].canRead;
    if (ready >= 0)
        Report();
    if (isAsked || hasFailed) {  // after a failure, too: the socket that caused it may be closed by now, and its request waiting
        // Drained before the requests are taken. In the reverse order, a wake-up sent in between
        // would be swallowed and its request left waiting.
        WakeUpDrain(m_wakeUp[0]);
        Apply();
    }
}

void Monitor::ReportBad(int32_t systemError)
{
    DBG_REPORT(kDPrintf, "NetLoop: select: sysErr = " << systemError << ", \"" << strerror(systemError) << "\", "
                                                      << int32_t(m_watched.size()) << " active fds:");
    // Keeps an error that persists from making the thread spin.
    ThSleep(10);
}

// Returns whether a request to stop watching is waiting: sockets are closed while the thread still waits for them.
bool Monitor::IsToStop(const Name& name) const
{
    const ThMutexHolder lock(m_requestRights);
    return std::ranges::any_of(m_requests, [&](const WatchRequest& request) { return request.kind == RequestKind::kStop && request.name == name; });
}

// Reports sockets that are ready, and stops waiting for what was reported.
void Monitor::Report()
{
    const uint32_t now = MilliSecs();
    for (size_t i = 1; i < m_watched.size(); ++i) {
        Watched& watched = m_watched[i];
        SocketWait& wait = m_waits[i];
        if (wait.isBad) {
            if (!IsToStop(watched.name))
                DBG_REPORT(kDPrintf, "\t  fd = " << wait.fd << ", arg = " << watched.name.arg << "[bad]");
            // A bad socket is no longer waited for, but its entry stays until a stop request
            // removes it.
            wait.read = wait.write = wait.isBad = false;
            continue;
        }
        auto events = NotifyEvents(wait.canRead * uint32_t(kCanRead) | wait.canWrite * uint32_t(kCanWrite));
        // A direction that was reported is switched off, or a socket that stays ready would end
        // every wait at once. If only reading is possible, waiting to write goes on.
        wait.read &= !wait.canRead;
        wait.write &= !wait.canWrite;
        wait.canRead = wait.canWrite = false;
        // Also correct across a wrap of the clock: 5 minus 0xFFFFFFFB is 10, so the time has come.
        if (watched.time && int32_t(now - *watched.time) >= 0) {
            watched.time.reset();
            events |= kTimeHasCome;
        }
        // Called without the mutex, so the procedure may make requests itself. They are only
        // queued, and the entries don't move during this loop.
        if (events)
            watched.name.proc(watched.name.arg, events);
    }
}

void Monitor::Apply()
{
    {
        ThMutexHolder lock(m_requestRights);
        // Reserved before any request is applied, because a failure in between would affect the whole batch.
        m_watched.reserve(m_watched.size() + m_requests.size());
        m_waits.reserve(m_watched.capacity());
        // After the swap this vector becomes the queue, so it must have the room that Ask has
        // reserved.
        m_taken.reserve(m_requests.capacity());
        m_taken.swap(m_requests);
    }
    for (const WatchRequest& request : m_taken)
        Apply(request);
    m_taken.clear();
}

void Monitor::Apply(const WatchRequest& request)
{
    // A new socket waits for nothing until a change request turns on reading or writing.
    if (request.kind == RequestKind::kStart) {
        m_watched.push_back({request.name, {}});
        m_waits.push_back({.fd = int32_t(request.value), .read = false, .write = false});
        return;
    }
    const auto found = std::find_if(m_watched.begin() + 1, m_watched.end(), [&](const Watched& one) { return one.name == request.name; });
    if (found == m_watched.end()) {
        DBG_REPORT(kDPrintf, "AdjustNotifyList: " << (request.kind == RequestKind::kStop ? "delete" : "change") << " without matching event");
        return;
    }
    // Computed before erasing, which invalidates the iterator.
    const size_t at = found - m_watched.begin();
    if (request.kind == RequestKind::kStop) {
        m_watched.erase(found);
        m_waits.erase(m_waits.begin() + at);
    } else if (request.kind == RequestKind::kTime) {
        // An entry has a single time, so a new one replaces the old.
        found->time = request.value;
    } else {
        Change(at, NotifyOp(request.value));
    }
}

void Monitor::Change(size_t at, NotifyOp op)
{
    // Picks the direction first, then its state: kIgnoreRead selects reading and sets it to false.
    bool& watch = op == kWatchRead || op == kIgnoreRead ? m_waits[at].read : m_waits[at].write;
    watch = op == kWatchRead || op == kWatchWrite;
}

}  // namespace

MgErr InitNotify() { return gMonitor.Start(); }
void StopNotifyThread() { gMonitor.Stop(); }
MgErr StartNotify(int32_t fd, NotifyProc proc, uint32_t refcon)
{
    return gMonitor.Ask("StartNotify: ", {RequestKind::kStart, {proc, refcon}, uint32_t(fd)});
}
MgErr StopNotify(NotifyProc proc, uint32_t refcon) { return gMonitor.Ask("StopNotify:  ", {RequestKind::kStop, {proc, refcon}, 0}); }
MgErr ChangeNotify(NotifyProc proc, uint32_t refcon, NotifyOp op)
{
    return gMonitor.Ask("ChangeNotify:\t ", {RequestKind::kChange, {proc, refcon}, uint32_t(op)});
}
MgErr NotifyAt(NotifyProc proc, uint32_t refcon, ClockTime time)
{
    return gMonitor.Ask("NotifyAt: ", {RequestKind::kTime, {proc, refcon}, time});
}

int32_t NCAccurateTimerSetting()
{
    return ReadSetting("accurateTimer") != 0;
}
