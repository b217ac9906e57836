// A pool of prepared objects, which threads take and return without a lock.
#pragma once
#include "core/threads/ThEvent.h"
#include "core/threads/ThMutex.h"
#include <atomic>

class PtrCacheImpl {
public:
    PtrCacheImpl();  // throws JQExcept
    virtual ~PtrCacheImpl();  // doesn't dispose of the elements: their owner calls DisposeAllElts first
    PtrCacheImpl(const PtrCacheImpl&) = delete;
    PtrCacheImpl& operator=(const PtrCacheImpl&) = delete;

    bool AddElt(void* element);      // adds a new element. Returns false if memory is exhausted; the caller then keeps the element
    bool ReleaseElt(void* element);  // returns an element from GetElt to the pool
    void* GetElt();                  // returns null only if CacheExhausted gives up
    void* TakeAny();                 // never waits: returns null if the pool is empty
    int32_t NumWaiters() const;
    void DisposeAllElts();           // disposes of the elements in the pool; no other thread may use the pool meanwhile

protected:
    // Called when the pool is empty. Return non-zero to wait for an element, or zero to give up.
    virtual int32_t CacheExhausted() { return 1; }
    virtual bool IsGivenUp() { return false; }  // asked again and again on the waiting thread. Once it returns true, CacheExhausted has to return 0
    virtual void DisposeElt(void* element) {}
    void WakeWaiters();              // makes all waiting threads search again, and call CacheExhausted again

private:
    using Slot = std::atomic<void*>;  // null: empty
    // Each block has twice as many slots as the previous one. Blocks are freed only with the pool.
    static constexpr uint32_t kFirstSlots = 128;
    static constexpr int32_t kBlocks = 20;

    Slot& SlotAt(int32_t index) const;
    bool Grow();
    bool Store(void* element);  // returns false if other threads changed the slots meanwhile, or no slot is empty
    void* WaitForElt();

    // There is one slot for each element. The last m_full slots are full and the ones before them empty, except for
    // slots that other threads are changing at this moment. Searches begin at the border, so their time doesn't
    // depend on the number of elements in use.
    std::atomic<int32_t> m_slots = 0, m_full = 0;
    ThMutex m_growth = nullptr;
    int32_t m_waiters = 0;
    ThEvent m_released = nullptr;
    Slot m_first[kFirstSlots] = {};
    std::atomic<Slot*> m_blocks[kBlocks] = {m_first};
};

template <class T> class PtrCache : public PtrCacheImpl {
public:
    bool AddElt(T* element) { return PtrCacheImpl::AddElt(element); }
    bool ReleaseElt(T* element) { return PtrCacheImpl::ReleaseElt(element); }
    T* GetElt() { return static_cast<T*>(PtrCacheImpl::GetElt()); }
    T* TakeAny() { return static_cast<T*>(PtrCacheImpl::TakeAny()); }
};
