#include "objects/ObjManagers.h"
#include "services/variants/TypeEditing.h"
#include "types/kinds/refnums/TDSessionDAZu.h"
#include "types/kinds/refnums/TDUDClassInst.h"

static MgErr CopyPart(const std::string& part, OrNull<LStrHandle*> text) { return SetLStrHandleText(text, part.data(), int32_t(part.size())); }

MgErr GVariantTDR_GetJQClassInfo(FilledSlot classSlot, LStrHandle* className, UHandle* nameParts)
{
    if (!HoldsVariant(classSlot) || !className || !nameParts)
        return kArgErr;
    if (const MgErr err = NeedArray(nameParts, sizeof(LStrHandle)))
        return err;
    const TDRUDClassInst type(TypeInSlot(classSlot));
    const TDRUDClassInstDAZu id = type.GetDAZu();
    const QualifiedName& name = id.GetQualifiedName();
    MgErr err = type ? CopyPart(name.GetLastPart(), className) : kArgErr;
    if (!err)
        err = FillArray<LStrHandle>(*nameParts, name.GetNumParts(), [&](LStrHandle& part, uint32_t i) { return CopyPart(name.GetPart(i), &part); });
    if (err) {
        EmptyArray<LStrHandle>(*nameParts);
        DSDisposeHandleAndClear(nameParts);
        DSDisposeHandleAndClear(className);
    }
    return err;
}

MgErr GVariantTDR_GetUserDefinedClassRelationship(OrNull<const char*> className1, OrNull<const char*> kindName1, OrNull<const char*> className2,
                                                  OrNull<const char*> kindName2, Bool32* isSameClass, Bool32* secondIsAncestor,
                                                  Bool32* firstIsAncestor)
{
    if (!isSameClass || !secondIsAncestor || !firstIsAncestor)
        return kArgErr;
    return CodeOf([&] {
        const TDRUserDefinedDAZu first(kRefUserDefinedTag, kindName1, className1), second(kRefUserDefinedTag, kindName2, className2);
        *isSameClass = ObjManagers::IsSameClass(first, second);
        *secondIsAncestor = ObjManagers::IsParent(second, first);
        *firstIsAncestor = ObjManagers::IsParent(first, second);
    });
}
