// Accesses registers and memory of instruments by calls of the VISA library. Widths are given as the type codes of unsigned numbers of
// 8 to 64 bits; with other codes the library isn't called. The functions ending in Ex take 64-bit offsets; null means 0. See
// VisaWindow.h for registers that are mapped into memory.
#pragma once
#include "instruments/visa/VisaLibrary.h"
#include "objects/RefObject.h"

extern "C" {

// `value` may be null: VisaOut then writes 0. After an error, VisaIn leaves it unchanged.
int32_t VisaInXX(RefObject* refnum, uint16_t space, uint32_t offset, OrNull<void*> value, OrNull<const DSTM*> map, int32_t typeIndex,
                 int32_t typeCode);
int32_t VisaInXXEx(RefObject* refnum, uint16_t space, OrNull<const uint64_t*> offset, OrNull<void*> value, OrNull<const DSTM*> map,
                   int32_t typeIndex, int32_t typeCode);
int32_t VisaOutXX(RefObject* refnum, uint16_t space, uint32_t offset, OrNull<const void*> value, OrNull<const DSTM*> map,
                  int32_t typeIndex, int32_t typeCode);
int32_t VisaOutXXEx(RefObject* refnum, uint16_t space, OrNull<const uint64_t*> offset, OrNull<const void*> value, OrNull<const DSTM*> map,
                    int32_t typeIndex, int32_t typeCode);

// Read or write many values at once. After a bus or I/O error the array keeps the values read so far; after other errors it is empty.
int32_t VisaMInXX(RefObject* refnum, uint16_t space, uint32_t offset, uint32_t count, OrNull<UHandle*> values, int32_t typeCode,
                  OrNull<const DSTM*> map, int32_t typeIndex);
int32_t VisaMInXXEx(RefObject* refnum, uint16_t space, OrNull<const uint64_t*> offset, uint32_t count, OrNull<UHandle*> values,
                    int32_t typeCode, OrNull<const DSTM*> map, int32_t typeIndex);
// arrayOrPlace is an array's handle or a pointer to one, because programs pass either.
int32_t VisaMOutXX(RefObject* refnum, uint16_t space, uint32_t offset, OrNull<void*> arrayOrPlace, int32_t typeCode,
                   OrNull<const DSTM*> map, int32_t typeIndex);
int32_t VisaMOutXXEx(RefObject* refnum, uint16_t space, OrNull<const uint64_t*> offset, OrNull<void*> arrayOrPlace, int32_t typeCode,
                     OrNull<const DSTM*> map, int32_t typeIndex);

int32_t VisaMove(RefObject* refnum, uint16_t fromSpace, uint32_t fromOffset, uint16_t fromElementSize, uint16_t toSpace,
                 uint32_t toOffset, uint16_t toElementSize, uint32_t count, OrNull<const DSTM*> map, int32_t typeIndex);
int32_t VisaMoveEx(RefObject* refnum, uint16_t fromSpace, OrNull<const uint64_t*> fromOffset, uint16_t fromElementSize,
                   uint16_t toSpace, OrNull<const uint64_t*> toOffset, uint16_t toElementSize, uint32_t count, OrNull<const DSTM*> map,
                   int32_t typeIndex);

// Memory of the instrument
int32_t VisaMemAlloc(RefObject* refnum, uint32_t size, uint32_t* offset, OrNull<const DSTM*> map, int32_t typeIndex);
int32_t VisaMemAllocEx(RefObject* refnum, uint32_t size, uint64_t* offset, OrNull<const DSTM*> map, int32_t typeIndex);
int32_t VisaMemFree(RefObject* refnum, uint32_t offset, OrNull<const DSTM*> map, int32_t typeIndex);
int32_t VisaMemFreeEx(RefObject* refnum, OrNull<const uint64_t*> offset, OrNull<const DSTM*> map, int32_t typeIndex);

}
