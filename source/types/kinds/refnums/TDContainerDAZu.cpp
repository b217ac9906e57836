/*
 * Implements the ids that hold an element type. The methods leave the kind to TDOMIdImp and the
 * element type to m_element, and cast other ids without a check, so the caller must have matched
 * the classes. The saved form is a 16-bit flag, followed by the index of the type if there is one.
 */
#include "types/kinds/refnums/TDContainerDAZu.h"
#include "types/core/descriptors/TDCompare.h"
#include "types/core/saved/TDDataReader.h"
#include "types/core/saved/TDDataWriter.h"

static const TDContainerDAZuBaseImp& Container(const TDOMIdImp& id) { return static_cast<const TDContainerDAZuBaseImp&>(id); }

MgErr TDContainerDAZuBaseImp::SetEltTD(const TDImpPtr& td)
{
    // Clearing first is harmless if Set fails: the hash is just computed again.
    ClearHash();
    return m_element.Set(td);
}

bool TDContainerDAZuBaseImp::IsSameAs(const TDOMIdImp& other) const
{
    // The base class has to agree before Container casts the other id.
    return this == &other || (TDOMIdImp::IsSameAs(other) && m_element.IsSameAs(Container(other).m_element));
}

int32_t TDContainerDAZuBaseImp::CompareForSorting(const TDOMIdImp* other) const
{
    return m_element.CompareForSorting(Container(*other).m_element);
}

void TDContainerDAZuBaseImp::MemberCloneOrCheckOut(TDOMIdImp& instance) const
{
    TDOMIdImp::MemberCloneOrCheckOut(instance);
    // NewInstance of TDContainerDAZuImp passes on only the kind, so the element type gets into the
    // copy here.
    static_cast<TDContainerDAZuBaseImp&>(instance).m_element = m_element.CloneOrCheckOut();
}

void TDContainerDAZuBaseImp::MemberCheckIn(TDOMIdImp& instance) const
{
    TDOMIdImp::MemberCheckIn(instance);
    static_cast<TDContainerDAZuBaseImp&>(instance).m_element = m_element.CheckIn();
}

TDTraverseValue TDContainerDAZuBaseImp::TraverseTD(TDTraverseProc visit, OrNull<void*> argument, TDShouldRecurseProc shouldRecurse)
{
    return m_element.Traverse(visit, argument, shouldRecurse);
}

MgErr TDContainerDAZuBaseImp::GetFlatSizeForSaving(int32_t* size, TDDataWriter* writer) const
{
    if (const MgErr err = TDOMIdImp::GetFlatSizeForSaving(size, writer))
        return err;
    *size += 2;
    return m_element ? m_element.AddFlatSize(size, writer) : kNoErr;
}

MgErr TDContainerDAZuBaseImp::FlattenDAZuPartsForSaving(TDDataWriter* writer) const
{
    if (const MgErr err = TDOMIdImp::FlattenDAZuPartsForSaving(writer))
        return err;
    writer->WriteI16(bool(m_element));
    return m_element && !WriteTDIndex(m_element.Imp().Get(), writer) ? kFailureErr : kNoErr;
}

MgErr TDContainerDAZuBaseImp::ConstructDAZu(TDDataReader* reader)
{
    ClearHash();
    const bool hasElement = reader->ReadI16();
    m_element = TDHeldType(hasElement ? reader->ReadTDImpPtr() : nullptr);
    // An id without an element type is valid. It is an error only if the flag announced a type and
    // none could be read.
    return hasElement && !m_element ? kFailureErr : kNoErr;
}

void TDContainerDAZuImp::Accept(ITDVisitor* visitor) { OMIdAcceptAs<TDRContainerDAZu, TDWContainerDAZu>(this, visitor); }

uint32_t TDContainerDAZuImp::DAZuCmpCore(const TDOMIdImp* other, DAZuCmpFlags) const
{
    const TDImpPtr own = GetEltTD(), others = Container(*other).GetEltTD();
    // Unless both types are known the ids differ, even if both lack one.
    return own && others ? CmpTDImp(own.Get(), others.Get(), kCmpAnyTypedef) : kDiffClass;
}

static bool IsContainerKind(RefnumKind kind)
{
    // kRefFIFO isn't listed, so the constructor below gives a null reference for it.
    return kind == kRefDataLog || kind == kRefNotifier || kind == kRefQueue || kind == kRefUserEvent || kind == kRefDataValue;
}

TDRContainerDAZu::TDRContainerDAZu(RefnumKind kind, const TDImpPtr& elementOrNone)
    : TDROMIdOfKind(IsContainerKind(kind) ? TDContainerDAZuImp(kind, elementOrNone).CheckIn() : gNullDAZuImpPtr)
{
}
