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
    virtual LinkObj* GetLinkObj(OrNull<DataSpace*> dataSpace) { return nullptr; }
    virtual LinkObj* GetLinkObj(Gexon* unit) { return nullptr; }
    virtual Gexon* GetKQForLinkObj(OrNull<const LinkObj*> object) { return nullptr; }  // null: not the object of a unit
    // Gives a unit its link object. kArgErr: there is one of that identity.
    [[nodiscard]] virtual MgErr CreateKQLinkObj(Gexon* unit, const LinkIdentity& identity, LinkObjType unitType) { return 0; }
    virtual Gexon* GetKQForLinkObj_ScaryImpending2010Release(const LinkObj* object) { return nullptr; }
    virtual GenericList<DataSpace*>* GetMultiPubs(DSLinkObj* object) { return nullptr; }
    virtual void NotifyKQOfChangedLink(Gexon* unit, OrNull<const LinkOffsetList*> offsets) {}  // null: no offsets
    // Finds or loads a unit for the reference, which may be null. *err: kNotFoundErr when there is none.
    virtual LinkObj* KQLinkObj_Load(MgErr* err, const LinkIdentity& identity, LinkObjType unitType, LoadState* load, OrNull<LinkRef*> reference)
    {
        *err = kNotFoundErr;
        return nullptr;
    }

    // Who calls whom
    // recCycleFlags: who learns of a circle: RecCycleFlags (units/graph/CallCycles.h), added up.
    virtual bool DetectIllegalRecursiveCycles(Gexon* caller, OrNull<LinkObj*> callee, uint32_t recCycleFlags, OrNull<GenericList<Gexon*>*> found)
    {
        return false;
    }
    virtual bool IsKQStaticlyCalledFromOtherKQ(Gexon* caller, Gexon* callee) { return false; }
    virtual bool IsKQStaticlyRecursive(Gexon* unit) { return false; }
    virtual bool ThisCallCreatesIllegalRecursion(Gexon* caller, Gexon* callee) { return false; }
    virtual bool ThisCallCreatesIllegalRecursion(Gexon* caller, OrNull<LinkObj*> callee) { return false; }

    // What the linker itself asks of a unit, which it knows by nothing else
    virtual Gexon* GetOriginalOfClone(Gexon* unit) { return nullptr; }  // null: it is no clone
    virtual bool IsLoadingWithCode(const Gexon* unit) { return false; }             // controls have none
    virtual bool IsRefusedForRecursion(const Gexon* unit) { return false; }
    virtual bool StaysWhenLeaked(const Gexon* unit) { return false; }  // nobody has to use it
    virtual void SetBeingDisposedOf(Gexon* unit, bool isGoing) {}
};
