// Who knows the names that an I/O control of some class can offer: machine aliases, instruments, terminals.
#pragma once
#include "text/strings/LString.h"

class JqVariant;
struct JqVariantArray;

// The results are error codes; an array that a method fills may hold null. appRef is the application reference that
// asks, className a Pascal string. The bodies here are those of a provider without menus, details and actions.
class NameProvider {
public:
    virtual ~NameProvider() = default;

    [[nodiscard]] virtual MgErr GetIOControlNames(uint32_t appRef, const uint8_t* className, _LStrArray*** names,
                                                  OrNull<JqVariantArray***> details, const JqVariant* filter, int32_t flags, void*) = 0;
    [[nodiscard]] virtual MgErr GetIOControlAttributes(uint32_t appRef, const uint8_t* className, LStr** name,
                                                       _LStrArray*** attributes, const JqVariant* filter, void*) = 0;
    virtual void ReleasingIOControlNameList(uint32_t appRef, const uint8_t* className, void*) {}
    virtual MgErr GetIOControlRtClickMenuItems(uint32_t appRef, void*, uint32_t kind, const uint8_t* className,
                                               const JqVariant*, LStr**, int32_t flags, JqVariantArray***)
    {
        return kEndOfFileErr;
    }
    virtual MgErr HandleIOControlMenuItem(uint32_t appRef, void*, uint32_t kind, const uint8_t* className, const JqVariant*,
                                          LStr**, int32_t flags, int32_t moreFlags)
    {
        return kNoErr;
    }
    virtual MgErr GetInfo(uint32_t appRef, OrNull<void*>, uint32_t kind, const uint8_t* className, OrNull<const JqVariant*>, int32_t flags,
                          OrNull<const JqVariant*>, OrNull<JqVariant*>)
    {
        return kEndOfFileErr;
    }
    virtual MgErr DoAction(uint32_t appRef, void*, uint32_t kind, const uint8_t* className, const JqVariant*, int32_t flags,
                           const JqVariant*, JqVariant*)
    {
        return kEndOfFileErr;
    }

    // A provider begins without a reference, and goes with its last one.
    virtual void AddRef() = 0;
    virtual void ReleaseRef() = 0;
    virtual void ReleasingAppRef(uint32_t appRef, const uint8_t* className, OrNull<void*>) {}
};
