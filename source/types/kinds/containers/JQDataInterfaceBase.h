// What the types need to know about objects that hold data: where the datum is. The objects themselves are in
// data/interfaces.
#pragma once
#include "core/ResultCodes.h"
#include "core/Types.h"

// The engine's interface to every data object. QueryInterface returns it without adding a reference.
class JQDataInterfaceBase {
public:
    virtual ~JQDataInterfaceBase() = default;
    // Returns the address of the datum; for a string or an array this is the address of its handle. If `release` is
    // true, the datum belongs to the caller from now on.
    virtual void* GetInternalDataPtr(bool release) = 0;
    // Returns kArgErr if the datum is stored inside the object.
    virtual MgErr SetInternalDataPtr(void* datumToKeep) = 0;
};

inline constexpr _GUID IID_JQDataInterfaceBase = GuidOf("AFB37F5C-8BFC-468D-B5A9-0D39BC54C55D");
// Objects that support this interface hold a whole array. GetInternalDataPtr returns the address of its handle.
inline constexpr _GUID IID_CJQArray = GuidOf("695045C7-306F-4788-96D7-74B8E329FE12");

// Asks an object for an interface. The reference belongs to the caller.
template <class T> [[nodiscard]] MgErr QueryInterfaceAsMgErr(IUnknown* object, const _GUID& id, T** found)
{
    void* answer = nullptr;
    const MgErr err = HResultToMgErr(object->QueryInterface(id, &answer));
    *found = err ? nullptr : static_cast<T*>(answer);
    return err || answer ? err : kFailureErr;
}
