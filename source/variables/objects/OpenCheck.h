// Checks before each use of an object whether it is open, with the right and the data type that the
// use needs. Programs may read and write without opening an object first. So the check opens closed
// objects, and adds missing rights to objects that were opened in this way. It doesn't change
// objects that a program has opened itself.
#pragma once
#include "variables/objects/IObject.h"
#include "variables/objects/OpenRefnums.h"

class DSTM;

namespace fq::variable::dynamic {

struct AccessRequest {
    uint32_t access;  // IObject::kReadAccess or kWriteAccess
    bool explicitOnly = false;     // report an error if the object is closed
    bool readTimestamps = false;
    const DSTM* typeMap = nullptr;  // type map of the data that will be read or written; null accepts the object's own type
    int32_t typeIndex = 0;
    bool skipTypeCheck = false;    // only for objects that the program has opened itself
    bool movesElements = false;    // the data is an array of the object's values
};

// Returns true if the object is being opened: wait for *occurrence, at most *timeoutMs, and call
// again. Otherwise both are 0. Both may be null. `use` must come from FindValue, so that the result
// remains valid while it exists; pass null if no data will be read or written.
bool EnsureOpenForAccess(IObject& object, OrNull<ObjectUse*> use, const AccessRequest& request, OrNull<uint32_t*> occurrence,
                         OrNull<int32_t*> timeoutMs, JQStatus& status);
// For calls with a time-out. Returns true if the object can be used. Otherwise the status has
// failed, or the caller has to wait as if nothing had arrived in time.
bool IsOpenForTimedAccess(ObjectUse& object, const AccessRequest& request, uint8_t* timedOut, uint8_t* mustWait, OrNull<uint32_t*> occurrence,
                          JQStatus& status);

}  // namespace fq::variable::dynamic
