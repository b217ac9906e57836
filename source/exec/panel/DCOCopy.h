// Routines that copy single values of panel elements. The code generator writes the number of a
// routine into each element's entry, according to its type. The routines take no lock, so the
// caller must make sure that no other thread uses the element. After an error the destination keeps
// its old value.
#pragma once
#include "exec/dataspace/DSHeader.h"
#include "types/core/descriptors/TDR.h"

using DCOCopyRoutine = MgErr (*)(DSHeader*, const FPDCOInfoTableEntry*, const uint8_t* source, uint8_t* destination);

constexpr int32_t kDCOCopyRoutines = 17, kSessionCopyProc = 16;
extern const DCOCopyRoutine gDCOCopyRoutines[kDCOCopyRoutines];

// Copies values of any type. The other routines are faster for the type that they are made for.
MgErr NormalKQDCOCopyProcCore(DSHeader* header, const FPDCOInfoTableEntry* element, const uint8_t* source, uint8_t* destination);

// Whether the routine of this number can copy values of the type. Accepts any number, since a
// damaged file may contain one that isn't below kDCOCopyRoutines.
bool FitsDCOCopyRoutine(int32_t index, const TDR& type);
// Returns null and reports an error if there is no such routine. Also returns null for compiled
// routines if the header's code isn't for this engine.
DCOCopyRoutine GetDCOCopyRoutine(int32_t index, OrNull<DSHeader*> header);
// Copies a value by the element's own routine. Returns kArgErr if the element names none.
[[nodiscard]] MgErr CopyDCOValue(DSHeader* header, const FPDCOInfoTableEntry* element, const void* source, void* destination);
// Copies the values of a unit's connected elements into the slots of a call. Stops at the first
// error.
[[nodiscard]] MgErr CopyConnectorDCOs(DSHeader* header, KQParamTable* call);

// Whether the unit has code for this processor. Without it, nothing in the unit can be called.
bool HasCallableCode(const DSHeader* header);

TDR DCOValueType(const DSHeader* header, const FPDCOInfoTableEntry* element);
