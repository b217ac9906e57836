// The kinds of references that belong to units and their data spaces. They are registered at the start, before anything
// is loaded.
#pragma once
#include "linker/saved/LinkRefKinds.h"

std::span<const LinkRefKind> StandardLinkRefKinds();
