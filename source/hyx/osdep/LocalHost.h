// Which names and addresses mean this machine.
#pragma once
#include "hyx/StringBase.h"

namespace fq::hyx::osdep {

// An IPv4 address in network order.
bool IsLocalAddress(uint32_t ip);
// A name or a dotted address. A name that isn't known yet is looked up, which may take time. False for an
// empty text and one of more than 512 characters.
bool IsLocalHost(const WString& host);

void GetLocalIPAddress(WString& address);      // dotted text; empty without a network
bool GetEthernetAddress(uint8_t address[6]);   // false, and all zero, without a network

}  // namespace fq::hyx::osdep
