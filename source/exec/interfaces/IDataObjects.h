// Values that are objects, which only the folders that create such objects can copy.
#pragma once
#include "components/Component.h"
#include "core/Types.h"
#include <cstddef>

class IJQArray;
class TDR;

class IDataObjects {
public:
    // Returns the address at which an array object stores its handle.
    virtual MgErr GetUHandleFromJQArrayHack(IJQArray* array, UHandle** handle) { return kFailureErr; }
    // Copies the object that a user-defined refnum refers to, for another refnum of the same type.
    virtual MgErr GMCopyRufnumByVal(const TDR& refnumType, const void* source, void* destination) { return kNotSupportedErr; }
    // Call after the refnum was read from a file: what was opened for it ends as a copy does.
    virtual void GMKeepReadRefnum(void* refnum) {}
    // Call before the memory is freed: closes what GMCopyRufnumByVal has copied for refnums in it.
    virtual void GMCloseRefnumCopies(void* memory, size_t size) {}
    // Closes what was opened for this refnum alone.
    virtual void GMCloseUnnamedRefnum(void* refnum) {}
};
