#include "platform/Host.h"
#include "platform/Kernel.h"
#include <algorithm>
#include <arpa/inet.h>
#include <cerrno>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <ifaddrs.h>
#include <malloc.h>
#include <net/if.h>
#include <netdb.h>
#include <random>
#include <sched.h>
#include <sys/random.h>
#include <sys/sysinfo.h>
#include <sys/utsname.h>
#include <unistd.h>

int32_t target::gethostname(char* name, int32_t size) { return ::gethostname(name, size); }
uint32_t target::inet_addr(const char* text) { return ::inet_addr(text); }

int32_t hostGetByName(const char* name)
{
    addrinfo wanted{}, *found = nullptr;
    wanted.ai_family = AF_INET;
    if (getaddrinfo(name, nullptr, &wanted, &found) != 0)
        return Fail(0x8000 + ENOENT);
    uint32_t address = reinterpret_cast<const sockaddr_in*>(found->ai_addr)->sin_addr.s_addr;
    freeaddrinfo(found);
    return int32_t(address);
}

// Finds a network interface. The host numbers its interfaces in any order; the target's engine expects its
// one network card at 2.
template <class Match> static int32_t FindInterface(OrNull<char*> name, OrNull<char*> address, Match match)
{
    ifaddrs* interfaces = nullptr;
    if (getifaddrs(&interfaces) != 0)
        return -1;
    uint32_t next = 2;
    int32_t result = Fail(0x8000 + ENXIO);
    for (const ifaddrs* one = interfaces; one; one = one->ifa_next) {
        if (!one->ifa_addr || one->ifa_addr->sa_family != AF_INET)
            continue;
        if (!match(one->ifa_flags & IFF_LOOPBACK ? 1 : next++, one->ifa_name))
            continue;
        if (name)
            snprintf(name, kInterfaceNameSize, "%s", one->ifa_name);
        if (address)
            inet_ntop(AF_INET, &reinterpret_cast<const sockaddr_in*>(one->ifa_addr)->sin_addr, address, kAddressTextSize);
        result = 0;
        break;
    }
    freeifaddrs(interfaces);
    return result;
}

int32_t ifIndexToIfName(uint32_t interfaceNumber, char* name)
{
    return FindInterface(name, nullptr, [interfaceNumber](uint32_t found, const char*) { return found == interfaceNumber; });
}

int32_t ifAddrGet(const char* interfaceName, char* address)
{
    return FindInterface(nullptr, address, [&](uint32_t, const char* found) { return !strcmp(found, interfaceName); });
}

int32_t sysEnetAddrGet(int32_t index, uint8_t address[6])
{
    char name[kInterfaceNameSize];
    if (ifIndexToIfName(index + 2, name) != 0)
        return -1;
    std::ifstream file("/sys/class/net/" + std::string(name) + "/address");
    std::string text;
    uint8_t bytes[6];
    if (!std::getline(file, text) || sscanf(text.c_str(), "%hhx:%hhx:%hhx:%hhx:%hhx:%hhx", &bytes[0], &bytes[1], &bytes[2],
                                            &bytes[3], &bytes[4], &bytes[5]) != 6)
        return Fail(0x8000 + ENXIO);
    std::copy_n(bytes, 6, address);
    return 0;
}

int32_t NumLogicalProcessors() { return std::max(1l, sysconf(_SC_NPROCESSORS_ONLN)); }
int32_t CurrProcessorID(int32_t) { return std::max(0, sched_getcpu()); }

static CPUInfoErrorReport_t gReport;
void SetCPUInfoErrorReportCallback(OrNull<CPUInfoErrorReport_t> report) { gReport = report; }

static std::string ReadCpuFile(uint32_t cpu, const std::string& file)
{
    std::ifstream stream("/sys/devices/system/cpu/cpu" + std::to_string(cpu) + "/" + file);
    std::string text;
    std::getline(stream, text);
    return text;
}

static uint64_t ParseSize(const std::string& text)
{
    char unit = 0;
    unsigned long long size = 0;
    sscanf(text.c_str(), "%llu%c", &size, &unit);
    return size << (unit == 'K' ? 10 : unit == 'M' ? 20 : 0);
}

static std::vector<CacheDescription> ReadDataCaches()
{
    std::vector<CacheDescription> caches;
    for (int i = 0;; ++i) {
        const std::string folder = "cache/index" + std::to_string(i) + "/";
        const std::string type = ReadCpuFile(0, folder + "type");
        if (type.empty())
            return caches;
        if (type != "Instruction")
            caches.push_back({ParseSize(ReadCpuFile(0, folder + "size")),
                              uint32_t(ParseSize(ReadCpuFile(0, folder + "coherency_line_size")))});
    }
}

static uint32_t CountDistinct(std::vector<std::string>& texts)
{
    std::sort(texts.begin(), texts.end());
    return std::unique(texts.begin(), texts.end()) - texts.begin();
}

class HostMachine : public MachineDescription {
public:
    HostMachine() : m_processors(::NumLogicalProcessors())
    {
        std::vector<std::string> packages, cores;
        for (uint32_t cpu = 0; cpu < m_processors; ++cpu) {
            packages.push_back(ReadCpuFile(cpu, "topology/physical_package_id"));
            cores.push_back(packages.back() + ":" + ReadCpuFile(cpu, "topology/core_id"));
        }
        if (packages[0].empty() && gReport)
            gReport(0, "The host does not tell how its processors are organised.");
        const uint32_t allCores = packages[0].empty() ? m_processors : CountDistinct(cores);
        m_packages = CountDistinct(packages);
        m_cpu.coresPerPackage = allCores / m_packages;
        m_cpu.threadsPerCore = m_processors / allCores;
        m_cpu.caches = ReadDataCaches();
    }
    uint32_t NumLogicalProcessors() const override { return m_processors; }
    uint32_t NumPackages() const override { return m_packages; }
    uint32_t ActiveProcessorsMask() const override { return m_processors < 32 ? (1u << m_processors) - 1 : ~0u; }
    bool AllCpusAlike() const override { return m_packages * m_cpu.coresPerPackage * m_cpu.threadsPerCore == m_processors; }
    const CpuDescription* Describe(uint32_t cpuOrEvery) const override
    {
        return cpuOrEvery == kEveryCpu || cpuOrEvery < m_processors ? &m_cpu : nullptr;
    }

private:
    uint32_t m_processors;
    uint32_t m_packages;
    CpuDescription m_cpu;
};

MachineDescription* GetMachineDescription() { return new HostMachine; }

int32_t GetRTMemStats(RTMemStats* stats)
{
    struct sysinfo host;
    if (sysinfo(&host) != 0)
        return Fail(0x8000 + errno);
    const struct mallinfo2 heap = mallinfo2();
    const uint64_t free = std::min<uint64_t>(uint64_t(host.freeram) * host.mem_unit, INT32_MAX);
    *stats = {uint32_t(heap.uordblks + heap.hblkhd), uint32_t(free), uint32_t(free)};
    return 0;
}

const char* getOSVersionString()
{
    static const utsname host = [] {
        utsname names{};
        uname(&names);
        return names;
    }();
    return host.release;
}

uint32_t SystemRandom()
{
    // Before Linux 5.4, the kernel can lack entropy for minutes after the machine's start. Only its file gives numbers then.
    uint32_t number;
    return getrandom(&number, sizeof number, GRND_NONBLOCK) == sizeof number ? number : std::random_device("/dev/urandom")();
}

std::string InstallationFolder()
{
    std::error_code error;  // if there is one, the path is empty
    return std::filesystem::canonical(program_invocation_name, error).parent_path();
}

static const char* Setting(const char* name)
{
    const char* value = getenv(name);
    return value ? value : "";
}

uint32_t GetQuormexRTBehaviors() { return strtoul(Setting("FQ_RT_BEHAVIORS"), nullptr, 0); }
int32_t NoAppEnabled() { return !strcmp(Setting("FQ_NO_APP"), "1"); }
void GetLanguageName(char* name) { snprintf(name, 255, "%s", Setting("FQ_LANGUAGE")); }

void QuormexRTDoneBooting()
{
    if (const char* file = getenv("FQ_READY_FILE"))
        std::ofstream(file) << "ready\n";
}
