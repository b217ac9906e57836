/*
 * Describes refnum types to callers as a kind, a class and a contained type, and builds or changes
 * such types from these values. NewRefnumType picks the writable type for a kind, and CanContain
 * holds the rule on which contained types the engine's object classes accept. The two writers use
 * that rule differently: a new refnum drops an unsuitable contained type, whereas changing an
 * existing one fails with kArgErr. Either writer empties the variant after an error past its first
 * check.
 */
#include "objects/JQObjClasses.h"
#include "services/variants/TypeEditing.h"
#include "types/kinds/numbers/TDVoid.h"
#include "types/kinds/refnums/TDJQObjRefnum.h"
#include "types/kinds/refnums/TDSessionRefnums.h"
#include "types/kinds/refnums/TDSimpleRefnum.h"
#include "types/kinds/texts/TDPath.h"
#include "types/kinds/texts/TDString.h"

// For some classes, programs see a fixed type, whatever their refnums contain.
static TDR TypeOfClass(int32_t classCode, const TDR& contained)
{
    switch (classCode) {
    case 10: return GetJqVariantTD();
    case 11: return GetPathTD();
    case 27: return GetStringTD();
    // A refnum may have no contained type; void stands for it, so that the caller still receives a
    // type.
    default: return contained ? contained : GetVoidTD();
    }
}

MgErr GVariantTDR_GetRefnumInfo(FilledSlot refnumSlot, RefnumKind* kind, int32_t* classId, JqVariant** containedType,
                                LStrHandle* name)
{
    if (!HoldsVariant(refnumSlot) || !kind || !classId || !containedType || !name)
        return kArgErr;
    const TDRRefnum type(TypeInSlot(refnumSlot));
    *kind = type ? type.GetDAZuKind() : RefnumKind(int16_t(kRefGeneric));
    *classId = TDRJQObjRefnum(type).GetClassID();
    // No text is stored here afterwards, so the caller's old name is freed and the handle is null
    // even on success.
    DSDisposeHandleAndClear(name);
    const MgErr err = !type ? kArgErr : CodeOf([&] {
        // Uses *classId, which therefore has to be set before this call.
        return StoreType(containedType, TypeOfClass(*classId, TDRContainerRefnum(type).GetContainedType()));
    });
    if (err)
        *kind = kRefGeneric, *classId = 0;
    // Empties the output variant on an error, not the refnum that was read.
    return OrEmpty(containedType, err);
}

static bool CanContain(int32_t classCode, const TDR& type)
{
    // Classes that inherit from kClassUnit take only function types. For the others the class
    // alone decides, and `type` isn't looked at.
    return JQObjClassInherits(classCode, kClassUnit) ? type.IsFunction() : JQClassHasSubType(classCode);
}

// Returns null for kinds that only the engine creates.
static TDW NewRefnumType(RefnumKind kind, int16_t classCode, const TDR& contained)
{
    switch (kind) {
    case kRefDataLog: case kRefNotifier: case kRefQueue: case kRefUserEvent: case kRefDataValue:
        return TDWRefnum(TDRContainerDAZu(kind, contained.GetTDImpPtr()));
    case kRefOccurrence: case kRefTCPNetConn: case kRefMenu: case kRefFeedlink: case kRefUDPNetConn: case kRefIrdaNetConn: case kRefBlueTooth:
        return TDWRefnum(TDRBasicDAZu(kind));
    // An unsuitable type is replaced by a null one, so the refnum is still made, but without a
    // contained type.
    case kRefJQObj: return TDWJQObjRefnum(classCode, CanContain(classCode, contained) ? contained : TDR());
    case kRefUserDefined: return TDW(TDImpPtr(new TDUserDefinedRefnumImp));
    case kRefUserDefinedTag: return TDWUserDefinedTagRefnum("", "");
    default: return TDW();
    }
}

MgErr GVariantTDR_ModifyRefnum(FilledSlot slot, int32_t refnumKind, int32_t classIdOrNone, OrNull<JqVariant**> containedTypeSlot)
{
    if (!HoldsVariant(slot))
        return kArgErr;
    return OrEmpty(slot, CodeOf([&] {
        // Kind and class are cut to 16 bits. A missing contained type arrives as void, not as
        // null.
        const TDW td = NewRefnumType(RefnumKind(int16_t(refnumKind)), int16_t(classIdOrNone), TypeInSlot(containedTypeSlot));
        // A kind that NewRefnumType doesn't make gives a null type. The kArgErr then passes
        // through OrEmpty, so the variant loses its former contents.
        return td ? StoreType(slot, td.CheckIn()) : kArgErr;
    }));
}

MgErr GVariantTDR_ModifyRefnumContainedType(FilledSlot containerRefnumSlot, OrNull<JqVariant**> containedTypeSlot)
{
    if (!HoldsVariant(containerRefnumSlot))
        return kArgErr;
    return OrEmpty(containerRefnumSlot, ChangeType<TDWContainerRefnum>(containerRefnumSlot, [&](TDWContainerRefnum& td) {
        const TDR contained = TypeInSlot(containedTypeSlot);
        const TDRJQObjRefnum object(td.View());
        // `object` is null for containers such as queues, to which the class rule doesn't apply.
        // For an object refnum of a unit class, a missing contained type counts as void, which
        // isn't a function, and gives kArgErr.
        return !object || CanContain(object.GetClassID(), contained) ? td.SetContainedType(contained) : kArgErr;
    }));
}
