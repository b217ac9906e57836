// User-defined classes, as units, the linker and reservation see them.
#pragma once
#include "components/Component.h"
#include "components/Forward.h"
#include "core/JQGuid.h"
#include <vector>

class LinkRef;
class QualifiedName;

class IUDClass {
public:
    virtual bool ShouldDodgeRemoval(Gexon* unit) { return false; }  // its class still needs the unit
    virtual LinkObj* GetEldestAPI(OrNull<LinkObj*> object) { return nullptr; }
    virtual void GetImpliedRefees(LinkObj* object, std::vector<LinkObj*>* refees) {}  // appended
    virtual void GetImpliedAPIRefees(OrNull<LinkObj*> method, std::vector<LinkObj*>* refees) {}  // appended: the methods of all children that override it
    virtual bool OnlyCallsParent(const LinkRef* toMethod) { return false; }       // so overrides are never reached
    virtual Gexon* GetDispatchedKQ(const LinkObj* object) { return nullptr; }     // behind a method whose calls are dispatched
    // The unit that implements a method, by the method's identity. Else the error of the names.
    virtual MgErr APIIdentToKQIdent(const LinkIdentity& method, LinkIdentity* unit) { return kNotFoundErr; }
    // mark: one of LinkObjFlag (linker/graph/LinkFlags.h), or a mark that a walk has reserved.
    virtual int32_t MarkAppRefers_API(Gexon* unit, uint64_t mark, uint64_t visited) { return 0; }
    virtual int32_t FindDynamicDispatchInputTerminal(OrNull<Gexon*> unit) { return -1; }  // -1: it has none
    // The units that may call a class's member by dispatch: through the class, or through a child that doesn't override it.
    virtual void GetDispatchedCallers(Gexon* member, std::vector<Gexon*>* callers) {}  // appended
    virtual bool OverridesMemberThatForbidsIt(Gexon* unit, Bool32 asksAPIs) { return false; }
    virtual MgErr GetParentLibrary(LinkObj* classLibrary, LinkObj** parent) { return kNotFoundErr; }  // an error at the top
    virtual JQGuidType FindFriendshipGuid(const LinkObj* classLibrary, const QualifiedName& library) { return {}; }  // as units have them

    // Reservation of the classes whose methods a unit calls, and what follows once they are free again.
    virtual MgErr ReserveUDClass(void* classLibrary, void* reservation) { return 0; }  // a LinkObj* and a KQReservation*, as in the next
    virtual MgErr UnreserveUDClass(void* classLibrary, void* reservation) { return 0; }
    virtual MgErr ReserveUDClassAPI(void* omUDClass, void* reservation, LinkObj* api) { return 0; }  // an OMUDClass* and a KQReservation*, as in the next
    virtual MgErr UnreserveUDClassAPI(void* omUDClass, void* reservation, LinkObj* api) { return 0; }
    virtual void* GetTargetUDClass(OrNull<LinkObj*> api) { return nullptr; }
    virtual void ReplaceOldValues(DataSpace* dataSpace) {}  // of classes that others took the place of while the unit ran
    virtual void AfterUnreserveClearDynKQTable(void* omUDClass) {}
};
