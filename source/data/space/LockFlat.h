// Data as outside code receives them: instead of the handles of arrays and strings, addresses of their first elements.
#pragma once
#include "types/core/DSTM.h"

// Handles behind their count, which begins with 0. There is room for as many as CountDSHandlesDSTM says.
using LockedHandles = UHandle;

// The handles go to a list, whose first word counts them; it has room for as many as CountDSHandlesDSTM says. Copy, unless
// null, becomes the same as the datum. Paths, pictures, variants and objects are reported and stay.
void LockFlat(void* datum, OrNull<void*> copy, const DSTM* map, int32_t tmi, LockedHandles list);
// Takes them back in the same order. The caller has set the first word to 0 again.
void UnlockUnflat(void* datum, OrNull<void*> copy, const DSTM* map, int32_t tmi, LockedHandles list);
// Without a datum, the handles that each one has. 1: there may be more, inside the elements of an array.
int32_t CountDSHandlesDSTM(const DSTM* map, int32_t tmi, OrNull<const void*> datum, int32_t* count);

// Between arrays of which one or both have a fixed size. kArgErr: what is no array, reported; other dimensions; null.
MgErr CopyArrayFixedSizeDSTM(const DSTM* map, int32_t destinationArrayTmi, void* destination, int32_t sourceArrayTmi, const void* source);
