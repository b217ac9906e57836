#include "host/connection/RTProtocol.h"
#include "core/DebugStream.h"
#include "core/memory/MemoryManager.h"
#include "core/times/Clock.h"
#include "host/connection/Channels.h"
#include "host/connection/RTEmbConnection.h"
#include "host/connection/RTRChannel.h"
#include <algorithm>

constinit std::vector<RTProtocol*> gRTProtocolList;

RTProtocol::RTProtocol() : m_remoteChannel(std::make_unique<RTRChannel>(this))
{
    if (!gRTRights && ThMutexCreate(&gRTRights, "gRTRights"))
        throw std::bad_alloc();
    const ThMutexHolder holder(gRTRights);
    gRTProtocolList.push_back(this);
}

RTProtocol::~RTProtocol()
{
    CloseListener();
    if (m_connection)
        (void)CleanUpConnection(false);
    const ThMutexHolder holder(gRTRights);
    std::erase(gRTProtocolList, this);
    DSDisposeHandle(libraryTestResult);
}

fq::jq::remoteobject::RChannel* RTProtocol::RemoteChannel() const { return m_remoteChannel.get(); }

bool RTProtocolIsListed(const RTProtocol* protocol)
{
    const ThMutexHolder holder(gRTRights);
    return std::ranges::count(gRTProtocolList, protocol);
}

std::shared_ptr<RTConnection> HeldConnection(RTProtocol* protocol)
{
    const ThMutexHolder holder(gRTRights);
    return RTProtocolIsListed(protocol) ? protocol->m_connection : nullptr;
}

MgErr RTProtocol::AllocateConn(const NCAddr& peer)
{
    try {
        const auto connection = std::make_shared<RTEmbConnection>(m_context, this, peer);
        if (MgErr err = channels.IsValid() ? kNoErr : channels.Create())
            return err;
        const ThMutexHolder holder(gRTRights);
        gRTConnectionList.push_back(connection.get());
        m_connection = connection;
        return kNoErr;
    } catch (const std::bad_alloc&) {
        return kMemErr;
    }
}

void RTProtocol::ForgetConnection()
{
    std::shared_ptr<RTConnection> ended;  // destroyed after the lock is released
    const ThMutexHolder holder(gRTRights);
    std::erase(gRTConnectionList, m_connection.get());
    ended.swap(m_connection);
}

void RTProtocol::SetDeploying(bool on)
{
    if (on && m_deploying)
        DBG_REPORT(kDWarn, "New deployment started without ending previous one!");
    if (!on && !m_deploying)
        DBG_REPORT(kDPrintf, "Deployment ended that was never started!");
    m_deploying = on;
}

void ForgetObjectAtHosts(uint32_t localRef)
{
    const ThMutexHolder holder(gRTRights);
    for (RTConnection* const connection : gRTConnectionList)
        (void)static_cast<RTEmbConnection*>(connection)->objects.Delete(localRef);
}

static constinit std::atomic<uint32_t> gLastProtocolActivity = 0;

void NoteProtocolActivity() { gLastProtocolActivity = MilliSecs(); }
bool RecentProtocolActivity() { return gLastProtocolActivity && MilliSecs() - gLastProtocolActivity < 500; }
