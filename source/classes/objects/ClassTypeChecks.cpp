/*
 * Tells whether data of a type can contain class instances, and searches a type for a class that
 * can't be used. The search walks the nested types with a callback, which stores its error through
 * a pointer and stops the walk at the first failure.
 */
#include "classes/objects/ClassTypeChecks.h"
#include "classes/objects/OMUDClass.h"
#include "classes/objects/OMUDClassMgr.h"
#include "core/JQExcept.h"
#include "types/core/descriptors/TDTraverse.h"
#include "types/core/variants/DataContent.h"

ClassContent TDRMayContainUDClassData(const TDR& typeOrNone, OrNull<MgErr*> err)
{
    if (err)
        *err = kNoErr;
    if (!typeOrNone)
        return kHoldsNoClasses;
    const TDImp& td = *typeOrNone.GetTDImpPtr();
    // The variant test comes second, so a type with both a class and a variant gives
    // kHoldsClasses.
    return HoldsClasses(td) ? kHoldsClasses : HoldsVariants(td) ? kMayHoldClasses : kHoldsNoClasses;
}

static TDTraverseValue NoteUnresolved(const TDR& type, void* error)
{
    constexpr TDTraverseValue kStop = 1;
    if (!type.IsUDClassInst())
        return HoldsClasses(*type.GetTDImpPtr()) ? kTDTraverseOn : kTDTraverseSkip;
    OMUDClass* cls = nullptr;
    MgErr& err = *static_cast<MgErr*>(error);
    if (AddOrGetClass(type, nullptr, &cls, kFindLoadedClass))
        return err = kNotResolvedErr, kStop;
    const AutoRelease<OMUDClass> held(cls);
    err = cls->CheckResolved();
    return err ? kStop : kTDTraverseOn;
}

MgErr TDRContainsUnresolvedForDiagUDClass(const TDR& type)
{
    MgErr err = type.DefinedType(0) ? kNoErr : kNotResolvedErr;
    // An exception during the walk becomes an error code, which takes precedence over what the
    // callback stored.
    const MgErr thrown = err ? kNoErr : CodeOf([&] { (void)type.Traverse(NoteUnresolved, &err, TDRShouldRecurse_Always); });
    return thrown ? thrown : err;
}
