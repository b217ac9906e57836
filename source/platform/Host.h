// What the target tells about itself: its network identity, processors, memory and boot settings.
#pragma once
#include "platform/OrNull.h"
#include <cstdint>
#include <vector>

namespace target {
int32_t gethostname(char* name, int32_t size);  // 0 or -1
uint32_t inet_addr(const char* text);           // dotted text to an address in network order; 0xFFFFFFFF: none
}
int32_t hostGetByName(const char* name);  // IPv4 address in network order; -1: unknown

// Network interfaces count from 1, the loopback; 2 is the first real one. 0, or -1 without such an interface.
constexpr uint32_t kInterfaceNameSize = 16, kAddressTextSize = 16;
// name has room for kInterfaceNameSize bytes.
int32_t ifIndexToIfName(uint32_t interfaceNumber, char* name);  // kInterfaceNameSize bytes
int32_t ifAddrGet(const char* interfaceName, char* address);  // dotted text, kAddressTextSize bytes
int32_t sysEnetAddrGet(int32_t index, uint8_t address[6]);      // hardware address; unit 0 is interface 2

int32_t NumLogicalProcessors();
int32_t CurrProcessorID(int32_t unused);  // number of the processor that runs the caller

struct CacheDescription {
    uint64_t size;
    uint32_t lineSize;
};
struct CpuDescription {
    uint32_t coresPerPackage = 1;
    uint32_t threadsPerCore = 1;
    std::vector<CacheDescription> caches;  // data caches, level 1 first
    const CacheDescription* Cache(uint32_t levelNumber) const  // null: no such level
    {
        return levelNumber - 1 < caches.size() ? &caches[levelNumber - 1] : nullptr;
    }
};
constexpr uint32_t kEveryCpu = 0x80000001;  // the one description that holds for all processors

class MachineDescription {
public:
    virtual ~MachineDescription() = default;
    virtual uint32_t NumLogicalProcessors() const = 0;
    virtual uint32_t NumPackages() const = 0;
    virtual uint32_t ActiveProcessorsMask() const = 0;
    virtual bool AllCpusAlike() const = 0;
    virtual const CpuDescription* Describe(uint32_t cpuOrEvery) const = 0;  // a processor's number or kEveryCpu; null: none
};
MachineDescription* GetMachineDescription();  // the caller deletes it; null when nothing is known
using CPUInfoErrorReport_t = void (*)(int32_t severity, const char* text);
void SetCPUInfoErrorReportCallback(OrNull<CPUInfoErrorReport_t> report);  // hears of what could not be read

struct RTMemStats {
    uint32_t allocated;
    uint32_t free;
    uint32_t largestFree;
};
int32_t GetRTMemStats(RTMemStats* stats);  // in bytes; 0 on success

const char* getOSVersionString();

// Set by whoever starts the engine, in the environment.
uint32_t GetQuormexRTBehaviors();      // FQ_RT_BEHAVIORS: bits; 1: no development host may connect
int32_t NoAppEnabled();               // FQ_NO_APP=1: no start-up application may run
// name has room for 255 bytes.
void GetLanguageName(char* name);  // FQ_LANGUAGE, at most 254 characters; empty: the built-in one
void QuormexRTDoneBooting();          // start-up is over; FQ_READY_FILE, a host file, is made then
