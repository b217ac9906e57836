// A store of objects for libraries that are written in the dataflow language. An object is flat data, found by a number and
// perhaps a name. One writer at a time can lock it. External code calls these functions by name. Each instance has a store
// of its own, used by one thread at a time. A caller that has to wait for a lock does so outside, on an occurrence of its
// own.
#pragma once
#include "core/Flags.h"
#include "platform/OutsideApi.h"
#include "text/strings/LString.h"

enum RefStoreOperation : int16_t {
    kRefStoreFind, kRefStoreRead, kRefStoreLock, kRefStoreWrite, kRefStoreDelete, kRefStoreFindStatic, kRefStoreList, kRefStoreDeleteAll, kRefStoreInfo,
    kRefStoreName,
};

enum RefStoreFlags : uint32_t {
    kRefStorePlain = 0,
    kRefStoreGiveUp = 0x01,       // stop waiting for a lock
    kRefStoreWaited = 0x02,
    kRefStoreStatic = 0x10,       // use the store's static object, whatever the reference
    kRefStoreOnlyRelease = 0x20,  // a write only releases the lock, and leaves the data unchanged
    kRefStoreByName = 0x40,
    kRefStoreCreate = 0x80,       // create the object if it isn't found
    kRefStoreWantName = 0x100,
    // Set by the operation:
    kRefStoreNotLocked = 0x01, kRefStoreQueued = 0x02, kRefStoreIsLocked = 0x04, kRefStoreCreated = 0x08,
};
FLAGS(RefStoreFlags)

struct RefStoreObjectInfo {
    double created;  // in seconds, on the engine's clock
    uint32_t index, reads, writes, waits, size;
    LStrHandle name;
    uint8_t isLocked;
};

struct RefStoreReferences {
    int32_t count;
    uint32_t references[1];
};

class RefStore;

extern "C" {

OUTSIDE_API MgErr RefStoreSupport_Init(RefStore** instance);     // returns kMemErr
OUTSIDE_API MgErr RefStoreSupport_Dispose(RefStore** instance);  // returns kArgErr if there is no instance

constexpr MgErr kNotLockedErr = 5;
// Carries out an operation. Each operation reads some of the arguments and writes others, except `operation` and
// `occurrence`. Null handles are created if needed. `message` receives a description of the error. Returns kArgErr if the
// object, name or operation doesn't exist, and kNotLockedErr for a write without the lock. `occurrence` is set when the
// caller gets the lock; 0 means that the caller doesn't wait.
MgErr RefStoreSupport_Run(RefStore** instance, RefStoreOperation operation, uint32_t* reference, LStrHandle* name, LStrHandle* data,
                          RefStoreFlags* flagsInOut, uint32_t occurrence, RefStoreReferences*** references, OrNull<LStrHandle*> message,
                          RefStoreObjectInfo* infoInOut);

}
