/*
 * Opens the session behind a refnum when it is first needed. GMOpenSesnCore checks the arguments
 * and picks one of two ways: classes with strict inheritance get a session for each library
 * involved, others get a single one. For the single session, the open procedure is found with
 * gRefObjMutex released, and the state of the refnum is then checked again before opening.
 */
#include "context/JQContext.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "objects/sessions/ClassDefinition.h"
#include "objects/ObjManagers.h"
#include "objects/sessions/GMSession.h"
#include "objects/sessions/Opener.h"
#include "types/core/DSTM.h"
#include "types/kinds/refnums/RefnumServices.h"

static bool IsOpen(OrNull<const RefObject*> refnum) { return RefObjLookupRefnum(refnum, kLockIsHeld) && refnum->HasOpenSessions(); }

// Opens the refnum's session unless it is open. The caller holds the mutex.
static MgErr OpenUnlessOpen(Opener* opener, RefObject** refnum, const TDR& type, bool byName)
{
    // A refnum that is null or whose object is gone gets a new object, which is written back to
    // the caller even if opening then fails.
    if (!RefObjLookupRefnum(*refnum, kLockIsHeld))
        if (const MgErr err = RefObjFindOrCreate(nullptr, refnum, type, kLockIsHeld, nullptr, gMyComputerJQContext))
            return err;
    RefObject* const object = *refnum;
    // False means that nothing is left to open here, which counts as success.
    if (!WaitToOpen(object))
        return kNoErr;
    // Marks the object while it is being opened, because Dispose leaves busy objects to their
    // opener.
    const BusyRefObj busy(object);
    return opener->Open(object, type, 0, byName);
}

static MgErr OpenSession(const TDROMId& id, RefObject** refnum, const TDR& type, bool byName)
{
    const ThMutexHolder hold(gRefObjMutex);
    if (IsOpen(*refnum)) {
        if (!byName)
            DBG_REPORT(kDWarnInternal, "Prop Node without refnum should never skip Open Session");
        return kNoErr;
    }
    Opener opener;
    MgErr err;
    {
        // Other threads may open or delete the object while the mutex is free. The check above is
        // therefore out of date afterwards, and OpenUnlessOpen repeats it.
        const WithoutRefObjMutex unlocked;  // this may load the library
        err = opener.Find(id, 0, 0);
    }
    // A class without an open procedure succeeds without a session, and no object is created for
    // it.
    return err || !opener.HasProc() ? err : OpenUnlessOpen(&opener, refnum, type, byName);
}

static bool HasStrictInheritance(const TDROMId& id)
{
    const OMClassMgr* const mgr = ObjManagers::GetClassMgr(id);
    return mgr && mgr->GetRCProps() && mgr->GetRCProps()->GetInheritanceMode() == kMatchParents;
}

static MgErr GMOpenSesnCore(OrNull<const GMRCClassDefinition*> definition, OrNull<const char*> kindName, OrNull<const char*> className,
                            RefnumKind kind, RefObject** refnum, const DSTM* map, int32_t index, bool byName)
{
    return CodeOf([&]() -> MgErr {
        if (!refnum || !map || !map->GetTME(index).GetTD())
            return kArgErr;
        const TDR& type = map->GetTME(index).GetTD();
        const TDRUserDefinedDAZu id(kind, kindName, className);
        // The definition matters only for the first way, where it limits the leaf class to those
        // that compiled code knows.
        return HasStrictInheritance(id) ? OpenSessionsOfAllLibraries(definition, id, refnum, type, byName) : OpenSession(id, refnum, type, byName);
    });
}

MgErr GMOpenSesn(OrNull<const char*> kindName, OrNull<const char*> className, LibraryRefnumKind kind, RefObject** refnumInOut, const DSTM* map,
                 int32_t tmi, Bool32 byName)
{
    return GMOpenSesnCore(nullptr, kindName, className, kind, refnumInOut, map, tmi, byName);
}

MgErr GMOpenSesnWithClassDef(const GMRCClassDefinition* definition, LibraryRefnumKind kind, RefObject** refnumInOut, const DSTM* map,
                             int32_t tmi, Bool32 byName)
{
    if (!definition)
        return kArgErr;
    const MgErr err = GMOpenSesnCore(definition, definition->Text(definition->kindName), definition->Text(definition->className), kind, refnumInOut, map,
                                     tmi, byName);
    // Only a failed open goes on from here. TakeSessions releases a uniquified object only if it
    // has open sessions, so after a failure the release has to happen here. The object is looked
    // up again because it may be gone by now.
    if (!err || !refnumInOut)
        return err;
    const ThMutexHolder hold(gRefObjMutex);
    if (RefObjLookupRefnum(*refnumInOut, kLockIsHeld) && IsSessionRefObj(*refnumInOut))
        ReleaseUniquifiedRefObj(*refnumInOut, kLockIsHeld, false);
    return err;
}
