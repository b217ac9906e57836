#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "objects/ObjMgrImports.h"
#include "objects/sessions/GMSession.h"
#include "objects/sessions/GenClass.h"
#include "objects/sessions/SessionCleanup.h"

static int32_t CleanupModeOf(const TDROMId& id)
{
    const OMRCGenTypeProps* const props = GMGetClassProps(id);
    return props ? props->GetCleanupMode() : kNoCleanup;
}

static void CloseAtCleanup(void* refnum) { (void)GMCloseSesn(static_cast<RefObject*>(refnum)); }
static void CloseForUnit(void* refnum, Gexon* unit);

void RegisterSessionCleanup(RefObject* object, int32_t mode)
{
    IObjMgrImports& imports = Component<IObjMgrImports>::Get();
    if (mode == kModeOfClass)
        mode = object->sessions.empty() ? int32_t(kNoCleanup) : CleanupModeOf(object->sessions[0].id);
    if (mode == kNoCleanup)
        return;
    if (mode != kCleanupWithUnit) {
        imports.SetCleanupProc(CloseAtCleanup, object, mode);
        return;
    }
    Gexon* const unit = imports.GetRunningTopLevelUnit();
    if (unit && !RefObjHasUnit(object, unit) && imports.SetCleanupProcWithKQ(CloseForUnit, object, mode))
        RefObjAddUnit(object, unit);
}

namespace {
// A call that closes one session.
struct PendingClose {
    MgErr (*close)(uint32_t session) = nullptr;
    uint32_t session = 0;
};
}  // namespace

// Errors of one call don't keep the others from being made.
static MgErr CallPendingCloses(const std::vector<PendingClose>& calls)
{
    MgErr first = kNoErr;
    for (auto call = calls.rbegin(); call != calls.rend(); ++call) {
        const MgErr err = CallLibrary([&] { return call->close(call->session); });
        first = first ? first : err;
    }
    return first;
}

static MgErr GatherCloses(const RefObject& object, std::vector<PendingClose>* calls)
{
    MgErr first = kNoErr;
    for (const RefObjSession& session : object.sessions) {
        const OMRCGenTypeProps* const props = GMGetClassProps(session.id);
        if (!props) {
            DBG_REPORT(kDPrintf, "Warning in GMCloseSesnCore: There is not enough information to fully close the session");
            continue;
        }
        PendingClose call{nullptr, session.session};
        const MgErr err = props->Hook(kProcClose).Resolve(&call.close);
        first = first ? first : err;
        if (call.close)
            calls->push_back(call);
    }
    return first;
}

// The object of a named session stays, without it. The caller holds the mutex.
static void DropSessions(RefObject* object)
{
    FreeRefObjSessions(object);
    if (IsUnnamedObj(object))
        RemoveRefObj(object, false);
}

// A null unit is that of the running clump. While other units use the sessions they stay open.
static bool LetGoOfUnit(RefObject* object, Gexon* unit)
{
    if (!unit)
        unit = Component<IObjMgrImports>::Get().GetRunningTopLevelUnit();
    RefObjRemoveUnit(object, unit);
    return object->units.Count() == 0;
}

static void ForgetCleanup(RefObject* object)
{
    constexpr int32_t kRemove = 0;
    IObjMgrImports& imports = Component<IObjMgrImports>::Get();
    if (CleanupModeOf(object->sessions[0].id) == kCleanupWithUnit)
        imports.SetCleanupProcWithKQ(CloseForUnit, object, kRemove);
    else
        imports.SetCleanupProc(CloseAtCleanup, object, kRemove);
}

static MgErr CloseSessions(RefObject* refnum, Gexon* unit, bool forgetCleanup, bool callLibrary)
{
    std::vector<PendingClose> calls;
    MgErr err = kNoErr;
    {
        const ThMutexHolder hold(gRefObjMutex);
        if (!RefObjLookupRefnum(refnum, false) || !refnum->HasOpenSessions())
            return kNoErr;  // who is opening them closes them, too
        if (forgetCleanup)
            ForgetCleanup(refnum);
        if (!LetGoOfUnit(refnum, unit))
            return kNoErr;
        if (callLibrary)
            err = CodeOf([&] { return GatherCloses(*refnum, &calls); });
        DropSessions(refnum);
    }
    const MgErr closeErr = CallPendingCloses(calls);
    return closeErr ? closeErr : err;
}

static void CloseForUnit(void* refnum, Gexon* unit) { (void)CloseSessions(static_cast<RefObject*>(refnum), unit, false, true); }

MgErr GMCloseSesn(RefObject* refnum) { return CloseSessions(refnum, nullptr, false, true); }

static MgErr Dispose(RefObject** refnum, bool callLibrary)
{
    if (!refnum)
        return kArgErr;
    const MgErr err = CloseSessions(*refnum, nullptr, true, callLibrary);
    if (!RefObjLookupRefnum(*refnum, true))
        *refnum = nullptr;
    return err;
}

MgErr GMDisposeSesnInternal(RefObject** refnum) { return Dispose(refnum, true); }
MgErr GMDisposeSesnPrivate(RefObject** refnum) { return Dispose(refnum, false); }
MgErr UDUnregisterSesn(RefObject** refnum) { return Dispose(refnum, false); }

MgErr GMRegisterCleanupForCleanOnIdleWithKQ(RefObject* refnum)
{
    const ThMutexHolder hold(gRefObjMutex);
    if (RefObjLookupRefnum(refnum, false))
        RegisterSessionCleanup(refnum, kCleanupWithUnit);
    return kNoErr;
}
