// What the linker knows about the units behind its link objects. The execution system and the linker itself ask
// here. Main thread only.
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
    virtual Gexon* GetKQForLinkObj(OrNull<const LinkObj*> object) { return nullptr; }  // null if the object isn't that of a unit
    // Gives a unit its link object. Returns kArgErr if an object with that identity exists.
    [[nodiscard]] virtual MgErr CreateKQLinkObj(Gexon* unit, const LinkIdentity& identity, LinkObjType unitType) { return 0; }
    virtual Gexon* GetKQForLinkObj_ScaryImpending2010Release(const LinkObj* object) { return nullptr; }
    virtual GenericList<DataSpace*>* GetMultiPubs(DSLinkObj* object) { return nullptr; }
    virtual void NotifyKQOfChangedLink(Gexon* unit, OrNull<const LinkOffsetList*> offsets) {}  // null means that there are no offsets
    // Finds or loads the unit that the reference names; the reference may be null. *err is kNotFoundErr if there
    // is no such unit.
    virtual LinkObj* KQLinkObj_Load(MgErr* err, const LinkIdentity& identity, LinkObjType unitType, LoadState* load, OrNull<LinkRef*> reference)
    {
        *err = kNotFoundErr;
        return nullptr;
    }

    // Calls between units.
    // recCycleFlags says who is notified of a recursion: a sum of RecCycleFlags (units/graph/CallCycles.h).
    virtual bool DetectIllegalRecursiveCycles(Gexon* caller, OrNull<LinkObj*> callee, uint32_t recCycleFlags, OrNull<GenericList<Gexon*>*> found)
    {
        return false;
    }
    virtual bool IsKQStaticlyCalledFromOtherKQ(Gexon* caller, Gexon* callee) { return false; }
    virtual bool IsKQStaticlyRecursive(Gexon* unit) { return false; }
    virtual bool ThisCallCreatesIllegalRecursion(Gexon* caller, Gexon* callee) { return false; }
    virtual bool ThisCallCreatesIllegalRecursion(Gexon* caller, OrNull<LinkObj*> callee) { return false; }

    // Facts about a unit that the linker can't find out by itself
    virtual Gexon* GetOriginalOfClone(Gexon* unit) { return nullptr; }  // null if the unit isn't a clone
    virtual bool IsLoadingWithCode(const Gexon* unit) { return false; }             // always false for controls, which have no code
    virtual bool IsRefusedForRecursion(const Gexon* unit) { return false; }
    virtual bool StaysWhenLeaked(const Gexon* unit) { return false; }  // true if the unit remains loaded even when nothing uses it
    virtual void SetBeingDisposedOf(Gexon* unit, bool isGoing) {}
};
