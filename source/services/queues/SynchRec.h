// A list of clumps that wait for the same thing, oldest first. Any thread may call everything here.
#pragma once
#include "data/space/TempDatum.h"
#include "services/queues/ElementType.h"
#include "services/queues/RelaunchData.h"
#include <atomic>
#include <map>
#include <span>
#include <vector>

class SynchRec {
public:
    SynchRec();   // throws JQExcept
    ~SynchRec();  // wakes all clumps that still wait, as invalidated
    SynchRec(const SynchRec&) = delete;
    SynchRec& operator=(const SynchRec&) = delete;

    void AddWaiter(RelaunchData* record);  // does nothing if the record is already listed. Throws std::bad_alloc
    int32_t WaiterCount() const { return m_count.load(std::memory_order_relaxed); }
    void SetAbandonValue(uint32_t refnum) { m_abandonValue = refnum; }  // the key given to clumps that the destructor wakes

    // WakeNext and WakeNextWithData wake clumps in order, up to and including the first that takes more than a copy.
    // WakeNext returns 1 if there was one. That clump runs again and fetches what it waits for; if it is stopped before, its
    // time-out routine is still called.
    int32_t WakeNext(uint32_t refnum) { return WaiterCount() ? LetNextIn(refnum) : 0; }
    // Passes an element to the waiting clumps. The first that takes more than a copy receives the element itself, and
    // `datumInOut` receives what its destination held before; the clumps before it receive copies. Each clump learns which
    // refnum ended its wait: the first of `refnums` that it named, or ownRefnum if it named none of them. Returns
    // kCompletedErr if the element was taken, and 0 if not. After any other error there was no memory for a copy: no clump
    // receives anything, and all continue to wait.
    MgErr WakeNextWithData(const ElementType& type, void* datumInOut, uint32_t sequence, uint32_t ownRefnum, std::span<const uint32_t> refnums)
    {
        return WaiterCount() ? GiveToNext(type, datumInOut, sequence, ownRefnum, refnums) : kNoErr;
    }
    // Wakes all clumps; with onlyMatching, only those that wait through this refnum.
    void WakeAll(Bool32 hasGone, uint32_t refnum, bool onlyMatching);
    // Wakes a clump whose time is up, without what it waited for. Returns 1 if it was waiting.
    int32_t TimeOutWaiter(uint32_t occurrence, uint32_t refnum);
    void RemoveWaiter(uint32_t occurrence);  // doesn't wake the clump

private:
    using Copies = std::map<uint32_t, TempDatum>;  // by the occurrence of the waiting clump

    int32_t LetNextIn(uint32_t refnum);
    MgErr CopyAhead(const ElementType& type, const void* datum, Copies* copies);
    MgErr GiveToNext(const ElementType& type, void* datumInOut, uint32_t sequence, uint32_t ownRefnum, std::span<const uint32_t> refnums);

    struct Waiter {
        uint32_t occurrence = 0;
        RelaunchData* record = nullptr;
    };
    using Iterator = std::vector<Waiter>::iterator;

    Iterator First() { return m_waiters.begin() + ptrdiff_t(m_first); }
    Iterator Find(uint32_t occurrence);
    void Erase(Iterator waiter);
    void Recount();
    template <class Fill> MgErr WakeUntilConsumed(Fill fillRecord, bool comesBack);  // fillRecord(RelaunchData*) returns an MgErr

    std::vector<Waiter> m_waiters;
    size_t m_first = 0;  // index of the first waiter not yet woken
    // Number of waiters from m_first on. Often 0, so it is read without the lock; callers make sure that no clump is added
    // while others are woken.
    std::atomic<int32_t> m_count = 0;
    ThMutex m_lock = nullptr;
    uint32_t m_abandonValue = 0;
};
