#include "core/DebugStream.h"
#include "objects/OMClass.h"
#include "objects/ObjManagers.h"
#include "objects/ObjTableCookies.h"
#include "objects/RefObject.h"
#include "text/strings/StringUtils.h"
#include "types/kinds/refnums/TDIOBaseDAZu.h"

// -- The tree of classes. Nodes are never deleted, because sessions point to them.

static RefObjClassDef* FindOrAddClassDef(std::unique_ptr<RefObjClassDef>* first, const std::string& name, OrNull<const RefObjClassDef*> parent)
{
    std::unique_ptr<RefObjClassDef>* place = first;
    while (*place && (*place)->name != name)
        place = &(*place)->sibling;
    if (!*place)
        *place = std::make_unique<RefObjClassDef>(name, parent);
    return place->get();
}

static std::string ClassNameOf(const TDROMId& id)
{
    std::string name;
    if (ObjManagers::GetClassDataName(id, &name) == kNoErr)
        return name;
    const char* const own = TDRIOBaseDAZu(id).GetIOClassName();
    return own ? own : "";
}

static RefObjClassDef* ClassDefOf(const TDROMId& id)
{
    static std::unique_ptr<RefObjClassDef> firstRoot;
    TDROMId parentId;
    (void)OMGetFirstParent(id, &parentId);
    if (!parentId)
        return FindOrAddClassDef(&firstRoot, ClassNameOf(id), nullptr);
    RefObjClassDef* const parent = ClassDefOf(parentId);
    return FindOrAddClassDef(&parent->child, ClassNameOf(id), parent);
}

// Sessions

MgErr AllocRefObjSessions(RefObject* object, int32_t count)
{
    if (!object->sessions.empty() && int32_t(object->sessions.size()) == count)
        return kNoErr;
    if (!object->sessions.empty()) {
        DBG_REPORT(kDWarnInternal, "previously allocated sessions were not freed?");
        FreeRefObjSessions(object);
    }
    object->units.Clear();
    const MgErr err = CodeOf([&] { object->sessions.resize(count); });
    if (!err)
        ObjTableRegister(object, true);
    return err;
}

void FreeRefObjSessions(RefObject* object)
{
    if (object->sessions.empty())
        return;
    ObjTableRegister(object, false);  // waits for threads that read the sessions without the mutex
    object->sessions.clear();
    if (object->units.Count())
        DBG_REPORT(kDWarnInternal, "Why do we have " << object->units.Count() << " toplevel KQs still listed when we are deleting a session???");
    object->units.Clear();
}

static RefObjSession* SessionAt(RefObject* object, int32_t index, const char* toldWithoutAny)
{
    if (uint32_t(index) < object->sessions.size())
        return &object->sessions[index];
    DBG_REPORT(kDWarnInternal, (object->sessions.empty() ? toldWithoutAny : "session index out of range"));
    return nullptr;
}

void SetRefObjSession(RefObject* object, uint32_t sessionOrNone, int32_t index)
{
    if (RefObjSession* entry = SessionAt(object, index, "Need to allocate session before calling setSession"))
        entry->session = sessionOrNone;
}

void SetRefObjSessionId(RefObject* object, const TDROMId& id, int32_t index)
{
    RefObjSession* const entry = SessionAt(object, index, "Need to allocate session before calling setId");
    if (!entry)
        return;
    entry->classDef = ClassDefOf(id);
    entry->id = id;
}

int32_t RefObjFindSession(const RefObject* object, uint32_t session)
{
    const auto found = std::ranges::find(object->sessions, session, &RefObjSession::session);
    return found == object->sessions.end() ? -1 : int32_t(found - object->sessions.begin());
}

RefObject* RefObjOwnerSession(OrNull<RefObject*> object)
{
    while (object && object->kind != kRefObjUserDefined && object->owner)
        object = object->owner;
    return object;
}

int32_t GMRefObjHasOpenSesn(OrNull<const RefObject*> refnum)
{
    const ThMutexHolder hold(gRefObjMutex);
    return RefObjLookupRefnum(refnum, kLockIsHeld) && refnum->HasOpenSessions() && refnum->sessions[0].session;
}

// Units

bool RefObjHasUnit(const RefObject* object, Gexon* unit) { return object->units.Find(unit) >= 0; }
int32_t RefObjRemoveUnit(RefObject* object, Gexon* unit) { return object->units.Remove(unit); }
int32_t RefObjAddUnit(RefObject* object, Gexon* unit) { return !RefObjHasUnit(object, unit) && !object->units.Insert(unit, kListEnd); }
