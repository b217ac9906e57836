// The descriptors of one saved object, in order. Data refer to a descriptor by its number in this list.
#pragma once
#include "core/Types.h"
#include "types/core/descriptors/TDRefPtr.h"
#include "core/MgErr.h"
#include <span>
#include <vector>

// Entries may be null. GetTD takes an index from 0; all other functions take and return numbers from 1. If a new list
// can't get memory, it stays empty and every call reports that: it returns 0, the null descriptor or kFailureErr.
class TMTypeList {
public:
    TMTypeList();
    TMTypeList(const TMTypeList& other);
    TMTypeList& operator=(const TMTypeList&) = delete;

    int32_t GetNumTypes() const;
    const TDImpPtr& GetTD(int32_t index) const;  // returns null if there is no such entry
    std::span<const TDImpPtr> GetTypes() const;  // valid until the list changes
    [[nodiscard]] MgErr SetTD(int32_t number, const TDImpPtr& tdOrNone);  // returns kArgErr if there is no such entry
    [[nodiscard]] MgErr Reserve(int32_t count);
    // Both add the descriptor at the end and store its number in *number. `number` may be null.
    [[nodiscard]] MgErr AddTD(const TDImpPtr& tdOrNone, OrNull<int32_t*> number = nullptr);
    const TDImpPtr& AppendTD(const TDImpPtr& tdOrNone, OrNull<int32_t*> number = nullptr);

private:
    MgErr Missing() const;

    std::vector<TDImpPtr> m_types;
    bool m_isMissing = false;
};
