// Who knows the names that an I/O control of some class can offer: machine aliases, instruments, terminals.
#pragma once
#include "text/strings/LString.h"

// For the drivers of tags, and their own: the engine only hands them on.
using TagObjectKind = uint32_t;  // any number; 0 without an object
using TagDriverFlags = int32_t;  // any number; 1 where the engine asks whether a class has a driver, mostly 0

using TagNameFlags = int32_t;  // 1: searches again; else names that are known already will do

class JqVariant;
struct JqVariantArray;

// The results are error codes; an array that a method fills may hold null. appRef is the application reference that
// asks, className a Pascal string. The bodies here are those of a provider without menus, details and actions.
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

    // A provider begins without a reference, and goes with its last one.
    virtual void AddRef() = 0;
    virtual void ReleaseRef() = 0;
    virtual void ReleasingAppRef(uint32_t appRefOrNone, ConstPStr className, OrNull<void*> context) {}
};
