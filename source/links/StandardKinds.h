// The kinds of references that belong to units and to their data spaces. The start registers them, before the first load.
#pragma once
#include "linker/saved/LinkRefKinds.h"

std::span<const LinkRefKind> StandardLinkRefKinds();
