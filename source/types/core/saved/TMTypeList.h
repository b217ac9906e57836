// The descriptors of one saved object in their order. Data refer to a descriptor by its place here.
#pragma once
#include "core/Types.h"
#include "types/core/descriptors/TDRefPtr.h"
#include "core/MgErr.h"
#include <span>
#include <vector>

// Entries may be null. Places count from 0 in GetTD, and from 1 wherever a place is handed in or out
// otherwise. A list that found no memory at its start stays empty, and says so at every use: then
// results are 0, the null descriptor or kFailureErr.
class TMTypeList {
public:
    TMTypeList();
    TMTypeList(const TMTypeList& other);
    TMTypeList& operator=(const TMTypeList&) = delete;

    int32_t GetNumTypes() const;
    const TDImpPtr& GetTD(int32_t index) const;  // null's for a place outside the list
    std::span<const TDImpPtr> GetTypes() const;  // until the list changes
    [[nodiscard]] MgErr SetTD(int32_t number, const TDImpPtr& tdOrNone);  // kArgErr: no such place
    [[nodiscard]] MgErr Reserve(int32_t count);
    // Both put the descriptor at the end and store its position, unless that is null.
    [[nodiscard]] MgErr AddTD(const TDImpPtr& tdOrNone, OrNull<int32_t*> number = nullptr);
    const TDImpPtr& AppendTD(const TDImpPtr& tdOrNone, OrNull<int32_t*> number = nullptr);

private:
    MgErr Missing() const;

    std::vector<TDImpPtr> m_types;
    bool m_isMissing = false;
};
