#include "core/lists/PtrCache.h"
#include "core/threads/Atomic.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include <utility>
#include <new>

PtrCacheImpl::PtrCacheImpl()
{
    MgErr err = ThMutexCreate(&m_growth, "PtrCache");
    if (!err)
        err = ThEventCreate(&m_released, 0, 1);
    if (!err)
        return;
    ThMutexDestroy(m_growth);
    throw JQExcept(err, nullptr, _fileName_, __LINE__);
}

PtrCacheImpl::~PtrCacheImpl()
{
    ThEventDestroy(m_released);
    ThMutexDestroy(m_growth);
    for (Chunk* chunk = m_first.next; chunk;)
        delete std::exchange(chunk, chunk->next);
}

// Visits the slots in order until visit returns true, and tells whether it did. Chunks stay where they are
// as long as the pool lives, so this needs no lock.
template <class Visit> bool PtrCacheImpl::AnySlot(Visit testSlot)
{
    for (Chunk* chunk = &m_first; chunk; chunk = chunk->next)
        for (std::atomic<void*>& slot : chunk->slots)
            if (testSlot(slot))
                return true;
    return false;
}

bool PtrCacheImpl::Grow()
{
    ThMutexHolder lock(m_growth);
    if (m_count < kChunkSlots) {
        m_count++;
        return true;
    }
    Chunk* added = new (std::nothrow) Chunk;
    if (!added)
        return false;
    Chunk* last = &m_first;
    while (last->next)
        last = last->next;
    last->next = added;
    m_count = 1;
    return true;
}

bool PtrCacheImpl::AddElt(void* element) { return Grow() && ReleaseElt(element); }

bool PtrCacheImpl::ReleaseElt(void* element)
{
    std::atomic_thread_fence(std::memory_order_release);  // fences of their own: ordered operations take far longer here
    const bool stored = AnySlot([element](std::atomic<void*>& slot) {
        void* empty = nullptr;
        return !slot.load(std::memory_order_relaxed) && slot.compare_exchange_strong(empty, element, std::memory_order_relaxed);
    });
    std::atomic_thread_fence(std::memory_order_seq_cst);  // who waits has said so first, and looks then
    if (stored && __atomic_load_n(&m_waiters, __ATOMIC_RELAXED))
        ThEventSignal(m_released);
    return stored;
}

void* PtrCacheImpl::TakeAny()
{
    void* element = nullptr;
    const bool taken = AnySlot([&element](std::atomic<void*>& slot) {
        element = slot.load(std::memory_order_relaxed);
        return element && slot.compare_exchange_strong(element, nullptr, std::memory_order_relaxed);
    });
    std::atomic_thread_fence(std::memory_order_acquire);
    return taken ? element : nullptr;
}

void* PtrCacheImpl::GetElt()
{
    void* element = TakeAny();
    return element ? element : WaitForElt();
}

void* PtrCacheImpl::WaitForElt()
{
    void* element;
    AtomicIncrement(&m_waiters);
    std::atomic_thread_fence(std::memory_order_seq_cst);
    while (!(element = TakeAny()) && CacheExhausted())
        ThEventWait(m_released);
    // Two releases may have given one signal, and what made this one give up may hold for the others: pass it on.
    if (AtomicDecrement(&m_waiters))
        ThEventSignal(m_released);
    return element;
}

int32_t PtrCacheImpl::NumWaiters() const { return m_waiters; }

void PtrCacheImpl::WakeWaiters()
{
    if (AtomicIsNonZero(&m_waiters))
        ThEventSignal(m_released);
}

void PtrCacheImpl::DisposeAllElts()
{
    AnySlot([this](std::atomic<void*>& slot) {
        if (slot)
            DisposeElt(slot);
        return false;
    });
}
