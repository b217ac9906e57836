#include "remotecall/client/RefPairs.h"
#include "core/JQExcept.h"
#include <algorithm>

MgErr CRefPair::AddPair(uint32_t clientRef, uint32_t serverRef)
{
    return CodeOf([&] { return m_pairs.push_back({clientRef, serverRef}), kNoErr; });
}

uint32_t CRefPair::FindServer(uint32_t clientRef) const
{
    const auto found = std::ranges::find(m_pairs, clientRef, &Pair::client);
    return found == m_pairs.end() ? 0 : found->server;
}

uint32_t CRefPair::FindClient(uint32_t serverRef) const
{
    const auto found = std::ranges::find(m_pairs, serverRef, &Pair::server);
    return found == m_pairs.end() ? 0 : found->client;
}

uint32_t CRefPair::TakeServer(uint32_t clientRef)
{
    const auto found = std::ranges::find(m_pairs, clientRef, &Pair::client);
    if (found == m_pairs.end())
        return 0;
    const uint32_t server = found->server;
    m_pairs.erase(found);
    return server;
}
