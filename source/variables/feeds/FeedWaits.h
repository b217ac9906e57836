// How clumps wait for data feeds. To end a wait, take the program's block off the feed while you
// hold the lock, and queue the clump after you have released it.
#pragma once
#include "core/lists/CookieJar.h"
#include "core/threads/ThMutex.h"
#include "core/times/Clock.h"
#include "exec/systems/EContext.h"
#include "types/core/DSTM.h"

// The arguments of one node, in the data space of its program. The program's code fixes the layout.
// While an operation is in progress, the block belongs to the engine. timedOut and the last three
// may be null.
struct DiagramFLParamBlock {
    uint32_t reserved[2];
    uint32_t refnum;      // nodes with a URL store their refnum here between calls
    int32_t timeoutMs;
    int32_t waitForNew;
    uint32_t access;      // YRFLAccessModes
    void* data;           // the value to write, or the place for the value to read
    const DSTM* typeMap;  // typeMap and typeIndex give the type of data
    uint32_t typeIndex;
    MgErr result;
    uint8_t* timedOut;
    QElement* clump;    // set before the call; becomes null when the clump may continue
    ATime128* timeStamp;
    uint32_t* quality;
    uint32_t* status;
};
static_assert(sizeof(DiagramFLParamBlock) == 15 * 4);

// Holds the lock of all feeds. Call no function of a module's client during that time, because the
// module has its own locks and calls back while it holds them. Functions for the module's values
// may be called.
class FeedLock {
public:
    FeedLock() { Take(); }
    ~FeedLock() { Give(); }
    FeedLock(const FeedLock&) = delete;
    FeedLock& operator=(const FeedLock&) = delete;

    void Take();
    void Give();
    void WakeAfterwards(OrNull<QElement*> clump);  // the destructor queues the clump, unless it is null

private:
    QElement* m_woken = nullptr;
};
[[nodiscard]] MgErr InitFeedLock();
void DisposeFeedLock();

// The time-out of one operation. It also ends the operation when the program is stopped. Call all
// functions under the lock.
class FeedWait {
public:
    // Call on the clump's own thread, which later handles the time-out. Returns kElementResetErr if
    // the program is being stopped, or kMemErr.
    [[nodiscard]] MgErr Begin(uint32_t refnum, OrNull<QElement*> clump);
    void End();
    bool IsUnderWay() const { return m_cookie; }
    void SetTime(int32_t timeoutMsOrNoLimit);  // starts now; 0 and negative values mean no limit

    // These are for the procedure that handles the time-out.
    bool IsOf(uint32_t cookie) const { return m_cookie == cookie; }
    bool IsStopped() const { return m_clump && ::IsStopped(*m_clump); }
    bool GoesOn();  // returns true if the limit was moved and isn't reached yet

private:
    void Arm();

    uint32_t m_cookie = 0, m_occurrence = 0, m_handler = 0;
    QElement* m_clump = nullptr;
    bool m_hasLimit = false;
    uint32_t m_end = 0;
};
// Tells to which feed a time-out belongs. The procedure receives the cookie.
extern constinit CookieJar<uint32_t> gOccCookieJar;
void OccCallback(void* cookie);
