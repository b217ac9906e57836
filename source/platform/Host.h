// What the target tells about itself: its network identity, processors, memory and boot settings.
#pragma once
#include "platform/OrNull.h"
#include <cstdint>
#include <string>
#include <vector>

namespace target {
int32_t gethostname(char* name, int32_t size);  // returns 0, or -1 on failure
uint32_t inet_addr(const char* text);           // converts dotted text to an address in network order; 0xFFFFFFFF if that fails
}
int32_t hostGetByName(const char* name);  // returns an IPv4 address in network order, or -1 if the name is unknown

// Network interfaces are numbered from 1, the loopback interface; 2 is the first real one. The functions return 0,
// or -1 if there is no such interface.
constexpr uint32_t kInterfaceNameSize = 16, kAddressTextSize = 16;
int32_t ifIndexToIfName(uint32_t interfaceNumber, char* name);  // name needs kInterfaceNameSize bytes
int32_t ifAddrGet(const char* interfaceName, char* address);  // writes dotted text; address needs kAddressTextSize bytes
int32_t sysEnetAddrGet(int32_t index, uint8_t address[6]);      // Reads a hardware address. Index 0 stands for interface 2.

int32_t NumLogicalProcessors();
int32_t CurrProcessorID(int32_t unused);  // number of the processor that runs the calling thread

struct CacheDescription {
    uint64_t size;
    uint32_t lineSize;
};
struct CpuDescription {
    uint32_t coresPerPackage = 1;
    uint32_t threadsPerCore = 1;
    std::vector<CacheDescription> caches;  // data caches, level 1 first
    const CacheDescription* Cache(uint32_t levelNumber) const  // null if there is no such level
    {
        return levelNumber - 1 < caches.size() ? &caches[levelNumber - 1] : nullptr;
    }
};
constexpr uint32_t kEveryCpu = 0x80000001;  // asks for a description that holds for all processors

class MachineDescription {
public:
    virtual ~MachineDescription() = default;
    virtual uint32_t NumLogicalProcessors() const = 0;
    virtual uint32_t NumPackages() const = 0;
    virtual uint32_t ActiveProcessorsMask() const = 0;
    virtual bool AllCpusAlike() const = 0;
    // cpuOrEvery: a processor's number, or kEveryCpu. Returns null if there is no description.
    virtual const CpuDescription* Describe(uint32_t cpuOrEvery) const = 0;
};
MachineDescription* GetMachineDescription();  // the caller deletes it; null if nothing is known
using CPUInfoErrorReport_t = void (*)(int32_t severity, const char* text);
void SetCPUInfoErrorReportCallback(OrNull<CPUInfoErrorReport_t> report);  // `report` is called for each fact that can't be read

struct RTMemStats {
    uint32_t allocated;
    uint32_t free;
    uint32_t largestFree;
};
int32_t GetRTMemStats(RTMemStats* stats);  // in bytes; returns 0 on success

const char* getOSVersionString();
uint32_t SystemRandom();           // from the kernel's random source; never waits, and needs no free file descriptor
std::string InstallationFolder();  // path on the host of the folder with the engine that runs; empty if unknown

// These settings come from environment variables, set by whoever starts the engine.
uint32_t GetQuormexRTBehaviors();      // FQ_RT_BEHAVIORS: bits; 1: no development host may connect
int32_t NoAppEnabled();               // FQ_NO_APP=1: no start-up application may run
void GetLanguageName(char* name);  // reads FQ_LANGUAGE, at most 254 characters; empty means the built-in language. name needs 255 bytes
void QuormexRTDoneBooting();          // Call when the start-up is over. Creates FQ_READY_FILE, a file of the host.
