// The places in a unit's data space that the records of its file name: there the linker writes. All kinds of references of
// data spaces have them looked at here, before one is made.
#pragma once
#include "linker/graph/KindNames.h"
#include "linker/saved/SaveInfo.h"

class LinkObj;

// kCorruptErr: something would be written over the program's own data, over what the engine keeps there, or over a part of
// another place. One place may be named twice for the same refee.
[[nodiscard]] MgErr CheckPlaces(KindCode kind, const QualifiedName& refee, const GenericList<int32_t>& offsets, LinkObj* dataSpaceRefer);
