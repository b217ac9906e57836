// Addresses of connections, and the names of hosts. Looking up a name can take seconds: hold no lock meanwhile.
#pragma once
#include "core/Types.h"
#include "net/NetErrors.h"

enum NCAddrKind : uint32_t { kIPAddr, kInfraredAddr, kOtherAddr };  // only kIPAddr can be connected to

struct NCAddr {
    NCAddrKind kind;
    union {
        struct {
            uint32_t unused;
            uint32_t ip;    // in network byte order, like the port; 0: any
            uint16_t port;  // 0: the system chooses
            uint16_t zero;
        };
        struct {
            uint32_t unused;
            uint32_t value;
            uint8_t device[32], service[36];  // Pascal strings
        } infrared;
        struct {
            uint32_t unused;
            uint16_t alsoUnused;
            uint16_t value;
            uint32_t unusedToo;
            uint32_t parts[2];
            uint8_t rest[48];
            const char* texts[2];
        } other;
    };
};
static_assert(sizeof(NCAddr) == 80);

constexpr uint32_t kThisMachine = 0x7F000001;  // in network byte order, which is also the target's

struct IPList {
    uint32_t count;
    uint32_t ips[1];
};
using IPListHandle = IPList**;

bool NCAddrEqual(const NCAddr* a, const NCAddr* b);
void NCInitIPAddr(NCAddr* addr, uint16_t portOrAny);  // on every interface; leaves the rest of the record as it is

// Gives the IPv4 addresses of a host, whose name or number is given. Without text it is this machine, whose loopback
// address comes last.
// Pass either `single` for one address, or `list` for all: its handle is made if it is null. Returns kBadAddressErr
// if the host is unknown, kArgErr if neither is given, or kMemErr.
[[nodiscard]] MgErr NCStrToIPArray(OrNull<ConstPStr> hostOrOwn, OrNull<uint32_t*> single, OrNull<IPListHandle*> list);
[[nodiscard]] MgErr NCStrToIPs(OrNull<ConstPStr> hostOrOwn, uint32_t* single);
[[nodiscard]] MgErr NCStrToAddr(OrNull<ConstPStr> hostOrOwn, NCAddr* addr);
bool NCHasToLookUp(OrNull<ConstPStr> hostOrOwn);  // true if a name server has to be asked, which may take long: see Errands.h
[[nodiscard]] MgErr NCCopyIPList(OrNull<const uint32_t*> ips, uint32_t count, OrNull<uint32_t*> single, OrNull<IPListHandle*> list);

// Gives the host's name, or its number if it has no name or numericOnly is set. text needs 256 bytes.
MgErr NCIPToStr2(uint32_t ip, PStr text, Bool32 numericOnly);
MgErr NCAddrToStr(const NCAddr* addr, PStr text, bool numericOnly);  // returns kArgErr if it isn't an IPv4 address
