// What processor this is. Any thread may ask.
#pragma once
#include "platform/Host.h"
#include <string>

class DebugStream;

enum JQAppCPUTarget : int32_t {
    kCPUInvalid, kCPU68K, kCPUPowerPC, kCPUX86, kCPUSparc, kCPUPARisc, kCPUMIPS, kCPUAlpha, kCPUARM, kCPUX64, kCPUPIC,
};
const char* GetCPUArchName(JQAppCPUTarget arch);  // "<unknown value>": there is none

class CPUInformation {
public:
    virtual ~CPUInformation() = default;
    virtual JQAppCPUTarget Arch() const = 0;
    virtual const std::string& ArchStr() const = 0;
    virtual uint32_t NumLogicalCPUs() const = 0;
    virtual uint32_t NumPhysicalCPUs() const = 0;
    virtual uint32_t NumCPUPackages() const = 0;
    virtual uint32_t ActiveProcessorsMask() const = 0;
    virtual const CpuDescription* GetCPUDescription(uint32_t cpuOrEvery) const = 0;  // a number or kEveryCpu; null: none
    virtual const MachineDescription* GetMachineDescription() const = 0;      // null: nothing is known
    virtual void ToDebugStream(DebugStream& stream) const = 0;
    virtual uint64_t FeatureFlags() const { return 0; }                       // instruction sets; 0: unknown
};

CPUInformation* GetDefCPUInfo();  // of this machine
void InitCPUInformation();        // for the start-up, before other threads ask
void UninitCPUInformation();
