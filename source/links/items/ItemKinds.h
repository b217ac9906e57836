// References to whatever is neither a unit nor belongs to its data space. The start registers their kinds, too.
#pragma once
#include "linker/saved/LinkRefKinds.h"

void RegisterItemLinkRefKinds();
