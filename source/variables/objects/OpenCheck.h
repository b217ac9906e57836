// Before each use of an object: is it open, with that right and for that type of data? Programs may read and write without
// opening anything, so the check opens what is closed, and asks for what an object that was opened this way still lacks. What a
// program has opened itself stays as it is.
#pragma once
#include "variables/objects/IObject.h"
#include "variables/objects/OpenRefnums.h"

class DSTM;

namespace fq::variable::dynamic {

struct AccessRequest {
    uint32_t access;  // IObject::kReadAccess or kWriteAccess
    bool explicitOnly = false;     // a closed object is an error
    bool readTimestamps = false;
    const DSTM* typeMap = nullptr;  // of the data to be moved; null: whatever the object has
    int32_t typeIndex = 0;
    bool skipTypeCheck = false;    // for objects that the program opened itself
    bool movesElements = false;    // the data are an array of what the object has
};

// True: an open is under way. Wait for the occurrence, at most *timeoutMs, and ask again. Both are 0 otherwise, and may be null.
// The use comes from FindValue: what was found true stays true until it ends. Null: no data will be moved.
bool EnsureOpenForAccess(IObject& object, OrNull<ObjectUse*> use, const AccessRequest& request, OrNull<uint32_t*> occurrence,
                         OrNull<int32_t*> timeoutMs, JQStatus& status);
// For calls with a time-out. True: the object may be used. Else the caller waits, as if the time were over, or the status has failed.
bool IsOpenForTimedAccess(ObjectUse& object, const AccessRequest& request, uint8_t* timedOut, uint8_t* mustWait, OrNull<uint32_t*> occurrence,
                          JQStatus& status);

}  // namespace fq::variable::dynamic
