// The two IVI sessions behind a refnum: that of the driver for a class of instruments, and that of the instrument's own driver.
#pragma once
#include "objects/RefObject.h"

// kTCInt32, kTCInt64, kTCFloat64 or kTCBoolean; functions that also handle texts accept kTCString, too.
using IVITypeCode = TDTypeCode;

class IVIDriver;
using IVIDriverPtr = std::shared_ptr<const IVIDriver>;

enum IVISessionIndex : int32_t { kIVIClassSession, kIVISpecificSession, kIVISessionsOfRefnum };

// Guarded by gRefObjMutex. Before calling a driver, copy its pointer: the session may be disposed of during the call. Release the last
// pointer without any lock, since that unloads the driver.
struct IVISesnRecord {
    struct Entry {
        uint32_t session = 0;
        IVIDriverPtr driver;  // null until it is first needed
    };
    Entry entries[kIVISessionsOfRefnum];
    bool Has(uint32_t session) const { return entries[kIVIClassSession].session == session || entries[kIVISpecificSession].session == session; }
    bool IsOpen() const { return entries[kIVIClassSession].session || entries[kIVISpecificSession].session; }
};

extern "C" {

// Gives the session that the refnum's type stands for; 0, without an error, if the refnum has none. Returns kArgErr if `session` is
// null or the refnum doesn't exist.
MgErr IVICookieToSesnDSTM(RefObject* refnum, uint32_t* session, OrNull<const DSTM*> map, int32_t typeIndex);

}

MgErr IVICookieToSesn(RefObject* refnum, uint32_t* session, IVISessionIndex index);
IVISessionIndex IVISessionIndexOf(const TDR& typeOrNone);  // kIVIClassSession also for unknown classes

// Gives a session, together with its driver if that is loaded. Returns false if the refnum has no IVI sessions.
bool IVIFindEntry(OrNull<const RefObject*> refnum, IVISessionIndex index, IVISesnRecord::Entry* entry);
// Stores the driver for later calls, if the refnum still has that session.
void IVIKeepDriver(const RefObject* refnum, IVISessionIndex index, const IVISesnRecord::Entry& entry);

// -- Call with gRefObjMutex held, but release the results without it: that may unload a driver.

// Sets a session. Returns the driver of the session that it replaces. Throws std::bad_alloc.
IVIDriverPtr IVIAttachSession(RefObject* object, uint32_t session, IVISessionIndex index);
std::unique_ptr<IVISesnRecord> IVITakeRecord(RefObject* object);  // null if there is none
void IVIForgetRecord(RefObject* object);  // call before an object is removed; its drivers remain loaded until the engine stops

void IVIUninit();  // removes all records; call when no programs run any more
