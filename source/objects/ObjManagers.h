// The object manager: finds the class that belongs to an OM id, and answers questions about it. Each kind of
// refnum that has classes has a class manager; these functions find it and pass the question on. Any thread may
// call them.
#pragma once
#include "core/ServiceRegistry.h"
#include "objects/OMClassMgr.h"
#include "objects/OMIds.h"
#include "platform/OutsideApi.h"

class IObjectManagerForTDCore;
struct LStr;

class ObjManagers {
public:
    // The set of managers exists from the service's start to its stop.
    [[nodiscard]] static MgErr Create();  // returns kArgErr if the set exists already
    static MgErr Destroy();               // deletes the managers, in the order in which they were added

    // Adds a manager to the set. Managers are asked in the order in which they were added. If the manager's Init
    // fails, its error is returned, but the manager remains in the set. Returns kArgErr if mgr is null or there is
    // no set; the manager is then deleted.
    [[nodiscard]] static MgErr AddClassMgr(std::unique_ptr<OMClassMgr> mgr);

    static OMClassMgr* GetClassMgr(const TDROMId& idOrNone);  // returns null if no manager serves the id
    static OMClass* GetClass(const TDROMId& idOrNone, OrNull<const JQContext*> context = nullptr, OrNull<Bool32*> created = nullptr);
    static bool IsParent(const TDROMId& ancestorOrNone, const TDROMId& clsOrNone);
    static bool IsSameClass(const TDROMId& a, const TDROMId& b);  // also true if both classes are unknown

    // These functions return kNoOMClassMgrErr if no manager serves the id; those that ask for a name return
    // kNoOMClassErr if the class is unknown.
    [[nodiscard]] static MgErr AddClass(const TDROMId& id, const std::string& name, const std::string& localNameOrNone, const std::string& dataNameOrNone);
    [[nodiscard]] static MgErr AddParentForClassId(const TDROMId& cls, const TDROMId& parent, OMParentMark mark);
    static MgErr GetClassDataName(const TDROMId& id, std::string* name);
};

CPP_API MgErr OMGetClassDataName(const TDROMId& id, OrNull<PStr> name);
MgErr OMGetFirstParent(const TDROMId& id, TDROMId* parent);  // *parent is null for a class without parents
bool OMHasImplementsRelation(const TDR& a, const TDR& b);    // compares refnum types
bool OMIsAncestor(OrNull<const OMClass*> ancestor, OrNull<const OMClass*> cls);
bool DAZuGenIsParentChild(const TDROMId& a, const TDROMId& b);  // true if either class is the parent of the other
int32_t OMMatchExactTD(const TDROMId& id);  // returns a ClassMatch
bool OMIsGenClassRefnumTermHidden(const TDROMId& id);
// Returns null if there is none; the name is ignored.
CPP_API OMEvent* OMFindClassEvent(const TDROMId& id, int32_t eventCode, const char* unused);

inline OMClass* OMGetClassIfValid(const TDROMId& idOrNone, OrNull<const JQContext*> context)
{
    return idOrNone ? ObjManagers::GetClass(idOrNone, context) : nullptr;
}

CPP_API constexpr int32_t OMGetClassPropListIds() { return 53; }

extern "C" {

// Libraries call these functions to report events of the sessions that they opened. eventData points to a pointer
// to the event's parameters. Returns kArgErr without a session or names, or if libraries can't define this kind;
// kNoOMClassErr if the class is unknown; kFailureErr if the class has no such event.
MgErr OMEventFired2(uint32_t session, LibraryRefnumKind kind, LStrHandle kindName, LStrHandle className, int32_t eventCode,
                    OrNull<void*> eventData);
OUTSIDE_API MgErr OMEventFired(uint32_t session, LStrHandle kindName, LStrHandle className, int32_t eventCode, OrNull<void*> eventData);
OUTSIDE_API MgErr OMFlushPendingEvents(uint32_t session, LibraryRefnumKind kind, LStrHandle kindName, LStrHandle className);

}  // extern "C"

IObjectManagerForTDCore* GetObjectManagerForTDCore();  // answers the type system's questions about classes

BasicService* ObjMgrService();  // The service "ObjMgr". Start the type system first.
