// The OM ids of refnums that have no properties besides their kind.
#pragma once
#include "types/kinds/refnums/TDOMId.h"

class TDBasicDAZuImp : public TDOMIdImp {
public:
    explicit TDBasicDAZuImp(RefnumKind kind) : TDOMIdImp(kind) {}

    // A user-defined OM id without a kind has the same kind number as untyped refnums, so the class is compared, too.
    bool IsSameAs(const TDOMIdImp& other) const override { return TDOMIdImp::IsSameAs(other) && other.IsBasicDAZu(); }
    TDOMIdImpPtr NewInstance() const override { return new TDBasicDAZuImp(GetKind()); }
    void Accept(ITDVisitor* visitor) override;
    uint32_t DAZuCmpCore(const TDOMIdImp* other, DAZuCmpFlags flags) const override { return 0; }
    bool IsBasicDAZu() const override { return true; }
};

class TDRBasicDAZu : public TDROMIdOfKind<TDROMId, &TDOMIdImp::IsBasicDAZu> {
public:
    using TDROMIdOfKind::TDROMIdOfKind;
    explicit TDRBasicDAZu(RefnumKind kind);  // null for kinds whose OM ids have more properties
};

class TDWBasicDAZu : public TDWOMIdOfKind<TDWOMId, &TDOMIdImp::IsBasicDAZu> {
public:
    using TDWOMIdOfKind::TDWOMIdOfKind;
};

using TDBasicDAZuFactory = TDOMIdFactoryOf<TDBasicDAZuImp>;
inline constinit TDBasicDAZuFactory gBasicDAZuFactory;
