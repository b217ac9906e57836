// Objects that libraries written in the dataflow language keep by reference: flat data behind a number, perhaps with a name, which
// one writer at a time may lock. External code calls these by name. Each instance word has a store of its own, and one thread at a
// time works with it; who waits for a lock does so on an occurrence of his, outside.
#pragma once
#include "core/Flags.h"
#include "platform/OutsideApi.h"
#include "text/strings/LString.h"

// Each operation reads some of these, and writes others.
using RefStoreText = LStrHandle*;

enum RefStoreOperation : int16_t {
    kRefStoreFind, kRefStoreRead, kRefStoreLock, kRefStoreWrite, kRefStoreDelete, kRefStoreFindStatic, kRefStoreList, kRefStoreDeleteAll, kRefStoreInfo,
    kRefStoreName,
};

enum RefStoreFlags : uint32_t {
    kRefStorePlain = 0,
    kRefStoreGiveUp = 0x01,       // of a lock that was waited for
    kRefStoreWaited = 0x02,
    kRefStoreStatic = 0x10,       // the store's static object, whatever the reference
    kRefStoreOnlyRelease = 0x20,  // a write leaves the data
    kRefStoreByName = 0x40,
    kRefStoreCreate = 0x80,       // unless it is found
    kRefStoreWantName = 0x100,
    // Answers
    kRefStoreNotLocked = 0x01, kRefStoreQueued = 0x02, kRefStoreIsLocked = 0x04, kRefStoreCreated = 0x08,
};
FLAGS(RefStoreFlags)

struct RefStoreObjectInfo {
    double created;  // seconds, as the engine counts them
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

OUTSIDE_API MgErr RefStoreSupport_Init(RefStore** instance);     // kMemErr
OUTSIDE_API MgErr RefStoreSupport_Dispose(RefStore** instance);  // kArgErr: there is none

// All but the operation and the occurrence go in and out; handles that are null are made when they are needed. message says what was
// wrong. kArgErr: no such object, name or operation. kNotLockedErr: data can be written under the lock only.
constexpr MgErr kNotLockedErr = 5;
// reference: Each operation reads some of these, and writes others.
// occurrence: the caller's occurrence; 0: he doesn't wait.
MgErr RefStoreSupport_Run(RefStore** instance, RefStoreOperation operation, uint32_t* reference, RefStoreText name, RefStoreText data,
                          RefStoreFlags* flagsInOut, uint32_t occurrence, RefStoreReferences*** references, OrNull<LStrHandle*> message,
                          RefStoreObjectInfo* infoInOut);

}
