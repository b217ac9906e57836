#include "core/lists/PtrCache.h"
#include "core/threads/Atomic.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include <bit>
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
    for (int32_t block = 1; block < kBlocks; block++)
        delete[] m_blocks[block];
}

static int32_t BlockOf(uint32_t place, uint32_t firstSlots) { return std::bit_width(place) - std::bit_width(firstSlots); }

PtrCacheImpl::Slot& PtrCacheImpl::SlotAt(int32_t index) const
{
    const uint32_t place = uint32_t(index) + kFirstSlots;
    const int32_t block = BlockOf(place, kFirstSlots);
    return m_blocks[block].load(std::memory_order_relaxed)[place - (kFirstSlots << block)];
}

bool PtrCacheImpl::Grow()
{
    const ThMutexHolder lock(m_growth);
    const int32_t block = BlockOf(uint32_t(m_slots) + kFirstSlots, kFirstSlots);
    if (block >= kBlocks)
        return false;
    if (!m_blocks[block])
        m_blocks[block] = new (std::nothrow) Slot[kFirstSlots << block]();
    if (!m_blocks[block])
        return false;
    m_slots++;
    return true;
}

bool PtrCacheImpl::AddElt(void* element) { return Grow() && ReleaseElt(element); }

bool PtrCacheImpl::Store(void* element)
{
    const int32_t slots = LoadFirst(m_slots);
    int32_t index = slots - m_full.load(std::memory_order_relaxed);
    for (int32_t tried = 0; tried < slots; tried++) {
        index = index > 0 && index <= slots ? index - 1 : slots - 1;
        Slot& slot = SlotAt(index);
        void* empty = nullptr;
        if (slot.load(std::memory_order_relaxed) || !slot.compare_exchange_strong(empty, element, std::memory_order_relaxed))
            continue;
        m_full.fetch_add(1, std::memory_order_relaxed);
        return true;
    }
    return false;
}

bool PtrCacheImpl::ReleaseElt(void* element)
{
    constexpr int32_t kTries = 1000;  // one try is enough unless many threads take and release elements at the same moment
    // Separate fences are used because ordered atomic operations take far longer on this processor.
    std::atomic_thread_fence(std::memory_order_release);
    bool isStored = false;
    for (int32_t i = 0; i < kTries && !isStored; i++)
        isStored = Store(element);
    std::atomic_thread_fence(std::memory_order_seq_cst);  // a waiting thread increments m_waiters before it looks for an element
    if (isStored && __atomic_load_n(&m_waiters, __ATOMIC_RELAXED))
        ThEventSignal(m_released);
    return isStored;
}

void* PtrCacheImpl::TakeAny()
{
    const int32_t slots = LoadFirst(m_slots), full = m_full.load(std::memory_order_relaxed);
    int32_t index = slots - full;
    for (int32_t tried = 0; full > 0 && tried < slots; tried++, index++) {
        index = index >= 0 && index < slots ? index : 0;
        Slot& slot = SlotAt(index);
        void* element = slot.load(std::memory_order_relaxed);
        if (!element || !slot.compare_exchange_strong(element, nullptr, std::memory_order_relaxed))
            continue;
        m_full.fetch_sub(1, std::memory_order_relaxed);
        std::atomic_thread_fence(std::memory_order_acquire);
        return element;
    }
    return nullptr;
}

void* PtrCacheImpl::GetElt()
{
    void* element = TakeAny();
    return element ? element : WaitForElt();
}

void* PtrCacheImpl::WaitForElt()
{
    constexpr int32_t kPatienceMs = 100;
    void* element;
    AtomicIncrement(&m_waiters);
    std::atomic_thread_fence(std::memory_order_seq_cst);
    while (!(element = TakeAny()) && CacheExhausted())
        while (ThEventWaitWithTimeout(m_released, kPatienceMs) && !IsGivenUp()) {
        }
    // Wakes the next waiting thread. Two releases may have caused only one signal, and if this thread stopped waiting without an
    // element, the others may have to stop as well.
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
    for (int32_t i = 0; i < m_slots; i++)
        if (void* const element = SlotAt(i))
            DisposeElt(element);
}
