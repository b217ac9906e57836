// Clumps that wait for the same thing, in the order in which they came. Any thread may call anything here.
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
    ~SynchRec();  // wakes who still waits, as invalidated
    SynchRec(const SynchRec&) = delete;
    SynchRec& operator=(const SynchRec&) = delete;

    void AddWaiter(RelaunchData* record);  // nothing when it is listed. Throws std::bad_alloc
    int32_t WaiterCount() const { return m_count.load(std::memory_order_relaxed); }
    void SetAbandonValue(uint32_t refnum) { m_abandonValue = refnum; }  // the key of those whom the end of the list wakes

    // These wake in order up to the first waiter that takes more than a copy. 1: there was one. With the first he comes back for what he
    // waits for; if he is stopped before, his time-out routine is called all the same.
    int32_t WakeNext(uint32_t refnum) { return WaiterCount() ? LetNextIn(refnum) : 0; }
    // That one gets the element, and the element gets what lay there before; the others get copies. ownRefnum is the first of
    // the refnums that the waiter named, if it named several, else the one given. kCompletedErr: it was taken; 0: nobody takes it.
    // With any other error there was no memory for a copy: nobody gets anything, and all wait on.
    MgErr WakeNextWithData(const ElementType& type, void* datumInOut, uint32_t sequence, uint32_t ownRefnum, std::span<const uint32_t> refnums)
    {
        return WaiterCount() ? GiveToNext(type, datumInOut, sequence, ownRefnum, refnums) : kNoErr;
    }
    // With onlyMatching, those who wait through the refnum.
    void WakeAll(Bool32 hasGone, uint32_t refnum, bool onlyMatching);
    // 1: it was waiting, and is woken without what it waited for.
    int32_t TimeOutWaiter(uint32_t occurrence, uint32_t refnum);
    void RemoveWaiter(uint32_t occurrence);  // without waking it

private:
    using Copies = std::map<uint32_t, TempDatum>;  // by their waiter's occurrence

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
    template <class Fill> MgErr WakeUntilConsumed(Fill fillRecord, bool comesBack);  // fillRecord(RelaunchData*): its MgErr

    std::vector<Waiter> m_waiters;
    size_t m_first = 0;  // those before it have been woken
    std::atomic<int32_t> m_count = 0;  // of the others; read without the lock, since mostly nobody waits. Those who add and wake exclude each other
    ThMutex m_lock = nullptr;
    uint32_t m_abandonValue = 0;
};
