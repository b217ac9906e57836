// An optional descriptor inside an OM id. A writable descriptor is copied when it is stored or returned.
#pragma once
#include "types/core/descriptors/TDR.h"

class TDHeldType {
public:
    TDHeldType() = default;
    explicit TDHeldType(const TDImpPtr& tdOrNone) : m_td(tdOrNone) {}

    const TDImpPtr& Imp() const { return m_td; }
    explicit operator bool() const { return m_td.IsValid(); }
    TDImpPtr Get() const { return !m_td || m_td->IsCheckedIn() ? m_td : m_td->CloneOrCheckOut(); }
    // Returns kArgErr if `td` is null, kMemErr if memory is short.
    [[nodiscard]] MgErr Set(const TDImpPtr& td);

    // Both throw std::bad_alloc, because an OM id without its type would be a different one.
    TDHeldType CloneOrCheckOut() const;
    TDHeldType CheckIn() const;
    int32_t Unephemeralize(bool onlyAsk);
    TDTraverseValue Traverse(TDTraverseProc visit, OrNull<void*> argument, TDShouldRecurseProc shouldRecurse);

    uint32_t Hash() const { return m_td ? m_td->GetHashValue() : 0; }
    bool IsSameAs(const TDHeldType& other) const { return m_td == other.m_td || (m_td && other.m_td && m_td->IsSameAs(*other.m_td)); }
    int32_t CompareForSorting(const TDHeldType& other) const;  // a missing type comes first

    // Saving: FlattenForSaving adds the type to the writer's table of types if it isn't there yet; AddFlatSize adds
    // the size of its index.
    [[nodiscard]] MgErr FlattenForSaving(TDDataWriter* writer) const;
    [[nodiscard]] MgErr AddFlatSize(int32_t* sizeInOut, TDDataWriter* writer) const;

private:
    TDImpPtr m_td;
};
