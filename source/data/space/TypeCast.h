// Reads the flattened bytes of a value as a value of another type.
#pragma once
#include "components/Forward.h"
#include "data/space/FlatString.h"
#include "types/core/DSTM.h"

// handleOrDatum is the handle of a string or an array, or the address of any other datum; null gives an empty
// destination. Missing bytes count as zero, and extra bytes are ignored. The only flag is kUseOldFlatData. Returns
// kFailureErr for class instances, views and arrays of fixed size, which can't be cast, and kArgErr if the bytes
// don't fill the elements that they declare.
MgErr TypeCast(const DSTM* map, int32_t sourceTmi, int32_t destinationTmi, OrNull<const void*> handleOrDatum, void* destination, int32_t flags,
               OrNull<Gexon*> caller);
