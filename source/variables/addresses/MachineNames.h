// Addresses may name a machine by an alias (net/MachineAliases.h). Any thread may ask.
#pragma once
#include "variables/addresses/URL.h"

namespace fq::variable {

// The address with the machine's own in place of its alias; a copy for any other machine. Null: the status has failed.
std::unique_ptr<URL> ResolveURLMachineAlias(const URL& url, JQStatus& status);

}  // namespace fq::variable
