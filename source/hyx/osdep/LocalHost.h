// Finds out whether a name or an address means this machine.
#pragma once
#include "hyx/StringBase.h"

namespace fq::hyx::osdep {

// ip: an IPv4 address in network order.
bool IsLocalAddress(uint32_t ip);
// The host is a name or a dotted address. An unknown name is looked up, which may take time. Returns false
// for an empty text or more than 512 characters.
bool IsLocalHost(const WString& host);

void GetLocalIPAddress(WString& address);      // as dotted text; empty without a network
bool GetEthernetAddress(uint8_t address[6]);   // without a network, returns false and sets all bytes to 0

}  // namespace fq::hyx::osdep
