// Buffers in which compiled code passes strings and arrays to functions of external libraries. Such a function may use
// 32-bit integers where the program has 64-bit ones. It may also write past the end of the buffer; guard bytes after the
// buffer detect that.
#pragma once
#include "core/Flags.h"
#include "core/Types.h"

enum ExtFuncParamKind : int32_t {
    kParamI64 = 4, kParamU64 = 8,
    kParamCStr = 52, kParamPStr = 53,
    kParamArrayData = 64, kParamArrayHandle = 65, kParamArrayInterface = 131,  // 64-bit elements may be passed as 32-bit ones
};
enum ExtFuncParamFlags : int32_t {
    kParamPlain = 0,
    kParamGuard = 1,
    kParamNarrow = 2,    // pass 64-bit elements as 32-bit ones
    kParamReturned = 4,  // set after the call: widens them again
    kParamSigned = 8,
};
FLAGS(ExtFuncParamFlags)

// These prepare a buffer before the call, and read it back after the call. `source` is a handle of counted data; `target` is
// a UHandle*, whose handle is created or resized. headerSize is the number of bytes before the first element. Return
// kMemErr, also for sizes that no memory could hold.

// Before the call, minCountOrDimensions is the least number of elements. With kParamReturned, it is the number of the
// array's dimensions, and `target` may also point to a single number.
MgErr ExtFuncParamSizeWrapper(OrNull<UHandle> source, void* target, int32_t minCountOrDimensions, int32_t headerSize, int32_t elemSize,
                              ExtFuncParamKind kind, ExtFuncParamFlags flags);
MgErr ExtFuncParamSrcGuardWrapper(OrNull<UHandle> source, UHandle* target, int32_t dimCount, int32_t headerSize, int32_t elemSize,
                                  ExtFuncParamKind kind, ExtFuncParamFlags flags);
// These return kDamagedGuardErr if the function has written past the end of the buffer.
MgErr ExtFuncParamCheckGuardWrapper(OrNull<UHandle*> target, int32_t unused, int32_t headerSize, int32_t elemSize);
MgErr ExtFuncParamSrcCheckGuardWrapper(OrNull<UHandle*> target, int32_t dimCount, int32_t headerSize, int32_t elemSize, ExtFuncParamKind kind);
