#include "remotecall/FlatPanes.h"
#include "remotecall/TCPPacketInflateHelper.h"
#include "remotecall/TCPServerPacket.h"
#include <algorithm>

static uint32_t PlainSize(const TDR& type)
{
    const int32_t code = type.GetTypeCode();
    return code >= kTCInt8 && code <= kTCFloat64 ? uint32_t(type.DataSize()) : 0;
}

static std::vector<FlatTerminal> Flatten(const TDRFunction& pane, uint32_t peerVersion)
{
    std::vector<FlatTerminal> terminals;
    for (uint32_t i = 0; i < pane.NumTerminals(); i++) {
        const TDR type = pane.GetEltTD(i);
        terminals.push_back({type, FlatTypeFor(type, peerVersion), pane.GetTerminalFlags(i), PlainSize(type)});
    }
    return terminals;
}

const std::vector<FlatTerminal>& FlatPanes::Of(const TDRFunction& pane, uint32_t peerVersion)
{
    constexpr size_t kMost = 8;
    if (!m_panes.empty() && m_panes.front().type == pane && m_panes.front().isWhole) [[likely]]
        return m_panes.front().terminals;
    std::erase_if(m_panes, [](const Pane& known) { return !known.isWhole; });
    auto found = std::ranges::find(m_panes, pane, &Pane::type);
    if (found == m_panes.end()) {
        Pane made{pane, Flatten(pane, peerVersion), true};
        made.isWhole = !std::ranges::count(made.terminals, "", &FlatTerminal::flatType);
        if (m_panes.size() == kMost)
            m_panes.pop_back();
        found = m_panes.insert(m_panes.end(), std::move(made));
    }
    std::rotate(m_panes.begin(), found, found + 1);
    return m_panes.front().terminals;
}

int32_t FlatTerminal::Put(TCPServerPacket& packet, const void* value, uint32_t peerVersion) const
{
    int32_t size = packet.PutBytes(flatType);
    size += plainSize ? packet.PutBytes({static_cast<const char*>(value), plainSize}) : packet.PutData(value, type, peerVersion);
    return size + packet.Align2();
}

MgErr FlatTerminal::Read(TCPPacketInflateHelper& reader, uint32_t size, void* value, CmpFlags compareFlags, uint32_t peerVersion,
                         OrNull<const JQContext*> context) const
{
    const uint32_t typeSize = reader.SizeOfTypeLike(type, flatType, compareFlags, peerVersion);
    if (!typeSize || typeSize > size)
        return kFailureErr;
    const uint32_t left = size - typeSize;
    // A padding byte may follow.
    if (plainSize && (left == plainSize || left == plainSize + 1) && reader.CopyAhead(value, typeSize, plainSize))
        return kNoErr;
    return reader.UnFlattenData(type, value, peerVersion, int32_t(typeSize), int32_t(left), context, false);
}
