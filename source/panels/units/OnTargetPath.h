// Units of whom only the name is known, because a host or a client says it.
#pragma once
#include "components/Forward.h"
#include "core/MgErr.h"

class LinkIdentity;

// Where it would lie on this target. kArgErr: its name leads elsewhere.
[[nodiscard]] MgErr SetOnTargetPath(LinkIdentity* identityInOut);
