// Provides the names that an I/O control of some class can offer: aliases of machines, instruments, terminals.
#pragma once
#include "text/strings/LString.h"

// The meaning of the next three types is up to the drivers of tags; the engine only passes the values on.
using TagObjectKind = uint32_t;  // any number; 0 without an object
using TagDriverFlags = int32_t;  // any number; mostly 0, and 1 where the engine asks whether a class has a driver

using TagNameFlags = int32_t;  // 1 searches again; other values accept names that are known already

class JqVariant;
struct JqVariantArray;

// Methods return error codes. A handle that a method fills may hold null. appRef is the application that asks, and
// className a Pascal string. The bodies here are for providers without menus, details and actions.
class NameProvider {
public:
    virtual ~NameProvider() = default;

    [[nodiscard]] virtual MgErr GetIOControlNames(uint32_t appRef, ConstPStr className, _LStrArray*** names, OrNull<JqVariantArray***> details,
                                                  OrNull<const JqVariant*> filter, TagNameFlags flags, OrNull<void*> argument) = 0;
    [[nodiscard]] virtual MgErr GetIOControlAttributes(uint32_t appRef, ConstPStr className, OrNull<LStr**> name,
                                                       _LStrArray*** attributes, OrNull<const JqVariant*> filter, OrNull<void*> argument) = 0;
    virtual void ReleasingIOControlNameList(uint32_t appRef, ConstPStr className, OrNull<void*> context) {}
    virtual MgErr GetIOControlRtClickMenuItems(uint32_t appRef, OrNull<void*> object, TagObjectKind kind, ConstPStr className,
                                               OrNull<const JqVariant*> tag, LStr** text, TagDriverFlags flags, JqVariantArray*** items)
    {
        return kEndOfFileErr;
    }
    virtual MgErr HandleIOControlMenuItem(uint32_t appRef, OrNull<void*> object, TagObjectKind kind, ConstPStr className,
                                          OrNull<const JqVariant*> tag, LStr** item, TagDriverFlags flags, TagDriverFlags moreFlags)
    {
        return kNoErr;
    }
    virtual MgErr GetInfo(uint32_t appRef, OrNull<void*> object, TagObjectKind kind, ConstPStr className, OrNull<const JqVariant*> tag,
                          TagDriverFlags flags, OrNull<const JqVariant*> in, OrNull<JqVariant*> out)
    {
        return kEndOfFileErr;
    }
    virtual MgErr DoAction(uint32_t appRef, OrNull<void*> object, TagObjectKind kind, ConstPStr className, OrNull<const JqVariant*> tag,
                           TagDriverFlags flags, OrNull<const JqVariant*> in, OrNull<JqVariant*> out)
    {
        return kEndOfFileErr;
    }

    // A new provider has a reference count of 0. Releasing the last reference deletes it.
    virtual void AddRef() = 0;
    virtual void ReleaseRef() = 0;
    virtual void ReleasingAppRef(uint32_t appRefOrNone, ConstPStr className, OrNull<void*> context) {}
};
