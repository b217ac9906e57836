// How clumps wait for data feeds. Whoever ends a wait takes the program's block off the feed under the lock, and queues the
// clump's element when the lock is free again.
#pragma once
#include "core/lists/CookieJar.h"
#include "core/threads/ThMutex.h"
#include "core/times/Clock.h"
#include "exec/systems/EContext.h"
#include "types/core/DSTM.h"

// Each node of a program has one in its data space, laid out by the program's code. While an operation is in progress, it is the
// engine's; the last three and timedOut may be null.
struct DiagramFLParamBlock {
    uint32_t reserved[2];
    uint32_t refnum;      // nodes with a URL keep theirs here between calls
    int32_t timeoutMs;
    int32_t waitForNew;
    uint32_t access;      // YRFLAccessModes
    void* data;           // read or written
    const DSTM* typeMap;  // what it is
    uint32_t typeIndex;
    MgErr result;
    uint8_t* timedOut;
    QElement* clump;    // stored before the call; null once the clump may go on
    ATime128* timeStamp;
    uint32_t* quality;
    uint32_t* status;
};
static_assert(sizeof(DiagramFLParamBlock) == 15 * 4);

// Holds the lock of all feeds. No routine of a client is called meanwhile: the module has locks of its own, and calls back under
// them. Values of the module may be used.
class FeedLock {
public:
    FeedLock() { Take(); }
    ~FeedLock() { Give(); }
    FeedLock(const FeedLock&) = delete;
    FeedLock& operator=(const FeedLock&) = delete;

    void Take();
    void Give();
    void WakeAfterwards(OrNull<QElement*> clump);  // null: nobody

private:
    QElement* m_woken = nullptr;
};
[[nodiscard]] MgErr InitFeedLock();
void DisposeFeedLock();

// The time-out of one operation, which also ends when its program is stopped. All of it is called under the lock.
class FeedWait {
public:
    // On the clump's own thread, which serves the time-out later on. kElementResetErr: the program is being stopped. kMemErr
    [[nodiscard]] MgErr Begin(uint32_t refnum, OrNull<QElement*> clump);
    void End();
    bool IsUnderWay() const { return m_cookie; }
    void SetTime(int32_t timeoutMsOrNoLimit);  // from now; 0 and less: no limit

    // For the procedure of the time-out.
    bool IsOf(uint32_t cookie) const { return m_cookie == cookie; }
    bool IsStopped() const { return m_clump && ::IsStopped(*m_clump); }
    bool GoesOn();  // the time had been moved, and there is some left

private:
    void Arm();

    uint32_t m_cookie = 0, m_occurrence = 0, m_handler = 0;
    QElement* m_clump = nullptr;
    bool m_hasLimit = false;
    uint32_t m_end = 0;
};
// Tells which feed a time-out is for; the procedure gets the cookie.
extern constinit CookieJar<uint32_t> gOccCookieJar;
void OccCallback(void* cookie);
