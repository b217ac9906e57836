// Provides the names that an I/O control of some class can offer: aliases of machines, instruments, terminals.
#pragma once
#include "text/strings/LString.h"

class JqVariant;
struct JqVariantArray;

// Methods return error codes. A handle that a method fills may hold null. appRef is the application that asks, and
// className a Pascal string. The bodies here are for providers without menus, details and actions.
//
// The drivers of tags define `object`, `kind` and `flags`; the engine only passes them on. Without an object,
// `kind` is 0. `flags` is 1 where the engine asks whether a class has a driver, and else mostly 0.
class NameProvider {
public:
    virtual ~NameProvider() = default;

    // If `flags` is 1, the provider searches again; otherwise it may return names that it knows already.
    [[nodiscard]] virtual MgErr GetIOControlNames(uint32_t appRef, ConstPStr className, _LStrArray*** names, OrNull<JqVariantArray***> details,
                                                  OrNull<const JqVariant*> filter, int32_t flags, OrNull<void*> argument) = 0;
    [[nodiscard]] virtual MgErr GetIOControlAttributes(uint32_t appRef, ConstPStr className, OrNull<LStr**> name,
                                                       _LStrArray*** attributes, OrNull<const JqVariant*> filter, OrNull<void*> argument) = 0;
    virtual void ReleasingIOControlNameList(uint32_t appRef, ConstPStr className, OrNull<void*> context) {}
    virtual MgErr GetIOControlRtClickMenuItems(uint32_t appRef, OrNull<void*> object, uint32_t kind, ConstPStr className,
                                               OrNull<const JqVariant*> tag, LStr** text, int32_t flags, JqVariantArray*** items)
    {
        return kEndOfFileErr;
    }
    virtual MgErr HandleIOControlMenuItem(uint32_t appRef, OrNull<void*> object, uint32_t kind, ConstPStr className,
                                          OrNull<const JqVariant*> tag, LStr** item, int32_t flags, int32_t moreFlags)
    {
        return kNoErr;
    }
    virtual MgErr GetInfo(uint32_t appRef, OrNull<void*> object, uint32_t kind, ConstPStr className, OrNull<const JqVariant*> tag,
                          int32_t flags, OrNull<const JqVariant*> in, OrNull<JqVariant*> out)
    {
        return kEndOfFileErr;
    }
    virtual MgErr DoAction(uint32_t appRef, OrNull<void*> object, uint32_t kind, ConstPStr className, OrNull<const JqVariant*> tag,
                           int32_t flags, OrNull<const JqVariant*> in, OrNull<JqVariant*> out)
    {
        return kEndOfFileErr;
    }

    // A new provider has a reference count of 0. Releasing the last reference deletes it.
    virtual void AddRef() = 0;
    virtual void ReleaseRef() = 0;
    virtual void ReleasingAppRef(uint32_t appRefOrNone, ConstPStr className, OrNull<void*> context) {}
};
