// Calls of functions in outside libraries. Compiled code brings a piece of code for each, which hands over the parameters; the
// routines here stand around it. They run on the thread of the clump that calls.
#pragma once
#include "external/ExtFuncRecord.h"
#include "text/strings/LString.h"

struct DSHeader;

using ExtFuncGlue = int32_t (*)(DSHeader*);
using ExtFuncCallback = int32_t (*)(void** instanceData);

// In the data space, for a call whose library is known at run time only.
struct DynLibCallDesc {
    int32_t record;  // where its ExtFuncRecord lies, counted like the descriptor's own place
    LStrHandle function, callbacks[kExtFuncCallbacks];  // names; null or empty: none
};
static_assert(sizeof(DynLibCallDesc) == 20);

// The glue's result, or kExternalExceptionErr. 1: the thread has begun other work meanwhile, and the clump goes on later.
int32_t ExtFuncWrapper(ExtFuncGlue glue, Bool32 setRTEHandle, Bool32 noCatch, DSHeader* header, int32_t clumpOffset);
MgErr ExtFuncCBWrapper(ExtFuncCallback callback, Bool32 setRTEHandle, void** argument);
// Makes that library the one of the call; null, or a path to nothing: none. After an error there is none, either.
MgErr ExtFuncDynLibWrapper(OrNull<ConstPath> path, DSHeader* header, int32_t descriptorOffset);
