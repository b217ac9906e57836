// Searches the objects below an open container.
#pragma once
#include "platform/OutsideApi.h"
#include "text/strings/LString.h"
#include "variables/objects/VariableCallbacks.h"

class DSTM;

extern "C" {

// Returns the addresses of all objects below the container that have this class or one derived from
// it. An empty name means "Variable". Returns 1 if the object isn't open, or is no container.
OUTSIDE_API MgErr fq_variable_dynamic_FindDescendants(uint32_t containerRef, LStrArrayHandle* addresses, const LStrHandle* classNameOrDefault);

}  // extern "C"

// For compiled code: finds the open objects below a container, and returns their refnums. The class
// is that of the refnum type. The pattern is matched with the part of the address that follows the
// container's. typeIndexOrAny selects one of the unit's types, or any if it is 0. Each field of
// rights is 0 if it doesn't matter, 1 if the right must be granted, or 2 if it must not be. Returns
// kBadObjRefErr if the container isn't open.
MgErr SharedVariableDynamicSearchCallback(const uint32_t* containerRef, const void* unused, OrNull<const DSTM*> typeMap,
                                          uint32_t typeIndexOrAny, OrNull<LStrHandle> pattern, uint32_t refnumTypeIndex,
                                          OrNull<const VariableAccessOptions*> rights, uint8_t*** refnums);
