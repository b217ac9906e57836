// Finds the type that compiled code refers to by an index into its unit's type map.
#pragma once
#include "types/core/DSTM.h"
#include "types/core/descriptors/StaticTD.h"

// Returns the null type if there is no map or the index is negative.
inline const TDR& TypeAt(OrNull<const DSTM*> map, int32_t indexOrNone)
{
    return map && indexOrNone >= 0 ? map->GetTME(uint32_t(indexOrNone)).GetTD() : GNullTD();
}
