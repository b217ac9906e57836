#include "context/PlatformInfo.h"
#include "config/ConfigTypes.h"
#include "context/DirChain.h"
#include "core/DebugStream.h"

static int32_t CodeFrom(OrNull<const DirChain*> chain, const char* token, JQAppOSTarget code)
{
    (void)DirChainGetDefault(chain, kCfgI32, token, &code);
    return code;
}

static std::string TextFrom(OrNull<const DirChain*> chain, const char* token, std::string text)
{
    (void)DirChainGetDefault(chain, kCfgStdString, token, &text);
    return text;
}

static const char* OSNameOf(JQAppOSTarget code)
{
    return code <= kOSLinux64 ? GetOSCodeName(code) : "Custom";
}

static const char* CPUNameOf(JQAppCPUTarget code) { return code <= kCPUX64 ? GetCPUArchName(code) : "Custom"; }

class DirChainTargetOpSystemInfo : public NamedOpSystemInfo {
public:
    DirChainTargetOpSystemInfo(OrNull<const DirChain*> chain, JQAppOSTarget code)
        : NamedOpSystemInfo(JQAppOSTarget(CodeFrom(chain, "OS", code)), TextFrom(chain, "OSName", OSNameOf(code)),
                            TextFrom(chain, "OSVersion", "Custom"))
    {
    }
};

class DirChainTargetCPUInfo : public CPUInformation {
public:
    DirChainTargetCPUInfo(OrNull<const DirChain*> chain, int32_t code)
        : m_arch(CodeFrom(chain, "CPU", JQAppOSTarget(code))), m_name(CPUNameOf(JQAppCPUTarget(m_arch)))
    {
    }
    JQAppCPUTarget Arch() const override { return JQAppCPUTarget(m_arch); }
    const std::string& ArchStr() const override { return m_name; }
    uint32_t NumLogicalCPUs() const override { return 1; }
    uint32_t NumPhysicalCPUs() const override { return 1; }
    uint32_t NumCPUPackages() const override { return 1; }
    uint32_t ActiveProcessorsMask() const override { return 1; }
    const CpuDescription* GetCPUDescription(uint32_t) const override { return nullptr; }
    const MachineDescription* GetMachineDescription() const override { return nullptr; }
    void ToDebugStream(DebugStream& stream) const override
    {
        stream << "CPUArch: " << m_name.c_str() << ", NumLogicalCPUs: " << NumLogicalCPUs();
    }

private:
    const int32_t m_arch;
    const std::string m_name;
};

class DirChainTargetPlatformInfo : public TargetPlatformInfo {
public:
    DirChainTargetPlatformInfo(OrNull<const DirChain*> chain, int32_t os, int32_t cpu) : m_os(chain, JQAppOSTarget(os)), m_cpu(chain, cpu) {}
    const OpSystemInfo& OS_Info() const override { return m_os; }
    const CPUInformation& CPU_Info() const override { return m_cpu; }

private:
    const DirChainTargetOpSystemInfo m_os;
    const DirChainTargetCPUInfo m_cpu;
};

std::unique_ptr<TargetPlatformInfo> NewDirChainTargetPlatformInfo(OrNull<const DirChain*> chain, int32_t osTarget, int32_t cpuTarget)
{
    return std::make_unique<DirChainTargetPlatformInfo>(chain, osTarget, cpuTarget);
}
