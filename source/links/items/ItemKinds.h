// Registers the kinds of references to objects that are neither units nor data spaces. Call at the start.
#pragma once
#include "linker/saved/LinkRefKinds.h"

void RegisterItemLinkRefKinds();
