/*
 * Gives container refnums access to the element type, which is kept in their id and not in the
 * refnum itself. Comparison, Boolean conversion and the setter all reach it through the id, so
 * each has to allow for a missing id or type.
 */
#include "types/kinds/refnums/TDContainerRefnum.h"
#include "types/core/descriptors/TDCompare.h"
#include "types/core/TDHooks.h"
#include "types/core/descriptors/TDUtilities.h"

TDImpPtr TDContainerRefnumImp::GetContainedTD() const
{
    return GetDAZu() ? static_cast<const TDContainerDAZuBaseImp&>(*GetDAZu()).GetEltTD() : nullptr;
}

uint32_t TDContainerRefnumImp::RefnumCmpTD(const TDRefnumImp* other, CmpFlags flags) const
{
    if (!GetDAZu() || GetDAZu() == other->GetDAZu())
        return 0;
    const TDImpPtr own = GetContainedTD(), others = static_cast<const TDContainerRefnumImp*>(other)->GetContainedTD();
    if (!own || !others)
        return kDiffRefnumKind;
    // Typedefs of the element types are not to count as a difference, whatever the caller's flags
    // say.
    const uint32_t difference = CmpTDImp(own.Get(), others.Get(), (flags & ~kCmpTypedefsAsTypes) | kCmpAnyTypedef);
    if (IsDataValueRef() && own->IsUDClassInst() && others->IsUDClassInst())
        return difference;
    // The details of a difference are passed on only for data value refnums of two class
    // instances. Otherwise any difference becomes kDiffRefnumKind.
    return difference ? kDiffRefnumKind : 0;
}

int32_t TDContainerRefnumImp::MutateBooleanTD(TDImpPtr* tdInOut, Bool32 toU16)
{
    TDImpPtr record = IsDataLogRef() && GetContainedTD() ? GetContainedTD()->CloneOrCheckOut() : nullptr;
    // The record is a copy, so it has to be stored back. The result is true only if something
    // changed and storing it succeeded.
    return MutateBooleanTDImpPtr(&record, toU16) && !TDWContainerRefnum(*tdInOut).SetContainedType(TDR(record));
}

MgErr TDContainerRefnumImp::CopyDataConvertCore(const TDImp* destinationTD, const void* source, void* destination,
                                                ConvertFlags flags) const
{
    if ((IsQueueRef() || IsNotifierRef()) && (flags & kConvertForProbe) && destinationTD->IsStringOnly() && gCopyDSMechToStringForProbeFunc)
        return gCopyDSMechToStringForProbeFunc(TDR(this), gCopyDataConvertSourceContextForProbe, source, destination);
    return TDRefnumImp::CopyDataConvertCore(destinationTD, source, destination, flags);
}

TDR TDRContainerRefnum::GetContainedType() const
{
    return m_td ? TDR(static_cast<const TDContainerRefnumImp&>(*m_td).GetContainedTD()) : TDR();
}

MgErr TDWContainerRefnum::SetContainedType(const TDR& td)
{
    TDWContainerDAZuBase daZu(GetDAZu());
    // The id clears only its own hash, but the type of the refnum changes with it.
    if (m_td)
        m_td->ClearHash();
    return daZu.SetEltTD(td);
}

// The list passes two arguments to its macro, so isKind has to be accepted here although it isn't
// used.
#define TD_ACCEPT(name, isKind) \
    void TD##name##RefnumImp::Accept(ITDVisitor* visitor) { TDAcceptAs<TDR##name##Refnum, TDW##name##Refnum>(this, visitor); }
TD_CONTAINER_REFNUMS(TD_ACCEPT)
#undef TD_ACCEPT
