// The component behind IKQLinkerCallbacks.
#pragma once
#include "components/IKQLinkerCallbacks.h"

// Gives the linker its way into the units: it maps units and data spaces to link objects and back,
// creates and loads link objects, and answers questions about recursion. Each method overrides one
// of IKQLinkerCallbacks, so a signature can't change here alone.
class KQLinkerCallbacks : public IKQLinkerCallbacks {
public:
    // Overloaded by pointer type, so a bare nullptr is ambiguous and needs a cast.
    LinkObj* GetLinkObj(DataSpace* dataSpace) override;
    LinkObj* GetLinkObj(Gexon* unit) override;
    Gexon* GetKQForLinkObj(const LinkObj* object) override;
    // The code is the one sign of failure, since no object is returned whose absence would show
    // it.
    [[nodiscard]] MgErr CreateKQLinkObj(Gexon* unit, const LinkIdentity& identity, QuadChar type) override;
    Gexon* GetKQForLinkObj_ScaryImpending2010Release(const LinkObj* object) override;
    LinkObj* KQLinkObj_Load(MgErr* err, const LinkIdentity& identity, QuadChar type, LoadState* load, LinkRef* reference) override;
    GenericList<DataSpace*>* GetMultiPubs(DSLinkObj* object) override;
    void NotifyKQOfChangedLink(Gexon* unit, const LinkOffsetList*) override;

    bool DetectIllegalRecursiveCycles(Gexon* caller, LinkObj* callee, uint32_t flags, GenericList<Gexon*>*) override;
    bool IsKQStaticlyCalledFromOtherKQ(Gexon* caller, Gexon* callee) override;
    bool IsKQStaticlyRecursive(Gexon* unit) override;
    bool ThisCallCreatesIllegalRecursion(Gexon* caller, Gexon* callee) override;
    bool ThisCallCreatesIllegalRecursion(Gexon* caller, LinkObj* callee) override;

    Gexon* GetOriginalOfClone(Gexon* unit) override;
    bool IsLoadingWithCode(const Gexon* unit) override;
    bool IsRefusedForRecursion(const Gexon* unit) override;
    bool StaysWhenLeaked(const Gexon* unit) override;
    void SetBeingDisposedOf(Gexon* unit, bool isGoing) override;
};
