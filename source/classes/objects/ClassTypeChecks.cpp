#include "classes/objects/ClassTypeChecks.h"
#include "classes/objects/OMUDClass.h"
#include "classes/objects/OMUDClassMgr.h"
#include "core/JQExcept.h"
#include "types/core/descriptors/TDTraverse.h"

constexpr TDTraverseValue kStop = 1;

bool TDRMayHoldClassData(const TDR& type) { return !(type.IsRefnum() && !type.IsUDClassInst()) && !type.IsFunction(); }

static TDTraverseValue OnUnlessClosed(const TDR& type) { return TDRMayHoldClassData(type) ? kTDTraverseOn : kTDTraverseSkip; }

static TDTraverseValue NoteContent(const TDR& type, void* content)
{
    int32_t& found = *static_cast<int32_t*>(content);
    if (type.IsUDClassInst())
        return found = kHoldsClasses, kStop;
    if (!type.IsJqVariant())
        return OnUnlessClosed(type);
    found = kMayHoldClasses;
    return kTDTraverseOn;
}

int32_t TDRMayContainUDClassData(const TDR& type, MgErr* err)
{
    int32_t content = kHoldsNoClasses;
    const MgErr thrown = CodeOf([&] {
        if (TDRMayHoldClassData(type))
            (void)type.Traverse(NoteContent, &content, TDRShouldRecurse_Always);
    });
    if (err)
        *err = thrown;
    return content;
}

static TDTraverseValue NoteUnresolved(const TDR& type, void* error)
{
    if (!type.IsUDClassInst())
        return OnUnlessClosed(type);
    OMUDClass* cls = nullptr;
    MgErr& err = *static_cast<MgErr*>(error);
    if (AddOrGetClass(type, nullptr, &cls, kFindLoadedClass))
        return err = OMUDClass::kNotResolvedErr, kStop;
    const AutoRelease<OMUDClass> held(cls);
    err = cls->CheckResolved();
    return err ? kStop : kTDTraverseOn;
}

MgErr TDRContainsUnresolvedForDiagUDClass(const TDR& type)
{
    MgErr err = type.DefinedType(0) ? kNoErr : OMUDClass::kNotResolvedErr;
    const MgErr thrown = err ? kNoErr : CodeOf([&] { (void)type.Traverse(NoteUnresolved, &err, TDRShouldRecurse_Always); });
    return thrown ? thrown : err;
}
