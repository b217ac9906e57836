// Values that are objects, which only the folders that create such objects can copy.
#pragma once
#include "components/Component.h"
#include "core/Types.h"

class IJQArray;
class TDR;

class IDataObjects {
public:
    // Returns the address at which an array object stores its handle.
    virtual MgErr GetUHandleFromJQArrayHack(IJQArray* array, UHandle** handle) { return kFailureErr; }
    // Copies the object that a user-defined refnum refers to, for another refnum of the same type.
    virtual MgErr GMCopyRufnumByVal(const TDR& refnumType, const void* source, void* destination) { return kNotSupportedErr; }
    // Call before the refnum's memory is freed: closes what GMCopyRufnumByVal has copied for it.
    virtual void GMCloseRefnumCopy(void* refnum) {}
};
