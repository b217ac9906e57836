// A call of an outside library's function, as it lies in the data space of the unit that calls. The linker fills it, or the
// call itself when it names the library at run time; compiled code reads it.
#pragma once
#include "external/ExtCode.h"

enum ExtFuncCallbackKind { kExtFuncReserve, kExtFuncUnreserve, kExtFuncAbort, kExtFuncCallbacks };

struct ExtFuncRecord {
    void* function;                       // null: there is none
    void* callbacks[kExtFuncCallbacks];   // of the library; null: it has none
    int32_t setRTEHandle;                 // compiled code's, for the callbacks
    void* instanceData;                   // the library's
    PathRef* path;                        // of a library that the call named, as it was given
    ExtLib_t* library;                    // the same
};
static_assert(sizeof(ExtFuncRecord) == 32);
