#include "remotecall/FlatPanes.h"
#include "remotecall/TCPServerPacket.h"
#include <algorithm>

static std::vector<std::string> Flatten(const TDRFunction& pane, uint32_t peerVersion)
{
    std::vector<std::string> terminals;
    for (uint32_t i = 0; i < pane.NumTerminals(); i++)
        terminals.push_back(FlatTypeFor(pane.GetEltTD(i), peerVersion));
    return terminals;
}

const std::vector<std::string>& FlatPanes::Of(const TDRFunction& pane, uint32_t peerVersion)
{
    constexpr size_t kMost = 8;
    std::erase_if(m_panes, [](const Pane& known) { return std::ranges::count(known.terminals, ""); });  // perhaps there was only no memory
    auto found = std::ranges::find(m_panes, pane, &Pane::type);
    if (found == m_panes.end()) {
        Pane made{pane, Flatten(pane, peerVersion)};
        if (m_panes.size() == kMost)
            m_panes.pop_back();
        found = m_panes.insert(m_panes.end(), std::move(made));
    }
    std::rotate(m_panes.begin(), found, found + 1);
    return m_panes.front().terminals;
}
