// The machine that a target stands for: its operating system and its processors. Any thread may ask.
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

// This machine.
class DefTargetPlatformInfo : public TargetPlatformInfo {
public:
    const OpSystemInfo& OS_Info() const override { return *GetDefOpSystemInfo(); }
    const CPUInformation& CPU_Info() const override { return *GetDefCPUInfo(); }
};

// A machine that the settings of a directory chain describe by the tokens OS, OSName, OSVersion and CPU, read once;
// the codes serve where a token is missing.
// cpuTarget: a JQAppCPUTarget, or 0 if it is unknown.
// osTarget: a JQAppOSTarget, or 0 if it is unknown.
std::unique_ptr<TargetPlatformInfo> NewDirChainTargetPlatformInfo(OrNull<const DirChain*> chain, int32_t osTarget, int32_t cpuTarget);
