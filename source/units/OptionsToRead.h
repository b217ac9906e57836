// How types and data in a unit's or class's file are read. Main thread.
#pragma once
#include "core/Types.h"
#include "types/core/variants/JQDataOptions.h"

class LinkIdentity;

// The version is the file's. Its packed library may have been renamed. Without a list, types stand there in full. Throws what opening
// that library met.
JQDataOptions OptionsToRead(const LinkIdentity& unit, uint32_t version, OrNull<TMTypeList*> types = nullptr);
