// Functions with which libraries and programs split and join addresses.
#pragma once
#include "platform/OutsideApi.h"
#include "text/strings/LString.h"
#include "variables/JQStatus.h"

namespace fq::variable::dynamic {

class IObject;

// Writes the address of an object. Unless keepHost is set, this machine's name is replaced by its
// network address, so that other machines can use the result.
void ObjectURLText(const IObject& object, LStrHandle* text, JQStatus& status, bool keepHost);

}  // namespace fq::variable::dynamic

extern "C" {

// The parts are decoded. If the text is no address, nothing changes; after any other failure all
// parts are empty.
OUTSIDE_API void fq_variable_dynamic_SplitURL(const char* address, LStrHandle* scheme, LStrHandle* host, LStrHandle* port, LStrArrayHandle* path);
// Joins and encodes the parts, each of which may be null. A port without a host is left out.
// Nothing is checked.
OUTSIDE_API void fq_variable_dynamic_JoinURL(OrNull<const char*> schemeOrNone, OrNull<const char*> hostOrNone, OrNull<const char*> portOrNone, OrNull<const LStrArrayHandle*> path,
                                             LStrHandle* address);
// Returns the object's address, which the caller owns. It is empty if the object isn't open.
OUTSIDE_API LStrHandle fq_variable_dynamic_GetURL(uint32_t refnum, OrNull<const uint8_t*> keepHost);

}  // extern "C"
