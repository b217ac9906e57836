// User-defined classes, as units, the linker and the reservation of units see them.
#pragma once
#include "components/Component.h"
#include "components/Forward.h"
#include "core/JQGuid.h"
#include <vector>

class LinkRef;
class QualifiedName;

class IUDClass {
public:
    virtual bool ShouldDodgeRemoval(Gexon* unit) { return false; }  // true if the unit's class still needs it
    virtual LinkObj* GetEldestAPI(OrNull<LinkObj*> object) { return nullptr; }
    virtual void GetImpliedRefees(LinkObj* object, std::vector<LinkObj*>* refees) {}  // appends to refees
    // Appends the methods of all child classes that override it.
    virtual void GetImpliedAPIRefees(OrNull<LinkObj*> method, std::vector<LinkObj*>* refees) {}
    virtual bool OnlyCallsParent(const LinkRef* toMethod) { return false; }       // if true, overriding methods are never called from there
    virtual Gexon* GetDispatchedKQ(const LinkObj* object) { return nullptr; }     // unit of a method whose calls are dispatched
    // Finds the unit that implements a method. Returns an error if the names can't be resolved.
    virtual MgErr APIIdentToKQIdent(const LinkIdentity& method, LinkIdentity* unit) { return kNotFoundErr; }
    // mark: a LinkObjFlag (linker/graph/LinkFlags.h), or a mark reserved for this walk.
    virtual int32_t MarkAppRefers_API(Gexon* unit, uint64_t mark, uint64_t visited) { return 0; }
    virtual int32_t FindDynamicDispatchInputTerminal(OrNull<Gexon*> unit) { return -1; }  // returns -1 if there is none
    // Appends the units that may call the member by dispatch: through its class, or through a child class that
    // doesn't override it.
    virtual void GetDispatchedCallers(Gexon* member, std::vector<Gexon*>* callers) {}
    virtual bool OverridesMemberThatForbidsIt(Gexon* unit, Bool32 asksAPIs) { return false; }
    // Returns an error if the class has no parent.
    virtual MgErr GetParentLibrary(LinkObj* classLibrary, LinkObj** parent) { return kNotFoundErr; }
    // The GUID by which units know a friend library.
    virtual JQGuidType FindFriendshipGuid(const LinkObj* classLibrary, const QualifiedName& library) { return {}; }

    // Reserve the classes whose methods a unit calls, and release them again. The void pointers are a LinkObj* or
    // OMUDClass*, and a KQReservation*.
    virtual MgErr ReserveUDClass(void* classLibrary, void* reservation) { return 0; }
    virtual MgErr UnreserveUDClass(void* classLibrary, void* reservation) { return 0; }
    virtual MgErr ReserveUDClassAPI(void* omUDClass, void* reservation, LinkObj* api) { return 0; }
    virtual MgErr UnreserveUDClassAPI(void* omUDClass, void* reservation, LinkObj* api) { return 0; }
    virtual void* GetTargetUDClass(OrNull<LinkObj*> api) { return nullptr; }
    virtual void ReplaceOldValues(DataSpace* dataSpace) {}  // converts values of classes that were replaced while the unit ran
    virtual void AfterUnreserveClearDynKQTable(void* omUDClass) {}
    // Call before a unit or data space is deleted: it may not have released all classes.
    virtual void ForgetReserver(const void* unitOrDataSpace) {}
};
