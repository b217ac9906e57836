// Registers and memory of instruments, by calls of the VISA library. Widths are the type codes of unsigned numbers of 8 to 64
// bits; others call nothing. Offsets of the second form of each routine have 64 bits, and null is 0. See VisaWindow.h for
// registers that are mapped into the memory.
#pragma once
#include "objects/RefObject.h"

extern "C" {

// value may be null: then 0 is written. An error leaves it.
int32_t VisaInXX(RefObject* refnum, uint16_t space, uint32_t offset, void* value, const DSTM* map, int32_t index, int32_t width);
int32_t VisaInXXEx(RefObject* refnum, uint16_t space, OrNull<const uint64_t*> offset, void* value, const DSTM* map, int32_t index, int32_t width);
int32_t VisaOutXX(RefObject* refnum, uint16_t space, uint32_t offset, const void* value, const DSTM* map, int32_t index, int32_t width);
int32_t VisaOutXXEx(RefObject* refnum, uint16_t space, OrNull<const uint64_t*> offset, const void* value, const DSTM* map, int32_t index,
    int32_t width);

// Many at once. What was read before a bus or I/O error stays in the array, which is empty after others.
int32_t VisaMInXX(RefObject* refnum, uint16_t space, uint32_t offset, uint32_t length, UHandle* values, int32_t width, const DSTM* map, int32_t index);
int32_t VisaMInXXEx(RefObject* refnum, uint16_t space, OrNull<const uint64_t*> offset, uint32_t length, UHandle* values, int32_t width,
    const DSTM* map,
                    int32_t index);
// values is an array's handle, or the place of one: programs give either.
int32_t VisaMOutXX(RefObject* refnum, uint16_t space, uint32_t offset, void* values, int32_t width, const DSTM* map, int32_t index);
int32_t VisaMOutXXEx(RefObject* refnum, uint16_t space, OrNull<const uint64_t*> offset, void* values, int32_t width, const DSTM* map, int32_t index);

int32_t VisaMove(RefObject* refnum, uint16_t fromSpace, uint32_t fromOffset, uint16_t fromWidth, uint16_t toSpace, uint32_t toOffset, uint16_t toWidth,
                 uint32_t length, const DSTM* map, int32_t index);
int32_t VisaMoveEx(RefObject* refnum, uint16_t fromSpace, OrNull<const uint64_t*> fromOffset, uint16_t fromWidth, uint16_t toSpace,
    OrNull<const uint64_t*> toOffset,
                   uint16_t toWidth, uint32_t length, const DSTM* map, int32_t index);

// Memory of the instrument
int32_t VisaMemAlloc(RefObject* refnum, uint32_t size, uint32_t* offset, const DSTM* map, int32_t index);
int32_t VisaMemAllocEx(RefObject* refnum, uint32_t size, uint64_t* offset, const DSTM* map, int32_t index);
int32_t VisaMemFree(RefObject* refnum, uint32_t offset, const DSTM* map, int32_t index);
int32_t VisaMemFreeEx(RefObject* refnum, OrNull<const uint64_t*> offset, const DSTM* map, int32_t index);

}
