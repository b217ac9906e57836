// What the linker knows about the units behind its link objects, for the execution system and for itself. Main thread.
#pragma once
#include "components/Component.h"
#include "components/Forward.h"

class DSLinkObj;
class LinkOffsetList;
class LinkRef;
class LoadState;
template <class T> class GenericList;

class IKQLinkerCallbacks {
public:
    virtual LinkObj* GetLinkObj(OrNull<DataSpace*>) { return nullptr; }
    virtual LinkObj* GetLinkObj(Gexon*) { return nullptr; }
    virtual Gexon* GetKQForLinkObj(OrNull<const LinkObj*>) { return nullptr; }  // null: not the object of a unit
    // Gives a unit its link object. kArgErr: there is one of that identity.
    [[nodiscard]] virtual MgErr CreateKQLinkObj(Gexon*, const LinkIdentity&, LinkObjType type) { return 0; }
    virtual Gexon* GetKQForLinkObj_ScaryImpending2010Release(const LinkObj*) { return nullptr; }
    virtual GenericList<DataSpace*>* GetMultiPubs(DSLinkObj*) { return nullptr; }
    virtual void NotifyKQOfChangedLink(Gexon*, OrNull<const LinkOffsetList*>) {}  // null: no offsets
    // Finds or loads a unit for the reference, which may be null. *err: kNotFoundErr when there is none.
    virtual LinkObj* KQLinkObj_Load(MgErr* err, const LinkIdentity&, LinkObjType type, LoadState*, OrNull<LinkRef*>)
    {
        *err = kNotFoundErr;
        return nullptr;
    }

    // Who calls whom
    virtual bool DetectIllegalRecursiveCycles(Gexon*, OrNull<LinkObj*>, uint32_t recCycleFlags, OrNull<GenericList<Gexon*>*> found) { return false; }
    virtual bool IsKQStaticlyCalledFromOtherKQ(Gexon* caller, Gexon* callee) { return false; }
    virtual bool IsKQStaticlyRecursive(Gexon*) { return false; }
    virtual bool ThisCallCreatesIllegalRecursion(Gexon* caller, Gexon* callee) { return false; }
    virtual bool ThisCallCreatesIllegalRecursion(Gexon* caller, OrNull<LinkObj*> callee) { return false; }

    // What the linker itself asks of a unit, which it knows by nothing else
    virtual Gexon* GetOriginalOfClone(Gexon*) { return nullptr; }  // null: it is no clone
    virtual bool IsLoadingWithCode(const Gexon*) { return false; }             // controls have none
    virtual bool IsRefusedForRecursion(const Gexon*) { return false; }
    virtual bool StaysWhenLeaked(const Gexon*) { return false; }  // nobody has to use it
    virtual void SetBeingDisposedOf(Gexon*, bool isGoing) {}
};
