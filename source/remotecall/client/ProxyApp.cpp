#include "remotecall/client/ProxyApp.h"
#include "components/PostWork.h"
#include "context/JQContext.h"
#include "core/DebugStream.h"
#include "core/threads/ThThread.h"
#include "remotecall/ServerLog.h"
#include "server/JQTargetRef.h"
#include "server/objects/JQObjRef.h"
#include "server/ProjRef.h"
#include "server/proxy/PxCallees.h"
#include "server/refs/Opening.h"
#include "units/Gexon.h"
#include <algorithm>

ProxyApp::ProxyApp(JQContext* context, const std::string& machine, const NCAddr& peer)
    : AppRefCore(context), m_machine(machine), m_peer(peer), m_selfRef(NewUncountedAppRef())
{
    context->Observers().push_back(this);
}

ProxyApp::~ProxyApp()
{
    (void)FreeAppRef(m_selfRef);
    if (JQContext::IsValidContext(GetContext()))
        std::erase(GetContext()->Observers(), static_cast<CntxtObserver*>(this));
}

MgErr ProxyApp::Connected(ClientConnectionPtr* connection) const
{
    *connection = Connection();
    return *connection ? (*connection)->Status() : kConnClosedErr;
}

bool ProxyApp::Equal(const AppRefCore* other) const
{
    if (other->IsThisApp())
        return false;
    const auto* const proxy = static_cast<const ProxyApp*>(other);
    return m_connection && proxy->m_connection && NCAddrEqual(&m_peer, &proxy->m_peer);
}

void ProxyApp::DPrintfAppRef(OrNull<const char*> format, ...) const
{
    va_list args;
    va_start(args, format);
    const std::string text = FormatLine(format, args, "ProxyApp*");
    va_end(args);
    DBG_REPORT(kDPrintf, text.c_str() << ": @" << static_cast<const void*>(this) << "; \t\tappRefCount=" << NumAppRefs() << "; m_kqroRefCount="
                                      << m_kqroRefCount << "; m_connInfo=" << DbgFmtHex(m_connection));
}

// -- Requests

bool ProxyApp::EndRequest(OrNull<AsyncRef*> request, MgErr err, const std::string& textOrNone, OrNull<ConnInfo*> reply)
{
    if (!request || RemoveAsyncRef(this, request))
        return false;
    const Inside inside(this);
    const std::unique_ptr<AsyncRef> ending(request);
    request->Finish(err, textOrNone, reply);
    return true;
}

void ProxyApp::TimeIsUp(void* cookie)
{
    if (AsyncRef* const request = AsyncRef::FindByCookie(uint32_t(reinterpret_cast<uintptr_t>(cookie))))
        (void)static_cast<ProxyApp*>(request->apro)->EndRequest(request, kUnresponsiveErr, "", nullptr);
}

// -- The end

int32_t ProxyApp::DieIfUnreferenced()
{
    const int32_t count = NumAppRefs();
    if (!count && !m_kqroRefCount && !m_hasEnded)
        End();
    return count;
}

void ProxyApp::End()
{
    const Inside inside(this);
    m_hasEnded = true;
    const auto connection = Connection();
    m_connection = 0;
    if (connection)
        connection->LetGo();
    AwakenAllSleepers(this, kConnClosedErr, "");
}

// Called when the context closes. Releases the units that stand in for those of the other machine.
void ProxyApp::Notify(std::unique_ptr<CntxtNotification> notification)
{
    const Inside inside(this);
    CookieList refs;
    (void)gKQRefJar.GetCookieList(refs);
    for (int32_t i = 0; i < refs.Count(); i++)
        if (KQRef* ref = nullptr; !gKQRefJar.GetCookieInfo(refs.At(i), &ref) && ref->app == this)
            (void)ReleaseUnit(ref);
    if (!m_hasEnded)
        End();
}

MgErr ProxyApp::ReleaseAppRef(uint32_t appRef)
{
    if (appRef == m_selfRef)
        return kNoErr;
    const Inside inside(this);
    if (const auto connection = Connection())
        connection->ReleaseServerRef(connection->jqAppRefs, appRef);
    const MgErr err = FreeAppRef(appRef);
    if (!err && IsVerboseServerLog())
        DPrintfAppRef("ProxyApp::ReleaseAppRef: disposed ref=0x%08lx", static_cast<unsigned long>(appRef));
    (void)DieIfUnreferenced();
    return err;
}

// -- Units

static void ReleaseOnMainThread(uint32_t number)
{
    if (KQRef* const ref = ResolveKQRef(number))
        (void)ref->app->Release(ref);
}

MgErr ProxyApp::Release(KQRef* ref)
{
    if (ThIsStartUpThread())
        return ReleaseUnit(ref);
    return PostWork<ReleaseOnMainThread>({.disturbs = Disturbs::kEvents}, ref->selfRef);
}

MgErr ProxyApp::ReleaseUnit(KQRef* ref)
{
    Gexon* const standIn = ref->targetKQ;  // null if the unit has been removed
    if (standIn && standIn->Kind() != kPxCalleeKQ) {
        DBG_REPORT(kDWarn, "ProxyApp::Release: releasing a non-pxCallee!");
        return kArgErr;
    }
    const Inside inside(this);
    if (const auto connection = Connection(); connection && ref->kqroFlags & kKqroAutoRelease)
        (void)connection->kqRefs.TakeServer(ref->selfRef);  // the peer releases the reference when the run ends
    else if (connection)
        connection->ReleaseServerRef(connection->kqRefs, ref->selfRef);
    if (standIn && ref->targetDS && ref->targetDS != standIn->m_execution.dataBlock)
        DisposePxCalleeDS(standIn, ref->targetDS);
    KqroReleaseCore(ref);
    m_kqroRefCount--;
    if (standIn)
        UnitHasNoRefs(standIn);
    (void)DieIfUnreferenced();
    return kNoErr;
}

// Closes a unit to which this ProxyApp has no more references. It stays open if a newer ProxyApp uses it, which was made after this one
// had lost its connection.
void ProxyApp::UnitHasNoRefs(Gexon* standIn)
{
    const auto isMine = [this](uint32_t number) {
        KQRef* ref = nullptr;
        return !gKQRefJar.GetCookieInfo(number, &ref) && ref->app == this;
    };
    if (std::ranges::any_of(RefsOfKQ(standIn), isMine))
        return;
    AwakenSleepers(this, AwakenSleeperIfKQMatches, standIn, kBadKQRefErr, "");
    DestroyObjRefsIn(standIn, this);
    CloseUnitWithoutRefs(standIn, true);
}

// -- Objects, projects and targets

template <class Ref, class Dispose>
static MgErr ReleaseRef(const ProxyApp& app, CRefPair ClientConnection::*pairs, Ref* ref, bool destroys, Dispose dispose)
{
    ClientConnectionPtr connection;
    const MgErr status = app.Connected(&connection);
    const bool isOwned = ref->GetObroFlags() & kObroOwnedByKQ;
    if (isOwned && !destroys)
        return status;
    if (connection && isOwned)
        (void)(*connection.*pairs).TakeServer(ref->SelfRef());  // the peer's reference belongs to its unit, too, and is released with it
    else if (connection)
        connection->ReleaseServerRef(*connection.*pairs, ref->SelfRef());
    const MgErr err = dispose(ref);
    return status ? status : err;
}

MgErr ProxyApp::ReleaseObjRef(JQObjRef* ref) { return ReleaseRef(*this, &ClientConnection::jqObjRefs, ref, false, ObroReleaseCore); }
MgErr ProxyApp::DestroyObjRef(JQObjRef* ref) { return ReleaseRef(*this, &ClientConnection::jqObjRefs, ref, true, ObroReleaseCore); }
MgErr ProxyApp::ReleaseProjRef(ProjRef* ref) { return ReleaseRef(*this, &ClientConnection::projRefs, ref, false, [](ProjRef*) { return kNoErr; }); }
MgErr ProxyApp::DestroyProjRef(ProjRef* ref) { return ReleaseRef(*this, &ClientConnection::projRefs, ref, true, [](ProjRef*) { return kNoErr; }); }
MgErr ProxyApp::ReleaseJQTargetRef(JQTargetRef* ref) { return ReleaseRef(*this, &ClientConnection::jqTargetRefs, ref, false,
    JQTargetRefReleaseCore); }
MgErr ProxyApp::DestroyJQTargetRef(JQTargetRef* ref) { return ReleaseRef(*this, &ClientConnection::jqTargetRefs, ref, true,
    JQTargetRefReleaseCore); }
