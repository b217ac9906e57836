// Walks through what is below an open container.
#pragma once
#include "platform/OutsideApi.h"
#include "text/strings/LString.h"
#include "variables/objects/VariableCallbacks.h"

class DSTM;

extern "C" {

// The addresses of all that is below and of that class, or one below it; an empty name means "Variable". 1: not open, or no
// container
OUTSIDE_API MgErr fq_variable_dynamic_FindDescendants(uint32_t containerRef, LStrArrayHandle* addresses, const LStrHandle* classNameOrDefault);

}  // extern "C"

// For compiled code: the refnums of those that are open by a name. The class is that of the refnum type, the pattern is matched
// with the address from the container on, and a type index of 0 means any type. Of the rights, 0: either, 1: granted, 2: not
// granted. kBadObjRefErr: not open
// typeIndexOrAny: which of the unit's types, or 0 for any.
MgErr SharedVariableDynamicSearchCallback(const uint32_t* containerRef, const void* unused, OrNull<const DSTM*> typeMap,
                                          uint32_t typeIndexOrAny, OrNull<LStrHandle> pattern, uint32_t refnumTypeIndex,
                                          OrNull<const VariableAccessOptions*> rights, uint8_t*** refnums);
