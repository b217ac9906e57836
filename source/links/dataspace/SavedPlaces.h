// Checks the places in a unit's data space that the unit's file names for the linker to write to. Every kind of
// reference from data spaces is checked here before it is made.
#pragma once
#include "linker/graph/KindNames.h"
#include "linker/saved/SaveInfo.h"

class LinkObj;

// Returns kCorruptErr if the linker would write over the program's own data, over what the engine keeps in the data
// space, or over a part of another place. A place may be named twice for the same refee.
[[nodiscard]] MgErr CheckPlaces(KindCode kind, const QualifiedName& refee, const GenericList<int32_t>& offsets, LinkObj* dataSpaceRefer);
