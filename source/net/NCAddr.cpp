#include "net/NCAddr.h"
#include "core/memory/MemoryManager.h"
#include "net/NConn.h"
#include "platform/Host.h"
#include "platform/Sockets.h"
#include "text/strings/PString.h"
#include <algorithm>
#include <cstdio>
#include <cstring>
#include <optional>
#include <string>

bool NCAddrEqual(const NCAddr* a, const NCAddr* b)
{
    if (a->kind != b->kind)
        return false;
    switch (a->kind) {
    case kIPAddr:
        return a->ip == b->ip && a->port == b->port;
    case kInfraredAddr:
        return a->infrared.value == b->infrared.value && PStrEqual(a->infrared.device, b->infrared.device) &&
               PStrEqual(a->infrared.service, b->infrared.service);
    case kOtherAddr:
        return a->other.value == b->other.value && std::ranges::equal(a->other.parts, b->other.parts) &&
               std::ranges::equal(a->other.texts, b->other.texts, [](const char* x, const char* y) { return !strcmp(x ? x : "", y ? y : ""); });
    default:
        return false;
    }
}

void NCInitIPAddr(NCAddr* addr, uint16_t portOrAny)
{
    addr->kind = kIPAddr;
    addr->ip = 0;
    addr->port = portOrAny;
}

MgErr NCCopyIPList(OrNull<const uint32_t*> ips, uint32_t count, OrNull<uint32_t*> single, OrNull<IPListHandle*> list)
{
    if (single) {
        *single = count ? ips[0] : 0;
        return kNoErr;
    }
    if (MgErr err = DSSetHandleSizeOrNewHandle(list, sizeof(uint32_t) * (1 + count)))
        return err;
    (**list)->count = count;
    std::copy_n(ips, count, (**list)->ips);
    return kNoErr;
}

static constexpr size_t kMaxInterfaces = 32;

// Collects this machine's addresses. The loopback address comes last.
static bool OwnAddresses(std::vector<uint32_t>* addresses)
{
    if (!AddressesOfInterfaces(addresses))
        return false;
    const bool hasLoopback = std::erase(*addresses, kThisMachine);
    if (addresses->size() > kMaxInterfaces)
        addresses->resize(kMaxInterfaces);
    if (hasLoopback && addresses->size() < kMaxInterfaces)
        addresses->push_back(kThisMachine);
    return true;
}

// Parses four decimal parts. Leading zeros are allowed and don't mean octal, because some people write "192.168.001.010".
static std::optional<uint32_t> AddressOfDotted(const std::string& text)
{
    unsigned parts[4];
    int end = 0;
    if (text.find_first_not_of("0123456789.") != std::string::npos || text.size() > 15)
        return std::nullopt;
    if (sscanf(text.c_str(), "%3u.%3u.%3u.%3u%n", &parts[0], &parts[1], &parts[2], &parts[3], &end) != 4 || end != int(text.size()) ||
        std::ranges::any_of(parts, [](unsigned part) { return part > 255; }))
        return std::nullopt;
    return parts[0] << 24 | parts[1] << 16 | parts[2] << 8 | parts[3];
}

bool NCHasToLookUp(OrNull<ConstPStr> hostOrOwn)
{
    return hostOrOwn && hostOrOwn[0] && NCLooksUpNames() && !AddressOfDotted(std::string(reinterpret_cast<const char*>(hostOrOwn + 1), hostOrOwn[0]));
}

static std::vector<uint32_t> LookUp(const std::string& host)
{
    if (const std::optional<uint32_t> address = AddressOfDotted(host))
        return {*address};
    if (NCLooksUpNames())
        return AddressesOfHost(host.c_str());
    static constexpr uint8_t kLocalHost[] = "\011localhost";
    uint8_t name[256];
    CToPStr(host.c_str(), name);
    return PStrCaseEqual(name, kLocalHost) ? std::vector{kThisMachine} : std::vector<uint32_t>();
}

static std::vector<uint32_t> AddressesOf(OrNull<ConstPStr> host)
{
    if (host && host[0])
        return LookUp(std::string(reinterpret_cast<const char*>(host + 1), host[0]));
    std::vector<uint32_t> addresses;
    if (OwnAddresses(&addresses))
        return addresses;
    char name[256] = "";
    if (!NCLooksUpNames() || target::gethostname(name, sizeof name - 1))
        return {kThisMachine};
    return AddressesOfHost(name);
}

MgErr NCStrToIPArray(OrNull<ConstPStr> hostOrOwn, OrNull<uint32_t*> single, OrNull<IPListHandle*> list)
{
    if (!single && !list)
        return kArgErr;
    if (MgErr err = NCCopyIPList(nullptr, 0, single, list))
        return err;
    if (MgErr err = NCInit())
        return err;
    try {
        const std::vector<uint32_t> addresses = AddressesOf(hostOrOwn);
        if (addresses.empty() && hostOrOwn && hostOrOwn[0])
            return kBadAddressErr;
        return NCCopyIPList(addresses.data(), uint32_t(addresses.size()), single, list);
    } catch (const std::bad_alloc&) {
        return kMemErr;
    }
}

MgErr NCStrToIPs(OrNull<ConstPStr> hostOrOwn, uint32_t* single) { return NCStrToIPArray(hostOrOwn, single, nullptr); }

MgErr NCStrToAddr(OrNull<ConstPStr> hostOrOwn, NCAddr* addr)
{
    *addr = {};
    return NCStrToIPs(hostOrOwn, &addr->ip);
}

MgErr NCIPToStr2(uint32_t ip, PStr text, Bool32 numericOnly)
{
    if (MgErr err = NCInit())
        return err;
    try {
        const std::string name = NCLooksUpNames() && !numericOnly ? HostOfAddress(ip) : "";
        if (name.empty())
            PPrintf(text, "%d.%d.%d.%d", ip >> 24, ip >> 16 & 255, ip >> 8 & 255, ip & 255);
        else
            CToPStr(name.c_str(), text);
        return kNoErr;
    } catch (const std::bad_alloc&) {
        return kMemErr;
    }
}

MgErr NCAddrToStr(const NCAddr* addr, PStr text, bool numericOnly)
{
    return addr->kind == kIPAddr ? NCIPToStr2(addr->ip, text, numericOnly) : kArgErr;
}
