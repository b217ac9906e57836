// The IVI sessions behind a refnum: that of the driver of a class of instruments, and that of the instrument's own driver.
#pragma once
#include "objects/RefObject.h"

class IVIDriver;

enum IVISessionIndex : int32_t { kIVIClassSession, kIVISpecificSession, kIVISessionsOfRefnum };

// Under gRefObjMutex. A call copies the driver first: the session may be disposed of meanwhile, and the last one who has the
// driver unloads it, without any lock.
struct IVISesnRecord {
    struct Entry {
        uint32_t session = 0;
        std::shared_ptr<IVIDriver> driver;  // null until it is first needed
    };
    Entry entries[kIVISessionsOfRefnum];
    bool IsOpen() const { return entries[kIVIClassSession].session || entries[kIVISpecificSession].session; }
};

extern "C" {

// The session that the type of the refnum means; 0, and no error, for a refnum without one. kArgErr: no place, or no refnum
MgErr IVICookieToSesnDSTM(RefObject* refnum, uint32_t* session, const DSTM* map, int32_t index);

}

MgErr IVICookieToSesn(RefObject* refnum, uint32_t* session, int32_t index);
int32_t IVISessionIndexOf(const TDR& type);  // kIVIClassSession also for a class that nobody knows
