// Calls functions in external libraries. For each call, compiled code provides a piece of code, the glue, that passes the
// parameters; these wrappers surround it. They run on the thread of the calling clump.
#pragma once
#include "external/ExtFuncRecord.h"
#include "text/strings/LString.h"

struct DSHeader;

using ExtFuncGlue = int32_t (*)(DSHeader*);
using ExtFuncCallback = int32_t (*)(void** instanceData);

// Describes a call whose library is only known at run time. Lies in the data space.
struct DynLibCallDesc {
    int32_t record;  // offset of its ExtFuncRecord, counted like the descriptor's own offset
    LStrHandle function, callbacks[kExtFuncCallbacks];  // names; null or empty if there is none
};
static_assert(sizeof(DynLibCallDesc) == 20);

// Returns the glue's result, or kExternalExceptionErr. Returns 1 if the thread has started other work in the meantime; the
// clump then continues later.
int32_t ExtFuncWrapper(ExtFuncGlue glue, Bool32 setRTEHandle, Bool32 noCatch, DSHeader* header, int32_t clumpOffset);
// Calls what a library does when a program gets ready to run, or no longer needs it. The thread is that of the request,
// mostly the main thread, and libraries may rely on it.
MgErr ExtFuncCBWrapper(ExtFuncCallback callback, Bool32 setRTEHandle, void** argument);
// Any thread may ask where the main thread is.
struct MainThreadsCallback {
    uint32_t number;  // different for each call
    OrNull<const void*> function;  // null if the main thread is in none
};
MainThreadsCallback GetMainThreadsCallback();
// Selects the library of the call. With a null path or one that leads to nothing, and after an error, the call has no
// library.
MgErr ExtFuncDynLibWrapper(OrNull<ConstPath> path, DSHeader* header, int32_t descriptorOffset);
