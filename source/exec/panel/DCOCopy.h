// Copies of single values of panel elements. The code generator names the routine in each element's entry, by the type.
// They take no lock: who calls them has the element to himself. After an error the destination has what it had.
#pragma once
#include "exec/dataspace/DSHeader.h"
#include "types/core/descriptors/TDR.h"

using DCOCopyRoutine = MgErr (*)(DSHeader*, const FPDCOInfoTableEntry*, const uint8_t* source, uint8_t* destination);

constexpr int32_t kDCOCopyRoutines = 17;
extern const DCOCopyRoutine gDCOCopyRoutines[kDCOCopyRoutines];

// Any type. The others are faster for theirs.
MgErr NormalKQDCOCopyProcCore(DSHeader* header, const FPDCOInfoTableEntry* element, const uint8_t* source, uint8_t* destination);

// Whether the routine of that number can copy such values: a file may name any.
// index: of a copy routine, as panel elements name it: from 0, below kDCOCopyRoutines. Damaged files have others, which name none.
bool FitsDCOCopyRoutine(int32_t index, const TDR& type);
// Null, reported: no such number. Compiled routines are left out for a header whose code isn't for this engine.
DCOCopyRoutine GetDCOCopyRoutine(int32_t index, OrNull<DSHeader*> header);
// By the element's own routine. kArgErr: it names none.
[[nodiscard]] MgErr CopyDCOValue(DSHeader* header, const FPDCOInfoTableEntry* element, const void* source, void* destination);
// The connected elements of a unit into the slots of a call. The first error ends it.
[[nodiscard]] MgErr CopyConnectorDCOs(DSHeader* header, KQParamTable* call);

// Whether the unit has code, and for this processor: else there is nothing to call in it.
bool HasCallableCode(const DSHeader* header);

TDR DCOValueType(const DSHeader* header, const FPDCOInfoTableEntry* element);
