#include "net/MainWait.h"
#include "core/threads/Atomic.h"
#include "net/NConnInfo.h"
#include "net/SocketMonitor.h"
#include "platform/Sockets.h"
#include "platform/Tasks.h"
#include <algorithm>
#include <atomic>
#include <utility>
#include <vector>

namespace {

struct Stream {
    uint32_t conn;
    int32_t fd;
};

// Wakes the main loop when a byte is written to it. It is never closed, because another thread may be about to write.
class WakeChannel {
public:
    bool IsOpen() { return m_ends[0] >= 0 || !WakeUpChannelOpen(m_ends); }
    int32_t ReadEnd() const { return m_ends[0]; }
    void Drain() { WakeUpDrain(m_ends[0]); }
    void Wake() { WakeUp(m_ends[1]); }

private:
    int32_t m_ends[2] = {-1, -1};
};

}  // namespace

static constinit std::vector<Stream> gStreams;  // streams that wait to be read; guarded by gNCRights
static constinit bool gLeftToMonitor = true;    // true if the monitor watches the streams; changed only by the main thread
static constinit std::atomic<bool> gMainWaits = false;
static constinit WakeChannel gWakeChannel;
static constinit std::atomic<uint32_t> gTurns = 0;
// Used only by the main thread, and kept from one wait to the next: the streams that it watches, and the request to the system.
static constinit std::vector<Stream> gWatched;
static constinit std::vector<SocketWait> gWaits;
static constinit bool gHasPassed = false;  // the last wait didn't look at the streams

uint32_t NCMainTurn() { return LoadFirst(gMainWaits) ? 0 : 1 + LoadFirst(gTurns); }

static MgErr AskMonitor(NotifyOp op)
{
    MgErr err = kNoErr;
    for (const Stream& stream : gStreams)
        if (const MgErr askErr = ChangeNotify(NetLoopEvent, stream.conn, op); !err)
            err = askErr;
    return err;
}

MgErr WatchForMain(const NConnInfo& conn)
try {
    if (std::ranges::find(gStreams, conn.cookie, &Stream::conn) == gStreams.end())
        gStreams.push_back({conn.cookie, conn.sock->GetFd()});
    if (gLeftToMonitor)
        return ChangeNotify(NetLoopEvent, conn.cookie, kWatchRead);
    NCWakeMain();  // the current wait doesn't include this stream
    return kNoErr;
} catch (const std::bad_alloc&) {
    return kMemErr;
}

void IgnoreForMain(uint32_t conn)
{
    const auto stream = std::ranges::find(gStreams, conn, &Stream::conn);
    if (stream == gStreams.end())
        return;
    *stream = gStreams.back();
    gStreams.pop_back();
}

void NCLeaveToMonitor()
{
    ++gTurns;
    NCPutOffSeen();
    if (gLeftToMonitor)
        return;
    ThMutexHolder lock(gNCRights);
    gLeftToMonitor = !AskMonitor(kWatchRead);  // if memory is short, the next call tries again
}

static void TakeBackStreams()
{
    ThMutexHolder lock(gNCRights);
    if (std::exchange(gLeftToMonitor, false))
        (void)AskMonitor(kIgnoreRead);  // if this fails, the monitor wakes the loop once more than necessary
    gWatched = gStreams;
}

static void WaitFor(int32_t ms)
{
    gWaits.assign(1, {.fd = gWakeChannel.ReadEnd(), .read = true, .write = false});
    for (const Stream& stream : gWatched)
        gWaits.push_back({.fd = stream.fd, .read = true, .write = false});
    const int32_t ready = SocketsWait(gWaits, ms);
    gMainWaits = false;
    if (ready <= 0)
        return;
    if (gWaits[0].canRead)
        gWakeChannel.Drain();
    ThMutexHolder lock(gNCRights);
    for (size_t i = 0; i < gWatched.size(); i++)
        if (gWaits[i + 1].canRead || gWaits[i + 1].isBad)  // after an error, too: the next read returns it
            NoteSeen(gWatched[i].conn);
}

void NCWaitForMain(int32_t timeoutMs, bool (*hasWork)())
{
    ++gTurns;
    NCPutOffSeen();
    if (!gWakeChannel.IsOpen()) {
        taskDelay(timeoutMs);
        return;
    }
    gMainWaits = true;
    std::atomic_thread_fence(std::memory_order_seq_cst);
    try {
        TakeBackStreams();
        const bool isBusy = hasWork();
        // If there is work, only every second call looks at the streams, because that takes as long as many a piece of work.
        gHasPassed = isBusy && !gHasPassed;
        if (isBusy)
            timeoutMs = 0;
        if (!gHasPassed && (timeoutMs || !gWatched.empty()))
            WaitFor(timeoutMs);
    } catch (const std::bad_alloc&) {
        taskDelay(std::min(timeoutMs, 5));  // other threads may free memory meanwhile
    }
    gMainWaits = false;
}

void NCWakeMain()
{
    std::atomic_thread_fence(std::memory_order_seq_cst);
    if (gMainWaits.load(std::memory_order_relaxed) && gMainWaits.exchange(false))  // wakes the loop only once
        gWakeChannel.Wake();
}
