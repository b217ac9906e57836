// The type that compiled code names by its place in the unit's type map.
#pragma once
#include "types/core/DSTM.h"
#include "types/core/descriptors/StaticTD.h"

// The null type for no map and for an index below 0.
inline const TDR& TypeAt(OrNull<const DSTM*> map, int32_t indexOrNone)
{
    return map && indexOrNone >= 0 ? map->GetTME(uint32_t(indexOrNone)).GetTD() : GNullTD();
}
