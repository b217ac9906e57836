// The table of connections.
#include "core/DebugStream.h"
#include "core/lists/CookieJar.h"
#include "core/SingletonDeletors.h"
#include "core/threads/Lock.h"
#include "remotecall/ConnInfo.h"
#include <optional>

static constinit CookieJar<ConnInfo*> gConnections;
// Guards the table. A look-up returns a connection that is already held, so that it can't be destroyed in between.
static constinit Lock<"gConnectionsLock"> gConnectionsLock;

static std::optional<GivenRefs> gGivenToMachines;

MgErr InitConnections()
{
    if (!gGivenToMachines)
        gGivenToMachines.emplace();
    return gConnections.IsValid() ? kNoErr : gConnections.Create();
}

void DisposeConnections()
{
    for (const ConnInfoPtr& connection : AllConnections())
        if (connection->Close(kArgErr))
            connection->Forget();
    (void)gConnections.Dispose();
    gGivenToMachines.reset();
}

uint32_t ConnInfo::Received(const TDR& refnumType, uint32_t refnum)
{
    const bool isKnown = refnumType.IsJQObjRef() ? m_givenObjects.Has(refnumType, refnum)
                                                 : gGivenToMachines && gGivenToMachines->Has(refnumType, refnum, Peer().ip);
    return isKnown ? refnum : 0;
}

uint32_t ConnInfo::Sent(const TDR& refnumType, uint32_t refnum)
{
    if (refnumType.IsJQObjRef())
        m_givenObjects.Add(refnumType, refnum);
    else if (gGivenToMachines)
        gGivenToMachines->Add(refnumType, refnum, Peer().ip);
    return refnum;
}

int32_t TSConnectionCount() { return gConnections.Size(); }

ConnInfoPtr FindConnection(uint32_t cookie)
{
    const std::lock_guard lock(gConnectionsLock);
    ConnInfo* found = nullptr;
    return cookie && !gConnections.GetCookieInfo(cookie, &found) ? found->Held() : nullptr;
}

std::vector<ConnInfoPtr> AllConnections()
{
    std::vector<ConnInfoPtr> all;
    CookieList cookies;
    if (gConnections.GetCookieList(cookies))
        DBG_REPORT(kDPrintf, "TSCloseAllServerConns: error getting cookie list");
    for (int32_t i = 0; i < cookies.Count(); i++)
        if (ConnInfoPtr connection = FindConnection(cookies.At(i)))
            all.push_back(std::move(connection));
    return all;
}

bool ConnInfo::Remember()
{
    m_cookie = gConnections.NewCookie(this);
    if (m_cookie)
        m_self = Held();
    return m_cookie;
}

void ConnInfo::Forget()
{
    {
        const std::lock_guard lock(gConnectionsLock);
        (void)gConnections.DisposeCookie(m_cookie);
    }
    m_self = nullptr;
}
