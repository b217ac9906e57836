// How to read types and data in the file of a unit or class. Main thread.
#pragma once
#include "core/Types.h"
#include "types/core/variants/JQDataOptions.h"

class LinkIdentity;

// `version` is that of the file. The options name the unit's packed library if that was renamed. Without `types`, the
// file holds each type in full. Throws any error from opening the packed library.
JQDataOptions OptionsToRead(const LinkIdentity& unit, uint32_t version, OrNull<TMTypeList*> types = nullptr);
