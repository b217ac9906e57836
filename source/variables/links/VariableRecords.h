// The kinds of references to shared variables that unit files contain.
#pragma once
#include "linker/saved/LinkRefKinds.h"

std::span<const LinkRefKind> VariableLinkRefKinds();
