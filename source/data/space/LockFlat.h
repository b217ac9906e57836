// Converts data to the form that outside code receives: handles of arrays and strings are replaced by the addresses
// of their first elements.
#pragma once
#include "types/core/DSTM.h"

// Replaces the handles in datum by addresses, and appends the handles to `list`: a count, which must be 0 at first,
// followed by room for as many handles as CountDSHandlesDSTM counts. `copy`, unless null, receives the same data as
// datum. Paths, pictures, variants and objects are reported and remain unchanged.
void LockFlat(void* datum, OrNull<void*> copy, const DSTM* map, int32_t tmi, UHandle list);
// Restores the handles in the same order. The caller must first set the count in `list` to 0 again.
void UnlockUnflat(void* datum, OrNull<void*> copy, const DSTM* map, int32_t tmi, UHandle list);
// Counts the handles in datum, or those that every datum of the type has if datum is null. Returns 1 if there may be
// more, inside the elements of an array.
int32_t CountDSHandlesDSTM(const DSTM* map, int32_t tmi, OrNull<const void*> datum, int32_t* count);

// Copies an array if the source, the destination or both have a fixed size. Returns kArgErr for null, different
// dimensions, or a type that isn't an array, which is also reported.
MgErr CopyArrayFixedSizeDSTM(const DSTM* map, int32_t destinationArrayTmi, void* destination, int32_t sourceArrayTmi, const void* source);
