#include "remotecall/client/RefPairs.h"
#include "core/JQExcept.h"
#include <algorithm>

MgErr CRefPair::AddPair(uint32_t client, uint32_t server)
{
    return CodeOf([&] { return m_pairs.push_back({client, server}), kNoErr; });
}

uint32_t CRefPair::FindServer(uint32_t client) const
{
    const auto found = std::ranges::find(m_pairs, client, &Pair::client);
    return found == m_pairs.end() ? 0 : found->server;
}

uint32_t CRefPair::FindClient(uint32_t server) const
{
    const auto found = std::ranges::find(m_pairs, server, &Pair::server);
    return found == m_pairs.end() ? 0 : found->client;
}

uint32_t CRefPair::TakeServer(uint32_t client)
{
    const auto found = std::ranges::find(m_pairs, client, &Pair::client);
    if (found == m_pairs.end())
        return 0;
    const uint32_t server = found->server;
    m_pairs.erase(found);
    return server;
}
