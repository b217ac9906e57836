// The OM ids of refnums of containers with typed data. They contain the type of an element, if that is known.
#pragma once
#include "types/kinds/refnums/TDHeldType.h"
#include "types/kinds/refnums/TDOMId.h"

// One of kRefDataLog, kRefNotifier, kRefQueue, kRefUserEvent, kRefDataValue and kRefFIFO.
using ContainerRefnumKind = RefnumKind;

class TDContainerDAZuBaseImp : public TDOMIdImp {
public:
    // Returns a copy if the type is writable. Null if the type isn't known.
    TDImpPtr GetEltTD() const { return m_element.Get(); }
    // Copies a writable type. Returns kArgErr if `td` is null, kMemErr if memory is short.
    [[nodiscard]] MgErr SetEltTD(const TDImpPtr& td);

    uint32_t ComputeHashValue() const override { return TDOMIdImp::ComputeHashValue() + m_element.Hash(); }
    bool IsSameAs(const TDOMIdImp& other) const override;
    void MemberCloneOrCheckOut(TDOMIdImp& instance) const override;
    void MemberCheckIn(TDOMIdImp& instance) const override;
    MgErr FlattenDAZuForSaving(TDDataWriter* writer) const override { return m_element.FlattenForSaving(writer); }
    MgErr GetFlatSizeForSaving(int32_t* size, TDDataWriter* writer) const override;
    MgErr FlattenDAZuPartsForSaving(TDDataWriter* writer) const override;
    MgErr ConstructDAZu(TDDataReader* reader) override;  // returns kFailureErr if the type doesn't exist
    int32_t UnephemeralizeTD(Bool32 onlyAsk) override { return m_element.Unephemeralize(onlyAsk); }
    int32_t DefinedType(Bool32 fallback) const override { return m_element ? m_element.Imp()->DefinedType(fallback) : 0; }
    TDTraverseValue TraverseTD(TDTraverseProc visit, OrNull<void*> argument, TDShouldRecurseProc shouldRecurse) override;
    int32_t CompareForSorting(const TDOMIdImp* other) const override;
    bool IsContainerBaseDAZu() const override { return true; }

protected:
    explicit TDContainerDAZuBaseImp(RefnumKind kind, const TDImpPtr& elementOrNone = gNullImpPtr) : TDOMIdImp(kind), m_element(elementOrNone) {}

private:
    TDHeldType m_element;
};

class TDContainerDAZuImp : public TDContainerDAZuBaseImp {
public:
    explicit TDContainerDAZuImp(ContainerRefnumKind kind, const TDImpPtr& elementOrNone = gNullImpPtr) : TDContainerDAZuBaseImp(kind, elementOrNone) {}

    TDOMIdImpPtr NewInstance() const override { return new TDContainerDAZuImp(GetKind()); }
    void Accept(ITDVisitor* visitor) override;
    uint32_t DAZuCmpCore(const TDOMIdImp* other, DAZuCmpFlags flags) const override;
    bool IsContainerDAZu() const override { return true; }
    bool IsDataLogFileRefType() const override { return DefinedType(0); }
};

class TDRContainerDAZuBase : public TDROMIdOfKind<TDROMId, &TDOMIdImp::IsContainerBaseDAZu> {
public:
    using TDROMIdOfKind::TDROMIdOfKind;
    TDR GetEltTD() const { return m_id ? TDR(static_cast<const TDContainerDAZuBaseImp&>(*m_id).GetEltTD()) : TDR(); }
};

class TDWContainerDAZuBase : public TDWOMIdOfKind<TDWOMId, &TDOMIdImp::IsContainerBaseDAZu> {
public:
    using TDWOMIdOfKind::TDWOMIdOfKind;
    [[nodiscard]] MgErr SetEltTD(const TDR& td)
    {
        return m_id ? static_cast<TDContainerDAZuBaseImp&>(*m_id).SetEltTD(td.GetTDImpPtr()) : kFailureErr;
    }
};

class TDRContainerDAZu : public TDROMIdOfKind<TDRContainerDAZuBase, &TDOMIdImp::IsContainerDAZu> {
public:
    using TDROMIdOfKind::TDROMIdOfKind;
    TDRContainerDAZu(RefnumKind kind, const TDImpPtr& elementOrNone);  // null for other kinds, including FIFOs
};

class TDWContainerDAZu : public TDWOMIdOfKind<TDWContainerDAZuBase, &TDOMIdImp::IsContainerDAZu> {
public:
    using TDWOMIdOfKind::TDWOMIdOfKind;
};

using TDContainerDAZuFactory = TDOMIdFactoryOf<TDContainerDAZuImp>;
inline constinit TDContainerDAZuFactory gContainerDAZuFactory;
