// A descriptor inside an OM id, which may be missing. A writable one is copied when it is stored or handed out.
#pragma once
#include "types/core/descriptors/TDR.h"

class TDHeldType {
public:
    TDHeldType() = default;
    explicit TDHeldType(const TDImpPtr& tdOrNone) : m_td(tdOrNone) {}

    const TDImpPtr& Imp() const { return m_td; }
    explicit operator bool() const { return m_td.IsValid(); }
    TDImpPtr Get() const { return !m_td || m_td->IsCheckedIn() ? m_td : m_td->CloneOrCheckOut(); }
    [[nodiscard]] MgErr Set(const TDImpPtr& td);  // kArgErr: null; kMemErr

    // Both throw std::bad_alloc: an OM id that lost its type would be another one.
    TDHeldType CloneOrCheckOut() const;
    TDHeldType CheckIn() const;
    int32_t Unephemeralize(bool onlyAsk);
    TDTraverseValue Traverse(TDTraverseProc visit, OrNull<void*> argument, TDShouldRecurseProc shouldRecurse);

    uint32_t Hash() const { return m_td ? m_td->GetHashValue() : 0; }
    bool IsSameAs(const TDHeldType& other) const { return m_td == other.m_td || (m_td && other.m_td && m_td->IsSameAs(*other.m_td)); }
    int32_t CompareForSorting(const TDHeldType& other) const;  // a missing one comes first

    // Into the writer's table of types, unless it is there; then the index.
    [[nodiscard]] MgErr FlattenForSaving(TDDataWriter* writer) const;
    [[nodiscard]] MgErr AddFlatSize(int32_t* sizeInOut, TDDataWriter* writer) const;

private:
    TDImpPtr m_td;
};
