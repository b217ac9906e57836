// A value's flattened bytes, read as a value of another type.
#pragma once
#include "components/Forward.h"
#include "data/space/FlatString.h"
#include "types/core/DSTM.h"

// Source is the handle of a string or an array, or the address of any other datum; null gives an empty destination.
// What the bytes do not fill is zero, and bytes that are left over are dropped. Flags: kUseOldFlatData. kFailureErr:
// instances of classes, views and arrays of fixed size have no such bytes; kArgErr: elements that the bytes do not give.
MgErr TypeCast(const DSTM* map, int32_t sourceTmi, int32_t destinationTmi, OrNull<const void*> handleOrDatum, void* destination, int32_t flags,
               OrNull<Gexon*> caller);
