// Refnums to the application's own objects.
#pragma once
#include "types/kinds/refnums/TDContainerRefnum.h"
#include "types/kinds/refnums/TDJQObjDAZu.h"

// A refnum type that keeps no details itself. Class code, element and name are in its OM id, and
// the tests below pass the question on to it. Without an OM id they answer false, except
// IsJQObjRef, which depends on the descriptor alone.
class TDJQObjRefnumImp : public TDContainerRefnumImp {
public:
    explicit TDJQObjRefnumImp(int16_t classId = kClassGeneric, const TDImpPtr& elementOrNone = gNullImpPtr)
        : TDContainerRefnumImp(TDOMIdImpPtr(new TDJQObjDAZuImp(classId, elementOrNone)))
    {
    }
    // `daZu` may be null, but otherwise must be a TDJQObjDAZuImp, because IsRecursiveType casts it
    // without a test.
    explicit TDJQObjRefnumImp(const TDOMIdImpPtr& daZu) : TDContainerRefnumImp(daZu) {}

    TDImpPtr NewInstance() const override { return new TDJQObjRefnumImp; }
    void Accept(ITDVisitor* visitor) override;
    // Two of these refnums are compared by their OM ids alone.
    uint32_t RefnumCmpTD(const TDRefnumImp* other, CmpFlags flags) const override { return CmpDAZuTD(*other, flags); }
    bool IsRefnumWithSubType() const override { return false; }
    bool IsRecursiveType() const override;
    bool IsJQObjRef() const override { return true; }
    bool IsJQObjAppRef() const override { return GetDAZu() && GetDAZu()->IsJQObjAppDAZu(); }
    bool IsJQObjKQRef() const override { return GetDAZu() && GetDAZu()->IsJQObjKQOMId(); }
    bool IsJQObjStrictKQRef() const override { return GetDAZu() && GetDAZu()->IsJQObjStrictKQOMId(); }
    bool IsJQObjControlRef() const override { return GetDAZu() && GetDAZu()->IsJQObjControlDAZu(); }
    bool IsJQObjStrictControlRef() const override { return GetDAZu() && GetDAZu()->IsJQObjStrictControlDAZu(); }
    bool IsJQObjProjectRef() const override { return GetDAZu() && GetDAZu()->IsJQObjProjectDAZu(); }
    bool IsJQObjSceneRef() const override { return GetDAZu() && GetDAZu()->IsJQObjSceneDAZu(); }
    // Not virtual, unlike its neighbours, so it can only be called through this class.
    bool IsJQObjJQTargetRef() const { return GetDAZu() && GetDAZu()->IsJQObjJQTargetDAZu(); }
};

class TDWJQObjRefnum : public TDWOfKind<TDWContainerRefnum, &TDImp::IsJQObjRef> {
public:
    using TDWOfKind::TDWOfKind;
    // A void `typeOrNone` counts as no type.
    explicit TDWJQObjRefnum(int16_t classId, const TDR& typeOrNone = TDR(), OrNull<const char*> label = nullptr)
        : TDWOfKind(TDLabelled(new TDJQObjRefnumImp(classId, typeOrNone.IsVoid() ? gNullImpPtr : typeOrNone.GetTDImpPtr()), label))
    {
    }
};

class TDRJQObjRefnum : public TDROfKind<TDRContainerRefnum, &TDImp::IsJQObjRef> {
public:
    using TDROfKind::TDROfKind;
    // Builds a writable descriptor first and then converts it to a reading reference, so the rule
    // for void types above holds here too.
    explicit TDRJQObjRefnum(int16_t classId, const TDR& typeOrNone = TDR(), OrNull<const char*> label = nullptr)
        : TDROfKind(TDWJQObjRefnum(classId, typeOrNone, label))
    {
    }
    // The reference is null if the OM id is missing or of another kind; GetClassID then returns 0.
    TDRJQObjDAZu GetJQObjDAZu() const { return TDRJQObjDAZu(GetDAZu()); }
    int16_t GetClassID() const { return GetJQObjDAZu().GetClassID(); }
};

using TDJQObjRefnumFactory = TDRefnumFactoryOf<TDJQObjRefnumImp>;
inline constinit TDJQObjRefnumFactory gJQObjRefnumFactory;
