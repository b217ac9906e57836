// Addresses may contain an alias instead of a machine's name (net/MachineAliases.h). Any thread may
// call.
#pragma once
#include "variables/addresses/URL.h"

namespace fq::variable {

// Returns the address with the machine's real address instead of its alias. Without an alias the
// result is a copy. Returns null if the status has failed.
std::unique_ptr<URL> ResolveURLMachineAlias(const URL& url, JQStatus& status);

}  // namespace fq::variable
