#include "remotecall/SentTypes.h"
#include "remotecall/TCPPacketInflateHelper.h"
#include <algorithm>

// Returns whether the type always has the same meaning. That of other types depends on what is loaded at the time.
static bool IsAlwaysTheSame(const TDR& type)
{
    return (type.IsBasicNumeric() || type.IsBool() || type.IsStringOnly() || type.IsPath()) && !type.IsTypedef();
}

SentTypePtr SentTypes::Read(TCPPacketInflateHelper& reader, uint32_t peerVersion)
{
    constexpr size_t kMost = 16, kLongest = 256;
    const auto known = std::ranges::find_if(m_latest, [ahead = reader.Ahead()](const SentTypePtr& each) { return ahead.starts_with(each->flat); });
    if (known != m_latest.end()) {
        std::rotate(m_latest.begin(), known, known + 1);
        return m_latest.front();
    }
    uint32_t size = 0;
    const TDR type = reader.ReadTypeDescriptor(false, peerVersion, &size);
    if (!type)
        return nullptr;
    auto sent = std::make_shared<const SentType>(type, std::string(reader.Ahead().substr(0, size)));
    if (size > kLongest || !IsAlwaysTheSame(type))
        return sent;
    if (m_latest.size() == kMost)
        m_latest.pop_back();
    m_latest.insert(m_latest.begin(), sent);
    return sent;
}
