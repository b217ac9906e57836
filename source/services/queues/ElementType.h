// The type of the elements of a queue or notifier, and the operations on them in the application context that owns it.
#pragma once
#include "core/memory/MemoryManager.h"
#include "types/core/descriptors/StaticTD.h"
#include <utility>

class ElementType {
public:
    ElementType(const TDR& td, OrNull<const JQContext*> context) : m_td(td), m_context(context), m_size(uint32_t(td.DataSize())) {}

    const TDR& Td() const { return m_td; }
    uint32_t Size() const { return m_size; }
    bool HoldsMemory() const { return m_td.GetTDImpPtr()->DataShape(kShapeHoldsHandles); }  // if false, copying needs no memory
    [[nodiscard]] MgErr Copy(const void* from, void* to) const { return m_td.CopyData(from, to, m_context, 0); }
    // Exchanges two elements, including ownership of the memory they hold.
    void Swap(void* a, void* b) const
    {
        if (m_size == sizeof(uint32_t))  // numbers, refnums, and all types that are a handle
            std::swap(*static_cast<uint32_t*>(a), *static_cast<uint32_t*>(b));
        else
            SwapBlock(a, b, m_size);
    }

private:
    TDR m_td;
    const JQContext* m_context;
    uint32_t m_size;
};
