#include "host/connection/RTProtocol.h"
#include "core/memory/MemoryManager.h"
#include "host/messages/RTConnWriteQueElm.h"
#include <algorithm>

constinit ThMutex gRTRights = nullptr;
constinit std::vector<RTConnection*> gRTConnectionList;

RTConnection::RTConnection(JQContext* context, RTProtocol* protocol, const NCAddr& peer)
    : MessageConnection(peer), m_context(context), m_protocol(protocol)
{
    m_sendHandle = DSNewHandle(kFirstSize);
    if (RTConnWriteQueElm::InitPool() || !m_sendHandle) {
        DSDisposeHandle(m_sendHandle);
        throw std::bad_alloc();
    }
}

void RTConnection::Accept(uint32_t socket)
{
    OpenWith(socket);
    WatchPeer();
    SendLatestValues();
}

RTConnection::~RTConnection() { DSDisposeHandle(m_sendHandle); }

bool RTConnectionIsListed(const RTConnection* connection)
{
    const ThMutexHolder holder(gRTRights);
    return std::ranges::count(gRTConnectionList, connection);
}

uint32_t NextRTSequence(RTProtocol* protocol, OrNull<RTConnection*> connection)
{
    const ThMutexHolder holder(gRTRights);
    RTConnection* const own = RTProtocolIsListed(protocol) ? protocol->ListedConnection() : nullptr;
    return own && (!connection || own == connection) ? own->m_nextSequence++ : 0;
}
