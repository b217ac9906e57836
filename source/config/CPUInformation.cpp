#include "config/CPUInformation.h"
#include "core/DebugStream.h"
#include <iterator>
#include <memory>

const char* GetCPUArchName(JQAppCPUTarget arch)
{
    static constexpr const char* kNames[] = {"InvalidCPU", "68K", "PowerPC", "X86", "Sparc", "PARisc",
                                             "MIPS", "Alpha", "ARM", "x64", "PIC"};
    return size_t(arch) < std::size(kNames) ? kNames[arch] : "<unknown value>";
}

static void CPUInfoErrorReport(int32_t severity, const char* text)
{
    DBG_REPORT(severity >= kDPrintf && severity <= kDAbort ? severity : kDPrintf, text);
}

namespace {

class DefCPUInfo : public CPUInformation {
public:
    DefCPUInfo()
    {
        SetCPUInfoErrorReportCallback(CPUInfoErrorReport);
        m_machine.reset(::GetMachineDescription());
    }

    JQAppCPUTarget Arch() const override { return kCPUPowerPC; }
    const std::string& ArchStr() const override { return m_archName; }
    uint32_t NumLogicalCPUs() const override { return m_machine ? m_machine->NumLogicalProcessors() : 1; }
    uint32_t NumPhysicalCPUs() const override
    {
        const CpuDescription* cpu = GetCPUDescription(kEveryCpu);
        return cpu ? NumCPUPackages() * cpu->coresPerPackage : 1;
    }
    uint32_t NumCPUPackages() const override { return m_machine ? m_machine->NumPackages() : 1; }
    uint32_t ActiveProcessorsMask() const override { return m_machine ? m_machine->ActiveProcessorsMask() : 1; }
    const CpuDescription* GetCPUDescription(uint32_t cpu) const override
    {
        return m_machine ? m_machine->Describe(cpu) : nullptr;
    }
    const MachineDescription* GetMachineDescription() const override { return m_machine.get(); }
    void ToDebugStream(DebugStream& stream) const override
    {
        stream << "CPUArch: " << m_archName.c_str() << ", NumLogicalCPUs: " << NumLogicalCPUs();
    }

private:
    const std::string m_archName = GetCPUArchName(kCPUPowerPC);
    std::unique_ptr<MachineDescription> m_machine;  // null: there is one of everything
};

std::unique_ptr<CPUInformation> gCPUInfo;

}  // namespace

void InitCPUInformation() { gCPUInfo = std::make_unique<DefCPUInfo>(); }
void UninitCPUInformation() { gCPUInfo.reset(); }

CPUInformation* GetDefCPUInfo()
{
    if (!gCPUInfo)
        InitCPUInformation();
    return gCPUInfo.get();
}
