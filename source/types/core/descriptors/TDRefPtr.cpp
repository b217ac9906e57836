#include "types/core/descriptors/TDRefPtr.h"
#include "core/ExportedInline.h"

constinit const TDImpPtr gNullImpPtr;
constinit const TDOMIdImpPtr gNullDAZuImpPtr;
constinit const TDNameImpPtr gNullNameImpPtr;
constinit const TDTypedefImpPtr gNullTypedefImpPtr;
constinit const TDEnumImpPtr gNullEnumImpPtr;
constinit const TDUnitsImpPtr gNullUnitsImpPtr;

uint32_t TDRefCountedHashedObj::GetHashValue() const { return HasHash() ? KeptHash() : ComputeAndKeepHash(); }

uint32_t TDRefCountedHashedObj::ComputeAndKeepHash() const
{
    const uint32_t hash = ComputeHashValue();
    m_hash.store(hash, std::memory_order_relaxed);
    m_hashValid.store(1, std::memory_order_release);
    return hash;
}

// External code calls this function by name, too.
[[gnu::used]] static const ExportedInline kExportedOfPointers[] = {TDRefPtrAssign};
