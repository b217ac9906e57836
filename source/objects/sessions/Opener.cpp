#include "objects/sessions/Opener.h"
#include "context/JQContext.h"
#include "core/DebugStream.h"
#include "core/memory/AutoDeletor.h"
#include "core/threads/ThEvent.h"
#include "data/DataImports.h"
#include "external/DeviceCalls.h"
#include "objects/ObjManagers.h"
#include "objects/sessions/GMSession.h"
#include "objects/sessions/LibraryCalls.h"
#include <optional>

MgErr GetRunningContextRef(uint32_t* reference)
{
    const JQContext* const running = Component<IRunningCode>::Get().GetContextOfRunningClump();
    *reference = running ? running->GetImportedHandle() : 0;
    return running ? kNoErr : kMemErr;
}

// Waits until no other thread is opening the object. Returns false if the object is deleted. Polls, because an event could be deleted with
// the object.
bool WaitWhileBusy(const RefObject* object)
{
    std::optional<DeviceCall> waitsForDevice;  // the other thread may be opening a device that never answers
    while (RefObjLookupRefnum(object, kLockIsHeld)) {
        if (!object->isBusy)
            return true;
        const WithoutRefObjMutex unlocked;
        if (!waitsForDevice)
            waitsForDevice.emplace();
        ThSleep(1);
    }
    return false;
}

bool WaitToOpen(const RefObject* object) { return WaitWhileBusy(object) && object->sessions.empty(); }

MgErr Opener::Find(const TDROMId& id, int32_t index, int32_t lastIndex)
{
    OMClassMgr* const mgr = ObjManagers::GetClassMgr(id);
    const OMClass* const cls = mgr ? mgr->FindClass(id) : nullptr;
    m_takesContext = true;
    if (m_isProxied) {
        if (const MgErr err = m_proxyArgs.Find(ProxyArgs::kOpen, mgr, cls, index, lastIndex, &m_proc, &m_props))
            return err;
        return GetRunningContextRef(&m_context);
    }
    m_props = GMGetClassProps(mgr, cls);
    if (!m_props) {
        DBG_REPORT(kDWarnInternal, "There is not enough information to open a session");
        return kArgErr;
    }
    const MgErr err = m_props->Hook(kProcOpenWithContext).Resolve(&m_proc);
    if (err || m_proc)
        return err ? err : GetRunningContextRef(&m_context);
    m_takesContext = false;
    return m_props->Hook(kProcOpen).Resolve(&m_proc);
}

template <class... Args> MgErr Opener::CallWith(Args... args)
{
    return CallLibrary([&] { return reinterpret_cast<MgErr (*)(Args...)>(m_proc)(args...); });
}

MgErr Opener::Call(OrNull<LStrHandle*> name, uint32_t* session)
{
    if (m_isProxied) {
        CProxyArgs args = m_proxyArgs.ForCall();
        return m_leafClass ? CallWith(name, m_leafClass->className, m_leafClass->address, &args, session, &m_context) : kArgErr;
    }
    if (m_leafClass)
        return m_takesContext ? CallWith(name, m_leafClass->className, m_leafClass->address, session, &m_context)
                              : CallWith(name, m_leafClass->className, m_leafClass->address, session);
    return m_takesContext ? CallWith(name, session, &m_context) : CallWith(name, session);
}

// Closes a session that no object holds, because no program could close it later. Returns `err`.
MgErr Opener::CloseAgain(uint32_t session, MgErr err) const
{
    MgErr (*close)(uint32_t) = nullptr;
    if (!m_isProxied && m_props->Hook(kProcClose).Resolve(&close) == kNoErr && close) {
        const WithoutRefObjMutex unlocked;
        (void)CallLibrary([&] { return close(session); });
    }
    return err;
}

MgErr Opener::Open(RefObject* object, const TDR& refnumType, int32_t index, bool byName)
{
    if (!RefObjLookupRefnum(object, kLockIsHeld))
        return kArgErr;
    if (!byName && !m_takesContext)  // the library is asked later, when the refnum gets a name
        return GMRegisterSesnTDR(nullptr, 0, index, &object, refnumType, m_props->GetCleanupMode(), nullptr);
    AutoDSHandle<LStrHandle> name;
    if (byName)
        if (const MgErr err = CopyRsrcObjNameToStr(object, name.Slot(), -1))
            return err;
    uint32_t session = 0;
    MgErr err;
    {
        const WithoutRefObjMutex unlocked;
        AwaitCloseOf(object);
        err = Call(byName ? name.Slot() : nullptr, &session);
    }
    if (err)
        return err;
    if (!RefObjLookupRefnum(object, kLockIsHeld) || !object->isBusy)  // the object was deleted meanwhile; its place may hold another one
        return CloseAgain(session, kArgErr);
    err = GMRegisterSesnTDR(nullptr, session, index, &object, refnumType, m_props->GetCleanupMode(), nullptr);
    return err ? CloseAgain(session, err) : kNoErr;
}
