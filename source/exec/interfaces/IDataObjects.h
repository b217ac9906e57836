// Values that are objects, and that only the folders which make such objects can copy.
#pragma once
#include "components/Component.h"
#include "core/Types.h"

class IJQArray;
class TDR;

class IDataObjects {
public:
    // Where an array object keeps its handle.
    virtual MgErr GetUHandleFromJQArrayHack(IJQArray* array, UHandle** handle) { return kFailureErr; }
    // What a user-defined refnum refers to, for another refnum of the type.
    virtual MgErr GMCopyRufnumByVal(const TDR& refnumType, const void* source, void* destination) { return kNotSupportedErr; }
};
