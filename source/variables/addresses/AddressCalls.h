// Addresses for libraries and programs, which take them apart and put them together.
#pragma once
#include "platform/OutsideApi.h"
#include "text/strings/LString.h"
#include "variables/JQStatus.h"

namespace fq::variable::dynamic {

class IObject;

// Without keepHost this machine's own network address takes the place of its name, so that others understand the address.
void ObjectURLText(const IObject& object, LStrHandle* text, JQStatus& status, bool keepHost);

}  // namespace fq::variable::dynamic

extern "C" {

// The parts are decoded. A text that is no address changes nothing; after any other failure all parts are empty.
OUTSIDE_API void fq_variable_dynamic_SplitURL(const char* address, LStrHandle* scheme, LStrHandle* host, LStrHandle* port, LStrArrayHandle* path);
// Each part may be null, and is encoded. A port without a host is left out. Nothing is checked.
OUTSIDE_API void fq_variable_dynamic_JoinURL(OrNull<const char*> schemeOrNone, OrNull<const char*> hostOrNone, OrNull<const char*> portOrNone, OrNull<const LStrArrayHandle*> path,
                                             LStrHandle* address);
OUTSIDE_API LStrHandle fq_variable_dynamic_GetURL(uint32_t refnum, OrNull<const uint8_t*> keepHost);  // the caller's; empty for what isn't open

}  // extern "C"
