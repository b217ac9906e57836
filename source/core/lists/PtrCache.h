// Pool of prepared objects that threads take and give back without a lock.
#pragma once
#include "core/threads/ThEvent.h"
#include "core/threads/ThMutex.h"
#include <atomic>

class PtrCacheImpl {
public:
    PtrCacheImpl();  // throws JQExcept
    virtual ~PtrCacheImpl();  // the elements stay: their owner calls DisposeAllElts first
    PtrCacheImpl(const PtrCacheImpl&) = delete;
    PtrCacheImpl& operator=(const PtrCacheImpl&) = delete;

    bool AddElt(void* element);      // a new one: the pool grows. False: no memory, the caller keeps it
    bool ReleaseElt(void* element);  // one that was taken before
    void* GetElt();                  // null only when CacheExhausted gives up
    int32_t NumWaiters() const;
    void DisposeAllElts();           // those in the pool; nobody may use it meanwhile

protected:
    // The pool is empty: non-zero waits for a release, zero gives up.
    virtual int32_t CacheExhausted() { return 1; }
    virtual void DisposeElt(void* element) {}
    void WakeWaiters();              // they look again, and ask CacheExhausted again

private:
    using Slot = std::atomic<void*>;  // null: empty
    // Each further block has twice as many slots as the one before. They live as long as the pool.
    static constexpr uint32_t kFirstSlots = 128;
    static constexpr int32_t kBlocks = 20;

    Slot& SlotAt(int32_t index) const;
    bool Grow();
    bool Store(void* element);  // false: other threads have changed the slots meanwhile, or none is empty
    void* TakeAny();            // null: there is none now
    void* WaitForElt();

    // There is a slot for each element. The last ones are full, and the first ones empty, but for changes that threads made at the same
    // moment. So a search begins between the two, and takes the same time however many elements are in use.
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
};
