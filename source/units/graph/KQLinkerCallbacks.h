// What the linker calls for units that are in memory. A component that can also load units derives from this class.
#pragma once
#include "components/IKQLinkerCallbacks.h"

// Gives link references one place to turn a data space or link object into its unit and back, and
// to ask about circles of calls. It declares no fields of its own.
class KQLinkerCallbacks : public IKQLinkerCallbacks {
public:
    LinkObj* GetLinkObj(OrNull<DataSpace*> dataSpace) override;
    LinkObj* GetLinkObj(Gexon* unit) override;
    Gexon* GetKQForLinkObj(OrNull<const LinkObj*> object) override;
    [[nodiscard]] MgErr CreateKQLinkObj(Gexon* unit, const LinkIdentity& identity, LinkObjType unitType) override;
    Gexon* GetKQForLinkObj_ScaryImpending2010Release(const LinkObj* object) override;
    GenericList<DataSpace*>* GetMultiPubs(DSLinkObj* object) override;
    void NotifyKQOfChangedLink(Gexon* unit, OrNull<const LinkOffsetList*> offsets) override;

    // KQToKQBaseLinkRef::RefeeChanged passes null for found and ignores the result. It relies on
    // the marks left on the units of the circle, so these can't depend on a list being wanted.
    bool DetectIllegalRecursiveCycles(Gexon* caller, OrNull<LinkObj*> callee, uint32_t recCycleFlags, OrNull<GenericList<Gexon*>*> found) override;
    bool IsKQStaticlyCalledFromOtherKQ(Gexon* caller, Gexon* callee) override;
    bool IsKQStaticlyRecursive(Gexon* unit) override;
    bool ThisCallCreatesIllegalRecursion(Gexon* caller, Gexon* callee) override;
    // KQToKQLinkRef::Bind asks this before it enters the call in the lists of callers and callees,
    // so the answer can't count on finding the call there.
    bool ThisCallCreatesIllegalRecursion(Gexon* caller, OrNull<LinkObj*> callee) override;

    Gexon* GetOriginalOfClone(Gexon* unit) override;
    bool IsLoadingWithCode(const Gexon* unit) override;
    bool IsRefusedForRecursion(const Gexon* unit) override;
    bool StaysWhenLeaked(const Gexon* unit) override;
    void SetBeingDisposedOf(Gexon* unit, bool isGoing) override;
};
