// The IVI sessions behind a refnum: that of the driver of a class of instruments, and that of the instrument's own driver.
#pragma once
#include "objects/RefObject.h"

// kTCInt32, kTCInt64, kTCFloat64 or kTCBoolean; where there is no function of its own for texts, kTCString, too.
using IVITypeCode = TDTypeCode;

class IVIDriver;
using IVIDriverPtr = std::shared_ptr<const IVIDriver>;

enum IVISessionIndex : int32_t { kIVIClassSession, kIVISpecificSession, kIVISessionsOfRefnum };

// Under gRefObjMutex. A call copies the driver first: the session may be disposed of meanwhile, and the last one who has the
// driver unloads it, without any lock.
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

// The session that the type of the refnum means; 0, and no error, for a refnum without one. kArgErr: no place, or no refnum
MgErr IVICookieToSesnDSTM(RefObject* refnum, uint32_t* session, OrNull<const DSTM*> map, int32_t typeIndex);

}

MgErr IVICookieToSesn(RefObject* refnum, uint32_t* session, IVISessionIndex index);
IVISessionIndex IVISessionIndexOf(const TDR& typeOrNone);  // kIVIClassSession also for a class that nobody knows

// A session without its driver, or both. False: the refnum has no IVI sessions.
bool IVIFindEntry(OrNull<const RefObject*> refnum, IVISessionIndex index, IVISesnRecord::Entry* entry);
// For later calls, if the refnum still has that session.
void IVIKeepDriver(const RefObject* refnum, IVISessionIndex index, const IVISesnRecord::Entry& entry);

// -- The caller holds gRefObjMutex, and lets go of what he gets without it: that may unload a driver.

// The driver of another session that was there. Throws std::bad_alloc.
IVIDriverPtr IVIAttachSession(RefObject* object, uint32_t session, IVISessionIndex index);
std::unique_ptr<IVISesnRecord> IVITakeRecord(RefObject* object);  // null: there is none
void IVIForgetRecord(RefObject* object);  // of an object that goes. Its drivers stay loaded until the engine stops

void IVIUninit();  // takes all records off their refnums. Nobody runs programs any more
