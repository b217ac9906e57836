// What files say about references to shared variables.
#pragma once
#include "linker/saved/LinkRefKinds.h"

std::span<const LinkRefKind> VariableLinkRefKinds();
