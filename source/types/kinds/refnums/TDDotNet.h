// Refnums of objects in managed code. Their OM id has the type of the object and the context that the object lives
// in. This engine has no such objects, but units contain the types.
#pragma once
#include "types/kinds/refnums/DNTypeName.h"
#include "types/kinds/refnums/TDRefnum.h"
#include <optional>

class TDDotNetDAZuImp : public TDOMIdImp {
public:
    explicit TDDotNetDAZuImp(const JQContext* context) : TDOMIdImp(kRefDotNet), m_context(context) {}

    const std::optional<DNTypeName>& GetTypeName() const { return m_typeName; }
    // Leaves out the version of the assembly.
    void SetTypeName(std::optional<DNTypeName> name);

    uint32_t ComputeHashValue() const override;
    bool IsSameAs(const TDOMIdImp& other) const override;
    TDOMIdImpPtr NewInstance() const override;  // of the same type
    MgErr GetFlatSizeForSaving(int32_t* size, TDDataWriter* writer) const override;
    MgErr FlattenDAZuPartsForSaving(TDDataWriter* writer) const override;
    MgErr ConstructDAZu(TDDataReader* reader) override;
    const JQContext* GetContext() const override { return m_context; }
    // Ignores null, and reports it.
    void SetContext(OrNull<const JQContext*> context) override;
    bool HoldsContext() const override { return true; }
    void Accept(ITDVisitor* visitor) override;
    int32_t CompareForSorting(const TDOMIdImp* other) const override;
    uint32_t DAZuCmpCore(const TDOMIdImp* other, DAZuCmpFlags flags) const override;
    bool IsDotNetDAZu() const override { return true; }

private:
    const JQContext* m_context;
    std::optional<DNTypeName> m_typeName;
};

class TDRDotNetDAZu : public TDROMIdOfKind<TDROMId, &TDOMIdImp::IsDotNetDAZu> {
public:
    using TDROMIdOfKind::TDROMIdOfKind;
    const DNTypeName* GetTypeName() const  // null if there is none
    {
        const auto* const imp = static_cast<const TDDotNetDAZuImp*>(m_id.Get());
        return imp && imp->GetTypeName() ? &*imp->GetTypeName() : nullptr;
    }
    bool HasTypeName() const { return GetTypeName(); }
};

class TDWDotNetDAZu : public TDWOMIdOfKind<TDWOMId, &TDOMIdImp::IsDotNetDAZu> {
public:
    using TDWOMIdOfKind::TDWOMIdOfKind;
    explicit TDWDotNetDAZu(const JQContext* context) : TDWOMIdOfKind(TDOMIdImpPtr(new TDDotNetDAZuImp(context))) {}
    [[nodiscard]] MgErr SetTypeName(const DNTypeName& name)
    {
        return m_id ? static_cast<TDDotNetDAZuImp*>(m_id.Get())->SetTypeName(name), kNoErr : kFailureErr;
    }
};

class TDDotNetRefnumImp : public TDRefnumImp {
public:
    explicit TDDotNetRefnumImp(const TDOMIdImpPtr& daZu) : TDRefnumImp(daZu) {}

    TDImpPtr NewInstance() const override;  // in the same context
    void Accept(ITDVisitor* visitor) override;
    uint32_t RefnumCmpTD(const TDRefnumImp* other, CmpFlags flags) const override;
    bool IsDotNetRef() const override { return true; }
    // An object can't leave its context: copied to another context, the refnum becomes 0.
    MgErr CopyData(const void* source, void* destination, CopyFlags flags, OrNull<const JQContext*> context) const override;
};

class TDRDotNetRefnum : public TDROfKind<TDRRefnum, &TDImp::IsDotNetRef> {
public:
    using TDROfKind::TDROfKind;
    TDRDotNetDAZu GetDAZu() const { return TDRDotNetDAZu(TDRRefnum::GetDAZu()); }
    bool HasTypeName() const { return GetDAZu().HasTypeName(); }
};

class TDWDotNetRefnum : public TDWOfKind<TDWRefnum, &TDImp::IsDotNetRef> {
public:
    using TDWOfKind::TDWOfKind;
};

// The factories return null, and report it, if there is no context.
class TDDotNetDAZuFactory final : public TDOMIdFactory {
public:
    TDOMIdImpPtr CreateNewInstance(RefnumKind kind, OrNull<const JQContext*> context) override;
};
class TDDotNetRefnumFactory final : public TDRefnumFactory {
public:
    TDImpPtr CreateNewInstance(TDOMIdImpPtr daZuOrNone, OrNull<const JQContext*> context) override;
};
inline constinit TDDotNetDAZuFactory gDotNetDAZuFactory;
inline constinit TDDotNetRefnumFactory gDotNetRefnumFactory;
