/*
 * Decides whether an address or a name belongs to this machine, and reads its network addresses.
 * Dotted texts become numbers, which are compared with the loopback range and the machine's own
 * addresses. Other texts go to HostInfo, which looks up a name and remembers the answer. Its lists
 * are shared by all threads and guarded by its lock.
 */
#include "hyx/osdep/LocalHost.h"
#include "core/threads/Lock.h"
#include "hyx/Vector.h"
#include "platform/Host.h"
#include <algorithm>
#include <cstring>
#include <mutex>

namespace fq::hyx::osdep {

namespace {

constexpr uint32_t kLoopback = 0x7F000001, kLastLoopback = 0x7FFFFFFE;
constexpr uint32_t kNoAddress = UINT32_MAX;  // result of the system's look-ups if there is no address

// Caches the facts about this machine, and the names that were looked up.
class HostInfo {
public:
    static HostInfo& instance()
    {
        // Built on first use, and by one thread even if several arrive at once.
        static HostInfo info;
        return info;
    }

    bool HasAddress(uint32_t address)
    {
        std::lock_guard holder(m_lock);
        return Contains(m_addresses, address);
    }

    bool HasName(const WString& name)
    {
        // Held during the look-up too, so other callers wait, and no two threads can add the same
        // name.
        std::lock_guard holder(m_lock);
        if (Contains(m_names, name))
            return true;
        if (Contains(m_foreignNames, name))
            return false;
        // A failed look-up gives kNoAddress, which isn't in the list, so the name is remembered as
        // foreign.
        bool local = Contains(m_addresses, LookUp(name));
        if (local)
            m_names.push_back(name);
        else
            AddForeignName(name);
        return local;
    }

private:
    HostInfo()
    {
        WString address;
        GetLocalIPAddress(address);
        m_addresses.push_back(kLoopback);
        // kNoAddress must stay out of the list, or each name that can't be found would count as
        // local. It is the result here if the machine has no address text.
        if (uint32_t own = LookUp(address); own != kNoAddress)
            m_addresses.push_back(own);
        m_names.push_back(u"localhost");
        char name[256];
        if (!target::gethostname(name, sizeof name))
            m_names.push_back(name);
    }

    static uint32_t LookUp(const WString& name)
    {
        return name.empty() ? kNoAddress : uint32_t(hostGetByName(String(name).c_str()));
    }

    template <class T> static bool Contains(const Vector<T>& list, const T& value)
    {
        return std::find(list.begin(), list.end(), value) != list.end();
    }

    void AddForeignName(const WString& name)
    {
        constexpr size_t kMost = 50;
        // Drops the oldest name once 50 are stored. If it is asked for again, it is looked up
        // again.
        if (m_foreignNames.size() == kMost)
            m_foreignNames.erase(m_foreignNames.begin());
        m_foreignNames.push_back(name);
    }

    Lock<"HostInfo"> m_lock;
    Vector<uint32_t> m_addresses;
    Vector<WString> m_names;
    Vector<WString> m_foreignNames;  // oldest first
};

}  // namespace

bool IsLocalAddress(uint32_t ip)
{
    if (!ip)
        return false;
    return (ip >= kLoopback && ip <= kLastLoopback) || HostInfo::instance().HasAddress(ip);
}

bool IsLocalHost(const WString& host)
{
    if (host.empty() || host.size() > 512)
        return false;
    // A name may begin with a digit too. If inet_addr can't read it as an address, it is looked up
    // as a name.
    const bool mayBeDotted = host[0] >= u'0' && host[0] <= u'9';
    uint32_t address = mayBeDotted ? target::inet_addr(String(host).c_str()) : 0;
    return address && address != kNoAddress ? IsLocalAddress(address) : HostInfo::instance().HasName(host);
}

void GetLocalIPAddress(WString& address)
{
    constexpr uint32_t kFirstRealInterface = 2;
    // The text starts empty, so the result is empty if there is no such interface.
    char name[kInterfaceNameSize], text[kAddressTextSize] = "";
    if (!ifIndexToIfName(kFirstRealInterface, name))
        ifAddrGet(name, text);
    address = text;
}

bool GetEthernetAddress(uint8_t address[6])
{
    // Cleared first, so that the caller doesn't see old bytes if the call fails without writing.
    std::memset(address, 0, 6);
    return !sysEnetAddrGet(0, address);
}

}  // namespace fq::hyx::osdep
