// Calls of functions in outside libraries. Compiled code brings a piece of code for each, which hands over the parameters; the
// routines here stand around it. They run on the thread of the clump that calls.
#pragma once
#include "external/ExtCode.h"
#include "text/strings/LString.h"

struct DSHeader;

constexpr MgErr kExternalExceptionErr = 1097, kDamagedGuardErr = 1516;

using ExtFuncGlue = int32_t (*)(DSHeader*);
using ExtFuncCallback = int32_t (*)(void** instanceData);

// In the data space, for a call whose library is known at run time only. All zero: there is none.
struct DynLibCallRecord {
    void* function;
    ExtFuncCallback reserve, unreserve, abort;  // of the library; null: it has none
    int32_t setRTEHandle;                       // compiled code's, for the callbacks
    void* instanceData;                         // the library's
    PathRef* path;                              // as it was given
    ExtLib_t* library;
};
static_assert(sizeof(DynLibCallRecord) == 32);

struct DynLibCallDesc {
    int32_t record;  // its place in the data space, as the descriptor's own
    LStrHandle function, reserve, unreserve, abort;  // names; null or empty: none
};
static_assert(sizeof(DynLibCallDesc) == 20);

// The glue's result, or kExternalExceptionErr. 1: the thread has begun other work meanwhile, and the clump goes on later.
int32_t ExtFuncWrapper(ExtFuncGlue glue, int32_t setRTEHandle, int32_t noCatch, DSHeader* header, int32_t elementPlace);
MgErr ExtFuncCBWrapper(ExtFuncCallback callback, int32_t setRTEHandle, void** argument);
// Makes that library the one of the call; null, or a path to nothing: none. After an error there is none, either.
MgErr ExtFuncDynLibWrapper(ConstPath path, DSHeader* header, int32_t descriptorPlace);
