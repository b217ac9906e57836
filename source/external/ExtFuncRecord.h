// A call of an outside library's function, stored in the data space of the calling unit. The linker fills the
// record; if the program names the library at run time, the call itself does. Compiled code reads it.
#pragma once
#include "external/ExtCode.h"

enum ExtFuncCallbackKind { kExtFuncReserve, kExtFuncUnreserve, kExtFuncAbort, kExtFuncCallbacks };

struct ExtFuncRecord {
    void* function;                       // null if the function wasn't found
    void* callbacks[kExtFuncCallbacks];   // callbacks of the library; null for each that it doesn't have
    int32_t setRTEHandle;                 // used by compiled code around the callbacks
    void* instanceData;                   // owned by the library
    PathRef* path;                        // path of a library named at run time, as the program gave it
    ExtLib_t* library;                    // library named at run time
};
static_assert(sizeof(ExtFuncRecord) == 32);
