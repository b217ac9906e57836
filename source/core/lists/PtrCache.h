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
    static constexpr int32_t kChunkSlots = 128;
    struct Chunk {
        std::atomic<void*> slots[kChunkSlots];  // null: empty
        std::atomic<Chunk*> next;
    };

    bool Grow();
    void* TakeAny();     // null: there is none now
    void* WaitForElt();
    template <class Visit> bool AnySlot(Visit testSlot);

    int32_t m_count = 0;  // how many elements the last chunk has slots for
    ThMutex m_growth = nullptr;
    int32_t m_waiters = 0;
    ThEvent m_released = nullptr;
    Chunk m_first;
};

template <class T> class PtrCache : public PtrCacheImpl {
public:
    bool AddElt(T* element) { return PtrCacheImpl::AddElt(element); }
    bool ReleaseElt(T* element) { return PtrCacheImpl::ReleaseElt(element); }
    T* GetElt() { return static_cast<T*>(PtrCacheImpl::GetElt()); }
};
