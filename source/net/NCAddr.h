// Addresses of connections, and the names of hosts. A look-up can take seconds: nobody holds a lock meanwhile.
#pragma once
#include "core/Types.h"
#include "net/NetErrors.h"

enum NCAddrKind : uint32_t { kIPAddr, kInfraredAddr, kOtherAddr };  // connections are made for the first only

struct NCAddr {
    NCAddrKind kind;
    union {
        struct {
            uint32_t unused;
            uint32_t ip;    // both in network byte order; 0: any
            uint16_t port;  // 0: the system's choice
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

constexpr uint32_t kThisMachine = 0x7F000001;  // in network order, which is the target's own

struct IPList {
    uint32_t count;
    uint32_t ips[1];
};
using IPListHandle = IPList**;

bool NCAddrEqual(const NCAddr* a, const NCAddr* b);
void NCInitIPAddr(NCAddr* addr, uint16_t portOrAny);  // on every interface; the rest of the record stays

// The IPv4 addresses of a host, given by name or number; no text is this machine, whose loopback comes last. One of them
// goes to single, or all to the handle, which is made when it is null. kBadAddressErr: nobody knows the host. kArgErr: neither
// is given. kMemErr.
[[nodiscard]] MgErr NCStrToIPArray(OrNull<ConstPStr> hostOrOwn, OrNull<uint32_t*> single, OrNull<IPListHandle*> list);  // single or list
[[nodiscard]] MgErr NCStrToIPs(OrNull<ConstPStr> hostOrOwn, uint32_t* single);
[[nodiscard]] MgErr NCStrToAddr(OrNull<ConstPStr> hostOrOwn, NCAddr* addr);
bool NCHasToLookUp(OrNull<ConstPStr> hostOrOwn);  // others are asked for it, which may take long: see Errands.h
[[nodiscard]] MgErr NCCopyIPList(OrNull<const uint32_t*> ips, uint32_t count, OrNull<uint32_t*> single, OrNull<IPListHandle*> list);  // single or list

// The host's name, or the number where it has none or is not wanted. 256 bytes.
MgErr NCIPToStr2(uint32_t ip, PStr text, Bool32 numericOnly);
MgErr NCAddrToStr(const NCAddr* addr, PStr text, bool numericOnly);  // kArgErr: no IPv4 address
