// Describes the processor of this machine. Any thread may call.
#pragma once
#include "platform/Host.h"
#include <string>

class DebugStream;

enum JQAppCPUTarget : int32_t {
    kCPUInvalid, kCPU68K, kCPUPowerPC, kCPUX86, kCPUSparc, kCPUPARisc, kCPUMIPS, kCPUAlpha, kCPUARM, kCPUX64, kCPUPIC,
};
const char* GetCPUArchName(JQAppCPUTarget arch);  // "<unknown value>" for an unknown number

class CPUInformation {
public:
    virtual ~CPUInformation() = default;
    virtual JQAppCPUTarget Arch() const = 0;
    virtual const std::string& ArchStr() const = 0;
    virtual uint32_t NumLogicalCPUs() const = 0;
    virtual uint32_t NumPhysicalCPUs() const = 0;
    virtual uint32_t NumCPUPackages() const = 0;
    virtual uint32_t ActiveProcessorsMask() const = 0;
    virtual const CpuDescription* GetCPUDescription(uint32_t cpuOrEvery) const = 0;  // by number, or kEveryCpu; null if there is none
    virtual const MachineDescription* GetMachineDescription() const = 0;      // null if nothing is known
    virtual void ToDebugStream(DebugStream& stream) const = 0;
    virtual uint64_t FeatureFlags() const { return 0; }                       // the instruction sets; 0 if unknown
};

CPUInformation* GetDefCPUInfo();  // for this machine
void InitCPUInformation();        // call at start-up, before other threads use this
void UninitCPUInformation();
