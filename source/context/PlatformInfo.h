// The operating system and processors of the machine that a target stands for. Any thread may ask.
#pragma once
#include "config/CPUInformation.h"
#include "config/OpSystemInfo.h"
#include "platform/OrNull.h"
#include <memory>

class DirChain;

class TargetPlatformInfo {
public:
    virtual ~TargetPlatformInfo() = default;
    virtual const OpSystemInfo& OS_Info() const = 0;
    virtual const CPUInformation& CPU_Info() const = 0;
};

// The local machine.
class DefTargetPlatformInfo : public TargetPlatformInfo {
public:
    const OpSystemInfo& OS_Info() const override { return *GetDefOpSystemInfo(); }
    const CPUInformation& CPU_Info() const override { return *GetDefCPUInfo(); }
};

// Makes the description of a machine from the settings OS, OSName, OSVersion and CPU of a directory chain, which
// are read once. osTarget (a JQAppOSTarget) and cpuTarget (a JQAppCPUTarget) are used where a setting is missing;
// 0 means unknown.
std::unique_ptr<TargetPlatformInfo> NewDirChainTargetPlatformInfo(OrNull<const DirChain*> chain, int32_t osTarget, int32_t cpuTarget);
