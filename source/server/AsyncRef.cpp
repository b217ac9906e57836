#include "server/AsyncRef.h"
#include "core/DebugStream.h"
#include "core/threads/Lock.h"
#include "core/times/Clock.h"
#include "server/refs/KQRef.h"
#include <algorithm>
#include <utility>

constinit CookieJar<AsyncRef*> AsyncRef::M_refJar;

static constinit Lock<"gAsyncRefsLock"> gAsyncRefsLock;
static constinit uint64_t gLastNumber = 0;

static uint64_t NextNumber()
{
    const std::lock_guard lock(gAsyncRefsLock);
    return ++gLastNumber;
}

uint64_t AsyncRef::LastNumber()
{
    const std::lock_guard lock(gAsyncRefsLock);
    return gLastNumber;
}

AsyncRef::AsyncRef(OrNull<AppRefCore*> app) : apro(app), startTime(MilliSecs()), number(NextNumber()) { AddRef(); }

AsyncRef::~AsyncRef()
{
    if (m_cookie)
        M_refJar.DisposeCookie(m_cookie);
}

uint32_t AsyncRef::GetCookie()
{
    if (!m_cookie)
        m_cookie = M_refJar.NewCookie(this);
    return m_cookie;
}

AsyncRef* AsyncRef::FindByCookie(uint32_t cookie)
{
    AsyncRef* found = nullptr;
    return cookie && !M_refJar.GetCookieInfo(cookie, &found) ? found : nullptr;
}

void AsyncRef::DBPrint(const char* prefix) const
{
    DBG_REPORT(kDPrintf, "++++++ " << prefix << ":" << GetClassString() << " (" << static_cast<const void*>(this) << ") (AsyncRef)\n\t\tapro="
                                   << static_cast<const void*>(apro) << "; next=" << static_cast<const void*>(next) << "; uDat="
                                   << static_cast<const void*>(uDat) << "\n\t\terr =" << DbgFmtNum(err, "%4d") << "; eStr=" << eStr.c_str());
}

void MethAsyncRef::DBPrint(const char* prefix) const
{
    AsyncRef::DBPrint(prefix);
    DBG_REPORT(kDPrintf, "... (MethAsyncRef continued)\n\t\tcbak=" << reinterpret_cast<const void*>(cbak) << "; clas=" << DbgFmtHex(clas)
                                                                   << "\n\t\tmsel=" << DbgFmtHex(msel) << "; nPar=" << nPar
                                                                   << "; pVec=" << static_cast<const void*>(pVec));
}

// -- Openings

void GetAppAsyncRef::ReleaseOpened()
{
    if (const uint32_t ref = std::exchange(aRef, 0))
        (void)JQAppRefRelease(ref);
}

void GetAppAsyncRef::Finish(MgErr result, const std::string& errorTextOrNone, OrNull<ConnInfo*> reply)
{
    AsyncRefWithCallback::Finish(result, errorTextOrNone, reply);
    if (err)
        ReleaseOpened();
}

void GetAppAsyncRef::DBPrint(const char* prefix) const
{
    AsyncRef::DBPrint(prefix);
    DBG_REPORT(kDPrintf, "... (GetAppAsyncRef continued)\n\t\tcbak=" << reinterpret_cast<const void*>(cbak) << "; aRef=" << aRef);
}

void GetKQAsyncRef::ReleaseOpened()
{
    if (const uint32_t ref = std::exchange(vRef, 0); KQRefIsARefNum(ref))
        (void)KQRefRelease(ref);
}

void GetKQAsyncRef::DBPrint(const char* prefix) const
{
    AsyncRef::DBPrint(prefix);
    DBG_REPORT(kDPrintf, "... (GetKQAsyncRef continued)\n\t\tcbak=" << reinterpret_cast<const void*>(cbak) << "; vRef=" << vRef);
}

// -- The lists. Units that become idle finish their requests on their own threads.

static AsyncRef** FindLink(AsyncRef** link, OrNull<const AsyncRef*> ref)
{
    while (*link && *link != ref)
        link = &(*link)->next;
    return link;
}

void AddAsyncRef(AsyncRef* refGivenAway)
{
    const std::lock_guard lock(gAsyncRefsLock);
    *FindLink(&refGivenAway->apro->AsyncRefs(), nullptr) = refGivenAway;
}

MgErr RemoveAsyncRef(AppRefCore* app, AsyncRef* ref)
{
    const std::lock_guard lock(gAsyncRefsLock);
    AsyncRef** const link = FindLink(&app->AsyncRefs(), ref);
    if (!*link)
        return kFailureErr;
    *link = std::exchange(ref->next, nullptr);
    return kNoErr;
}

static AsyncRef* TakeNext(AppRefCore* app, OrNull<AsyncRefTest> test, OrNull<const void*> argument)
{
    const std::lock_guard lock(gAsyncRefsLock);
    for (AsyncRef** link = &app->AsyncRefs(); *link; link = &(*link)->next)
        if (AsyncRef* const ref = *link; !test || test(ref, argument)) {
            *link = std::exchange(ref->next, nullptr);
            return ref;
        }
    return nullptr;
}

void AwakenSleepers(AppRefCore* app, OrNull<AsyncRefTest> test, OrNull<const void*> argument, MgErr err, const std::string& errorTextOrNone)
{
    const AppRefCore::Inside inside(app);
    while (AsyncRef* const ref = TakeNext(app, test, argument)) {
        ref->Finish(err, errorTextOrNone, nullptr);
        delete ref;
    }
}

bool AwakenSleeperIfKQMatches(const AsyncRef* ref, const void* unit) { return ref->GetOwnerKQ() == unit; }

uint32_t OldestAsyncRefAge(AppRefCore* app)
{
    const uint32_t now = MilliSecs();
    const std::lock_guard lock(gAsyncRefsLock);
    uint32_t age = 0;
    for (const AsyncRef* ref = app->AsyncRefs(); ref; ref = ref->next)
        age = std::max(age, now - ref->startTime);
    return age;
}

MgErr AsyncRefInit() { return AsyncRef::M_refJar.Create(); }

MgErr AsyncRefUninit()
{
    if (AsyncRef::M_refJar.Size())
        DBG_REPORT(kDWarnInternal, "Clearing AsyncRef jar with cookies still in it");
    return AsyncRef::M_refJar.Dispose();
}
