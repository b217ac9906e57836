/*
 * Translates between refnums and the session numbers that libraries use. The exported functions
 * differ mainly in which results they require; they meet in GetSession, which clears the results,
 * and Read, which pins the object while it copies from it. With a class definition, the session
 * that serves that class is chosen, otherwise the first one. The reverse search goes through the
 * object list under gRefObjMutex.
 */
#include "objects/sessions/GMSession.h"
#include "objects/sessions/ClassDefinition.h"

namespace {

// Keeps an object from being deleted while in scope. Get returns null if it isn't one.
class PinnedObject {
public:
    // Tries the mark first, which avoids the mutex. If marking is off or fails, the mutex is taken
    // and held for the whole life of this pin, even when the lookup then finds no object.
    explicit PinnedObject(const RefObject* refnum) : m_isMarked(gUseObjMgrCookieHack && ObjTableTryMark(refnum))
    {
        if (!m_isMarked)
            ThMutexAcquire(gRefObjMutex);
        m_object = m_isMarked || RefObjLookupRefnum(refnum, kLockIsHeld) ? refnum : nullptr;
    }
    ~PinnedObject()
    {
        // Must undo what the constructor did. m_isMarked is const, so the choice can't change in
        // between.
        if (m_isMarked)
            ObjTableUnmark(m_object);
        else
            ThMutexRelease(gRefObjMutex);
    }
    // A copy would unmark the object or release the mutex a second time.
    PinnedObject(const PinnedObject&) = delete;
    PinnedObject& operator=(const PinnedObject&) = delete;
    const RefObject* Get() const { return m_object; }

private:
    const bool m_isMarked;
    const RefObject* m_object;
};

}  // namespace

// Finds the session for a class. Each session serves its own class and the ancestors of that, up to the class of the next session.
static int32_t FindSessionOfClass(const RefObject& object, const std::string& className)
{
    // Example: D descends from C, C from B, B from A, and the sessions belong to B (index 0) and D
    // (index 1). Index 1 is tried first and covers D and C, stopping at B. Index 0 covers B and A.
    // So C gives 1, A gives 0, and an unrelated name gives -1.
    for (int32_t i = int32_t(object.sessions.size()) - 1; i >= 0; i--) {
        const RefObjClassDef* const next = i ? object.sessions[i - 1].classDef : nullptr;
        for (const RefObjClassDef* def = object.sessions[i].classDef; def && def != next; def = def->parent)
            if (def->name == className)
                return i;
    }
    return -1;
}

// Optional results besides the session. Each pointer may be null.
struct Details {
    int32_t* hasId = nullptr;
    GMSesnInfo* info = nullptr;
    uint32_t* pair = nullptr;
};

// Returns early without writing if there is no object, no open session or no session for the
// class. The zeros from GetSession then remain, but info keeps what the caller had in it.
static void Read(const RefObject* refnum, OrNull<const GMRCClassDefinition*> definition, uint32_t* session, const Details& details)
{
    const PinnedObject pinned(refnum);
    const RefObject* const object = pinned.Get();
    if (!object || !object->HasOpenSessions())
        return;
    const int32_t index = definition ? FindSessionOfClass(*object, definition->Text(definition->className)) : 0;
    if (index < 0)
        return;
    const RefObjSession& found = object->sessions[index];
    *session = found.session;
    if (details.hasId)
        *details.hasId = found.id.IsValid();
    // High half first: 0x0000000500000007 becomes 5 and 7.
    if (details.pair) {
        details.pair[0] = uint32_t(object->uniqueNumber >> 32);
        details.pair[1] = uint32_t(object->uniqueNumber);
    }
    // The second number is the last index, not the count: the middle one of three sessions gives 1
    // and 2.
    if (details.info)
        *details.info = {found.classDef ? found.classDef->name.c_str() : nullptr, uint32_t(index), uint32_t(object->sessions.size() - 1), object->isProxied};
}

// Clears the results before checking the arguments, so they are defined even when kArgErr is
// returned. A refnum without a session is no error: the result is kNoErr with session 0.
static MgErr GetSession(OrNull<const RefObject*> refnum, OrNull<const GMRCClassDefinition*> definition, uint32_t* session,
                        const Details& details)
{
    if (session)
        *session = 0;
    if (details.hasId)
        *details.hasId = 0;
    if (details.pair)
        details.pair[0] = details.pair[1] = 0;
    if (!session)
        return kArgErr;
    if (refnum)
        Read(refnum, definition, session, details);
    return kNoErr;
}

MgErr GMCookieToSesn(OrNull<const RefObject*> refnum, uint32_t* session, OrNull<Bool32*> hasId) { return GetSession(refnum, nullptr,
    session, {.hasId = hasId}); }

// Here a null refnum is an error, whereas UDCookieToSesn passes it on and reports success with
// session 0.
MgErr GMHandleToSesn(const RefObject* const* refnum, uint32_t* session, OrNull<Bool32*> hasId)
{
    return refnum && *refnum ? GMCookieToSesn(*refnum, session, hasId) : kArgErr;
}

MgErr UDCookieToSesn(OrNull<const RefObject* const*> refnum, uint32_t* session) { return GMCookieToSesn(refnum ? *refnum : nullptr,
    session, nullptr); }

MgErr UDCookieToName(LStrHandle* name, OrNull<const RefObject* const*> refnum)
{
    return CopyRsrcObjNameToStr(refnum ? *refnum : nullptr, name, -1);
}

MgErr GMCookieAndClassToSesn(OrNull<const RefObject*> refnum, OrNull<const GMRCClassDefinition*> definition, uint32_t* session,
                             OrNull<Bool32*> hasId)
{
    return GetSession(refnum, definition, session, {.hasId = hasId});
}

MgErr GMCookieAndClassToSesnExt(OrNull<const RefObject*> refnum, OrNull<const GMRCClassDefinition*> definition, uint32_t* session,
                                GMSesnInfo* info, OrNull<Bool32*> hasId)
{
    return info ? GetSession(refnum, definition, session, {hasId, info}) : kArgErr;
}

// The pair is required here and info is optional; in GMCookieAndClassToSesnExt info is required.
MgErr GMCookieAndClassToSesnExt2(OrNull<const RefObject*> refnum, OrNull<const GMRCClassDefinition*> definition, uint32_t* session,
                                 OrNull<GMSesnInfo*> info, uint32_t* pair, OrNull<Bool32*> hasId)
{
    return pair ? GetSession(refnum, definition, session, {hasId, info, pair}) : kArgErr;
}

// The mutex is released on return, so a caller that goes on to use the object must hold it around
// the call too, as UDRemoveSesnKind does. Session 0 finds nothing.
RefObject* GMFindObjectOfSession(uint32_t session, const std::string& kindNameOrNone)
{
    const ThMutexHolder hold(gRefObjMutex);
    for (int32_t i = 0; session && i < RefObjListCount(false); i++) {
        RefObject* const object = RefObjAt(i, false);
        // The kind name must match as well, since libraries choose their session numbers
        // independently.
        if (RefObjFindSession(object, session) >= 0 && object->kindName == kindNameOrNone)
            return object;
    }
    return nullptr;
}
