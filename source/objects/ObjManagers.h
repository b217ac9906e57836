// The object manager: which class belongs to an OM id, and what is known of that class. For each kind of refnum that has
// classes there is a class manager; these functions find it and pass the question on. Any thread may ask.
#pragma once
#include "core/ServiceRegistry.h"
#include "objects/OMClassMgr.h"
#include "objects/OMIds.h"
#include "platform/OutsideApi.h"

class IObjectManagerForTDCore;
struct LStr;

class ObjManagers {
public:
    // The set of managers, from the service's start to its stop.
    [[nodiscard]] static MgErr Create();  // kArgErr: it is there
    static MgErr Destroy();               // ends the managers, the first one first

    // They are asked in the order in which they came. An error of the manager's Init leaves it in the set.
    // kArgErr: null, or there is no set; then the manager ends.
    [[nodiscard]] static MgErr AddClassMgr(std::unique_ptr<OMClassMgr> mgr);

    static OMClassMgr* GetClassMgr(const TDROMId& idOrNone);  // null: nobody serves it
    static OMClass* GetClass(const TDROMId& idOrNone, OrNull<const JQContext*> context = nullptr, OrNull<Bool32*> created = nullptr);
    static bool IsParent(const TDROMId& ancestorOrNone, const TDROMId& clsOrNone);
    static bool IsSameClass(const TDROMId& a, const TDROMId& b);  // also when neither is known

    // kNoOMClassMgrErr answers an id that nobody serves; names of unknown classes give kNoOMClassErr.
    [[nodiscard]] static MgErr AddClass(const TDROMId& id, const std::string& name, const std::string& localNameOrNone, const std::string& dataNameOrNone);
    [[nodiscard]] static MgErr AddParentForClassId(const TDROMId& cls, const TDROMId& parent, OMParentMark mark);
    static MgErr GetClassDataName(const TDROMId& id, std::string* name);
};

OUTSIDE_API MgErr OMGetClassDataName(const TDROMId& id, OrNull<PStr> name);
MgErr OMGetFirstParent(const TDROMId& id, TDROMId* parent);  // null at the top
bool OMHasImplementsRelation(const TDR& a, const TDR& b);    // of refnum types
bool OMIsAncestor(OrNull<const OMClass*> ancestor, OrNull<const OMClass*> cls);
bool DAZuGenIsParentChild(const TDROMId& a, const TDROMId& b);  // either way round
int32_t OMMatchExactTD(const TDROMId& id);  // a ClassMatch
bool OMIsGenClassRefnumTermHidden(const TDROMId& id);
OUTSIDE_API OMEvent* OMFindClassEvent(const TDROMId& id, int32_t eventCode, const char* unused);  // null; the name doesn't matter

inline OMClass* OMGetClassIfValid(const TDROMId& idOrNone, OrNull<const JQContext*> context)
{
    return idOrNone ? ObjManagers::GetClass(idOrNone, context) : nullptr;
}

OUTSIDE_API constexpr int32_t OMGetClassPropListIds() { return 53; }

extern "C" {

// Libraries tell of events of the sessions that they opened; eventData points to a pointer to the event's parameters.
// kArgErr: no session, no names, or no kind that libraries define. kNoOMClassErr. kFailureErr: the class has no such event.
MgErr OMEventFired2(uint32_t session, LibraryRefnumKind kind, LStrHandle kindName, LStrHandle className, int32_t eventCode,
                    OrNull<LibraryEventData> eventData);
OUTSIDE_API MgErr OMEventFired(uint32_t session, LStrHandle kindName, LStrHandle className, int32_t eventCode, OrNull<LibraryEventData> eventData);
OUTSIDE_API MgErr OMFlushPendingEvents(uint32_t session, LibraryRefnumKind kind, LStrHandle kindName, LStrHandle className);

}  // extern "C"

IObjectManagerForTDCore* GetObjectManagerForTDCore();  // what the types ask of the classes

BasicService* ObjMgrService();  // "ObjMgr"; needs the types
