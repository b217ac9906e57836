// What types know of the objects that hold data: where the datum is. The objects themselves are in data/interfaces.
#pragma once
#include "core/ResultCodes.h"
#include "core/Types.h"

// The engine's side of every data object. QueryInterface gives it without a reference.
class JQDataInterfaceBase {
public:
    virtual ~JQDataInterfaceBase() = default;
    // Where the datum is: for a string or an array the slot of the handle. Release: the datum is the caller's from now on.
    virtual void* GetInternalDataPtr(bool release) = 0;
    virtual MgErr SetInternalDataPtr(void* datumToKeep) = 0;  // kArgErr: the object has its datum inside
};

inline constexpr _GUID IID_JQDataInterfaceBase = GuidOf("AFB37F5C-8BFC-468D-B5A9-0D39BC54C55D");
// Whoever answers this one has a whole array, whose handle GetInternalDataPtr finds.
inline constexpr _GUID IID_CJQArray = GuidOf("695045C7-306F-4788-96D7-74B8E329FE12");

// Asks an object for an interface, whose reference is the caller's.
template <class T> [[nodiscard]] MgErr QueryInterfaceAsMgErr(IUnknown* object, const _GUID& id, T** found)
{
    void* answer = nullptr;
    const MgErr err = HResultToMgErr(object->QueryInterface(id, &answer));
    *found = err ? nullptr : static_cast<T*>(answer);
    return err || answer ? err : kFailureErr;
}
