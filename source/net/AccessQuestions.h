// Whether a list lets somebody in who connects. Names take seconds to look up: threads of their own do that, and the main loop hears
// the answer later. Without names in the list it comes at once, inside the call. Main loop.
#pragma once
#include "core/Types.h"
#include <functional>

using AccessAnswer = std::function<void(bool isAllowed)>;
void AskAccessList(UHandle list, uint32_t ip, bool strict, AccessAnswer answer);
void AskWhetherHostMayConnect(uint32_t ip, AccessAnswer answer);  // by the setting for development hosts
