#include "components/SlowCalls.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "objects/ObjManagers.h"
#include "objects/ObjMgrImports.h"
#include "objects/sessions/GMSession.h"
#include "objects/sessions/LibraryCalls.h"
#include "objects/sessions/Opener.h"
#include "objects/sessions/PendingCloses.h"
#include "objects/sessions/ProxyArgs.h"
#include "objects/sessions/RefnumData.h"
#include "objects/sessions/SessionCleanup.h"
#include "text/strings/StringUtils.h"
#include "types/kinds/refnums/TDRefnum.h"

// Cleanup

static void CloseAtCleanup(void* refnum);
static void CloseForUnit(void* refnum, OrNull<Gexon*> unit);

static int32_t CleanupModeOf(const RefObject& object)
{
    const OMRCGenTypeProps* const props = object.sessions.empty() ? nullptr : GMGetClassProps(object.sessions[0].id);
    if (!props)
        DBG_REPORT(kDPrintf, "GMGetCleanupMode: why isn't a class manager defined yet for this???");
    return props ? props->GetCleanupMode() : int32_t(kNoCleanup);
}

static void RegisterWithUnit(RefObject* object)
{
    IObjMgrImports& imports = Component<IObjMgrImports>::Get();
    Gexon* const unit = imports.GetRunningTopLevelUnit();
    if (!unit)
        DBG_REPORT(kDWarn, "NULL curElem in GMHandleCleanup");
    else if (!RefObjHasUnit(object, unit) && imports.SetCleanupProcWithKQ(CloseForUnit, object, kCleanupWithUnit) && !RefObjAddUnit(object, unit))
        DBG_REPORT(kDWarnInternal, "RTSetCleanupProc thinks should add/remove top level KQ but refObj doesn't. How come???");
}

void RegisterSessionCleanup(RefObject* object, int32_t mode)
{
    if (mode == kModeOfClass)
        mode = CleanupModeOf(*object);
    if (mode == kCleanupWithUnit)
        RegisterWithUnit(object);
    else if (mode != kNoCleanup && mode != kModeOfClass)
        Component<IObjMgrImports>::Get().SetCleanupProc(CloseAtCleanup, object, mode);
}

// Removes the object's entry in the cleanup table. Otherwise the entry would later close new sessions of this object, or of another object
// at the same address.
static void ForgetCleanup(OrNull<RefObject*> object)
{
    constexpr int32_t kRemove = 0;
    IObjMgrImports& imports = Component<IObjMgrImports>::Get();
    while (imports.SetCleanupProcWithKQ(CloseForUnit, object, kRemove)) {
    }
    while (imports.SetCleanupProc(CloseAtCleanup, object, kRemove)) {
    }
}

void ForgetSessions(RefObject* object)
{
    ForgetCleanup(object);
    Component<IObjMgrImports>::Get().UnregisterUDRefnumEvents(object);
    object->units.Clear();
    FreeRefObjSessions(object);
}

// Calls into the library

static constinit BeingClosed<const RefObject*> gObjectsBeingClosed;
void AwaitCloseOf(const RefObject* object) { gObjectsBeingClosed.Await(object); }

void PendingCloses::Gather(const RefObject& object)
{
    // An object without a name is deleted. Another one may get its place, and has nothing to wait for.
    if (!IsUnnamedObj(&object))
        (void)CodeOf([&] { m_mark = gObjectsBeingClosed.Begin(&object); });  // if this fails, other threads don't wait for the end
    m_sessions = object.sessions;
    m_areProxied = object.isProxied;
    m_events = Component<IObjMgrImports>::Get().GetUDRefnumEvents(&object);
    if (KeptDataOf(&object))
        m_sessions[0].id = TDROMId();  // the library hasn't read the data, so it has no session to close
}

MgErr PendingCloses::Close(int32_t index) const
{
    const RefObjSession& session = m_sessions[index];
    if (!session.id)
        return kNoErr;  // the session was never opened
    OMClassMgr* const mgr = ObjManagers::GetClassMgr(session.id);
    const OMClass* const cls = mgr ? mgr->FindClass(session.id) : nullptr;
    const OMRCGenTypeProps* props = GMGetClassProps(mgr, cls);
    if (!props) {
        DBG_REPORT(kDPrintf, "Warning in GMCloseSesnCore: There is not enough information to fully close the session");
        return kNoErr;
    }
    void* proc = nullptr;
    ProxyArgs proxy;
    const MgErr err = m_areProxied ? proxy.Find(ProxyArgs::kClose, mgr, cls, index, int32_t(m_sessions.size()) - 1, &proc, &props)
                                   : props->Hook(kProcClose).Resolve(&proc);
    if (err || !proc)
        return err;
    CProxyArgs args = proxy.ForCall();
    return CallLibrary([&] {
        return m_areProxied ? reinterpret_cast<MgErr (*)(uint32_t, CProxyArgs*)>(proc)(session.session, &args)
                            : reinterpret_cast<MgErr (*)(uint32_t)>(proc)(session.session);
    });
}

MgErr PendingCloses::Call()
{
    MgErr first = kNoErr;
    for (const uint32_t event : m_events)
        (void)GMUnregisterSesnEvents(m_sessions[0].session, m_sessions[0].id, int32_t(event), 0);  // registrations end with the session
    for (int32_t i = int32_t(m_sessions.size()) - 1; i >= 0; i--) {
        const MgErr err = CodeOf([&] { return Close(i); });
        first = first ? first : err;
    }
    m_sessions.clear();
    return first;
}

// Closing

// Ends the sessions of an object. Returns false if other units still use them. An object with a name is kept for other users of the name,
// unless removeNamed is set.
static bool EndSessions(RefObject* object, OrNull<Gexon*> unit, bool removeNamed)
{
    RefObjRemoveUnit(object, unit ? unit : Component<IObjMgrImports>::Get().GetRunningTopLevelUnit());
    if (object->units.Count())
        return false;
    ForgetSessions(object);
    if (removeNamed || IsUnnamedObj(object))
        RemoveRefObj(object, kLockIsHeld);
    return true;
}

// Ends the unit's use of the sessions. Notes in `closes` what is to be closed afterwards, if no other unit uses it. The caller holds the
// mutex.
static void TakeSessions(OrNull<RefObject*> refnum, OrNull<Gexon*> unit, PendingCloses* closes)
{
    if (!RefObjLookupRefnum(refnum, kLockIsHeld) || !refnum->HasOpenSessions())
        return;  // a thread that is still opening them also closes them
    if (unit && !RefObjHasUnit(refnum, unit))
        return;  // the unit has released them before
    closes->Gather(*refnum);
    if (IsSessionRefObj(refnum))
        ReleaseUniquifiedRefObj(refnum, kLockIsHeld, false);
    if (!EndSessions(refnum, unit, false))
        *closes = PendingCloses();
}

static PendingCloses TakeSessions(OrNull<RefObject*> refnum, OrNull<Gexon*> unit)
{
    PendingCloses closes;
    const ThMutexHolder hold(gRefObjMutex);
    TakeSessions(refnum, unit, &closes);
    return closes;
}

MgErr GMCloseSesn(OrNull<RefObject*> refnum)
{
    return CodeOf([&] { return TakeSessions(refnum, nullptr).Call(); });
}

// Closes a unit's sessions without waiting for the result.
static void CloseForUnit(void* argument, OrNull<Gexon*> unit)
{
    (void)CodeOf([&] {
        PendingCloses closes = TakeSessions(static_cast<RefObject*>(argument), unit);
        if (!closes.IsEmpty())
            MakeSlowCall([closes]() mutable { (void)closes.Call(); });
    });
}
static void CloseAtCleanup(void* refnum) { CloseForUnit(refnum, nullptr); }

// Deletes the object without calling the library. An object that is being opened is left to its opener.
static void Dispose(OrNull<RefObject*> refnum, bool removeNamed)
{
    const ThMutexHolder hold(gRefObjMutex);
    if (RefObjLookupRefnum(refnum, kLockIsHeld) && !refnum->isBusy)
        (void)EndSessions(refnum, nullptr, removeNamed);
}

// Deletes the object and clears the refnum. The caller holds the mutex: without it, another object could take this one's address and be
// deleted instead.
static void DisposeAndClear(RefObject** refnum)
{
    Dispose(*refnum, false);
    if (!RefObjLookupRefnum(*refnum, kLockIsHeld))
        *refnum = nullptr;
}

void TakeSessionsAndDispose(RefObject** refnumInOut, PendingCloses* closes)
{
    TakeSessions(*refnumInOut, nullptr, closes);
    DisposeAndClear(refnumInOut);  // also deletes an object that never had a session
}

MgErr GMDisposeSesnInternal(RefObject** refnumInOut)
{
    if (!refnumInOut)
        return kArgErr;
    return CodeOf([&] {
        PendingCloses closes;
        {
            const ThMutexHolder hold(gRefObjMutex);
            TakeSessionsAndDispose(refnumInOut, &closes);
        }
        return closes.Call();
    });
}

MgErr GMDisposeSesnPrivate(RefObject** refnumInOut)
{
    if (!refnumInOut)
        return kArgErr;
    const ThMutexHolder hold(gRefObjMutex);
    DisposeAndClear(refnumInOut);
    return kNoErr;
}

MgErr UDUnregisterSesn(RefObject** refnumInOut) { return GMDisposeSesnPrivate(refnumInOut); }
void GMCloseRefObjSesn(RefObject* refnum) { Dispose(refnum, false); }

MgErr GMRegisterCleanupForCleanOnIdleWithKQ(RefObject* refnum)
{
    const ThMutexHolder hold(gRefObjMutex);
    if (RefObjLookupRefnum(refnum, kLockIsHeld))
        RegisterSessionCleanup(refnum, kCleanupWithUnit);
    return kNoErr;
}

// By the session

MgErr UDRemoveSesnKind(uint32_t session, OrNull<LStrHandle> kindName, OrNull<LStrHandle> className, LibraryRefnumKind kind, int32_t)
{
    return CodeOf([&]() -> MgErr {
        if (!TDRRefnum(TDRUserDefinedDAZu(kind, StdStringFromLStr(kindName).c_str(), StdStringFromLStr(className).c_str())))
            return kFailureErr;
        const ThMutexHolder hold(gRefObjMutex);
        Dispose(GMFindObjectOfSession(session, StdStringFromLStr(kindName)), true);
        return kNoErr;
    });
}

MgErr UDRemoveSesn(uint32_t session, OrNull<LStrHandle> kindName, OrNull<LStrHandle> className, Bool32 unregister)
{
    return UDRemoveSesnKind(session, kindName, className, kRefUserDefined, unregister);
}
