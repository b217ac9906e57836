// Finds units of which a host or a client only gives the name.
#pragma once
#include "components/Forward.h"
#include "core/MgErr.h"

class LinkIdentity;

// Sets the path at which the unit would be stored on this target. Returns kArgErr if its name would lead outside the folder for units.
[[nodiscard]] MgErr SetOnTargetPath(LinkIdentity* identityInOut);
