// Formats addresses for messages: "10.0.0.5:3363".
#pragma once
#include "core/DebugStream.h"
#include "net/NCAddr.h"
#include <string>

class DbgFmtAddr : public DbgFmtToDebugStream {
public:
    DbgFmtAddr(uint32_t ip, uint16_t port) : m_ip(ip), m_port(port) {}
    explicit DbgFmtAddr(const NCAddr& addr) : DbgFmtAddr(addr.ip, addr.port) {}
    DebugStream& ToDebugStream(DebugStream& stream) const override
    {
        // The first number is in the highest byte: 0x0A000005 gives 10, 0, 0 and 5. The port is
        // printed as it is, without swapping bytes.
        return stream << (m_ip >> 24) << '.' << (m_ip >> 16 & 255) << '.' << (m_ip >> 8 & 255) << '.' << (m_ip & 255) << ':' << m_port;
    }

private:
    // Copies, so that the formatter doesn't depend on the address it was made from.
    const uint32_t m_ip;
    const uint16_t m_port;
};

inline std::string TextOf(const NCAddr& addr)
{
    DebugStream text(nullptr, 0, nullptr, kDPrintf);
    text << DbgFmtAddr(addr);
    return text.Text();
}
