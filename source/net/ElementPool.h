// Memory for small objects of one size that are made and deleted with every message. The pool grows by whole blocks,
// and keeps them while the engine runs.
#pragma once
#include "core/memory/AllocTracker.h"
#include "core/threads/ThMutex.h"
#include <cstddef>
#include <new>

template <size_t kSlotSize, size_t kSlotsPerBlock> class ElementPool {
public:
    [[nodiscard]] MgErr Init() { return m_mutex ? kNoErr : ThMutexCreate(&m_mutex, "ElementPool"); }  // call before several threads use it

    void* New()  // throws std::bad_alloc
    {
        const ThMutexHolder holder(m_mutex);
        if (!m_free)
            Grow();
        Slot* const slot = m_free;
        m_free = slot->next;
        ++m_used;
        return slot;
    }
    void Delete(void* element)
    {
        const ThMutexHolder holder(m_mutex);
        m_free = new (element) Slot{m_free};
        --m_used;
    }
    size_t Used() const { return m_used; }
    size_t Size() const { return m_size; }

private:
    union Slot {
        Slot* next;
        alignas(std::max_align_t) std::byte room[kSlotSize];
    };
    void Grow()
    {
        auto* const block = static_cast<Slot*>(TrackedMalloc(sizeof(Slot) * kSlotsPerBlock));
        if (!block)
            throw std::bad_alloc();
        for (size_t i = kSlotsPerBlock; i-- > 0;)
            m_free = new (block + i) Slot{m_free};
        m_size += kSlotsPerBlock;
    }

    ThMutex m_mutex = nullptr;
    Slot* m_free = nullptr;
    size_t m_size = 0, m_used = 0;
};
