// Buffers in which compiled code hands strings and arrays to functions of outside libraries. Such a function knows integers of
// 32 bits where a program has some of 64, and may write too much: bytes behind the buffer tell.
#pragma once
#include "core/Flags.h"
#include "core/Types.h"

enum ExtFuncParamKind : int32_t {
    kParamI64 = 4, kParamU64 = 8,
    kParamCStr = 52, kParamPStr = 53,
    kParamArrayData = 64, kParamArrayHandle = 65, kParamArrayInterface = 131,  // their elements of 64 bits may be handed over as 32
};
enum ExtFuncParamFlags : int32_t {
    kParamPlain = 0,
    kParamGuard = 1,
    kParamNarrow = 2,    // elements of 64 bits are handed over as 32
    kParamReturned = 4,  // after the call: they are widened again
    kParamSigned = 8,
};
FLAGS(ExtFuncParamFlags)

// Sources are handles of counted data; a target is the address of a handle, which is made or resized. headerBytes lie before the
// first element. kMemErr; also what no memory would hold.

// Before the call minCountOrDimensions is how many elements there are at least. After it: of an array with so many dimensions, or of one number at target.
MgErr ExtFuncParamSizeWrapper(OrNull<UHandle> source, void* target, int32_t minCountOrDimensions, int32_t headerSize, int32_t elemSize,
                              ExtFuncParamKind kind, ExtFuncParamFlags flags);  // target: a UHandle*; after the call also a number's place
MgErr ExtFuncParamSrcGuardWrapper(OrNull<UHandle> source, UHandle* target, int32_t dimCount, int32_t headerSize, int32_t elemSize,
                                  ExtFuncParamKind kind, ExtFuncParamFlags flags);
// kDamagedGuardErr: the function has written behind the buffer.
MgErr ExtFuncParamCheckGuardWrapper(OrNull<UHandle*> target, int32_t unused, int32_t headerSize, int32_t elemSize);
MgErr ExtFuncParamSrcCheckGuardWrapper(OrNull<UHandle*> target, int32_t dimCount, int32_t headerSize, int32_t elemSize, ExtFuncParamKind kind);
