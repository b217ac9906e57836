/*
 * Answers questions about this machine's processors through one shared object. The object reads
 * the machine's description on the first question that needs it and keeps it; the architecture is
 * fixed and needs no reading. The counts and the mask come from that description, and are 1
 * without one. GetDefCPUInfo makes the object if InitCPUInformation hasn't, and
 * UninitCPUInformation deletes it, so pointers and references into it end there.
 */
#include "config/CPUInformation.h"
#include "core/DebugStream.h"
#include <iterator>
#include <memory>
#include <mutex>

const char* GetCPUArchName(JQAppCPUTarget arch)
{
    // Indexed by JQAppCPUTarget, so the names must stay in the order of that enumeration.
    static constexpr const char* kNames[] = {"InvalidCPU", "68K", "PowerPC", "X86", "Sparc", "PARisc",
                                             "MIPS", "Alpha", "ARM", "x64", "PIC"};
    // The cast turns a negative number into a huge one, so one comparison catches both ends of the
    // range.
    return size_t(arch) < std::size(kNames) ? kNames[arch] : "<unknown value>";
}

static void CPUInfoErrorReport(int32_t severity, const char* text)
{
    // A severity outside kDPrintf to kDAbort isn't cast to a level, but reported as kDPrintf.
    DBG_REPORT(severity >= kDPrintf && severity <= kDAbort ? _DebugOutputLevel(severity) : kDPrintf, text);
}

namespace {

class DefCPUInfo : public CPUInformation {
public:
    JQAppCPUTarget Arch() const override { return kCPUPowerPC; }
    const std::string& ArchStr() const override { return m_archName; }
    uint32_t NumLogicalCPUs() const override { return Number(&MachineDescription::NumLogicalProcessors); }
    uint32_t NumPhysicalCPUs() const override
    {
        const CpuDescription* cpu = GetCPUDescription(kEveryCpu);
        // Two packages of 4 cores give 8; the threads of a core don't count here.
        return cpu ? NumCPUPackages() * cpu->coresPerPackage : 1;
    }
    uint32_t NumCPUPackages() const override { return Number(&MachineDescription::NumPackages); }
    uint32_t ActiveProcessorsMask() const override { return Number(&MachineDescription::ActiveProcessorsMask); }
    const CpuDescription* GetCPUDescription(uint32_t cpuOrEvery) const override
    {
        const MachineDescription* const machine = GetMachineDescription();
        return machine ? machine->Describe(cpuOrEvery) : nullptr;
    }
    // The description is made when it is first asked for: few programs need it, and it takes reading dozens of files.
    const MachineDescription* GetMachineDescription() const override
    {
        // The callback is set first, so that it is in place while the description is made. A null
        // result is kept as well: later calls return it without trying again.
        std::call_once(m_isAsked, [this] {
            SetCPUInfoErrorReportCallback(CPUInfoErrorReport);
            m_machine.reset(::GetMachineDescription());
        });
        return m_machine.get();
    }
    void ToDebugStream(DebugStream& stream) const override
    {
        stream << "CPUArch: " << m_archName.c_str() << ", NumLogicalCPUs: " << NumLogicalCPUs();
    }

private:
    uint32_t Number(uint32_t (MachineDescription::*number)() const) const
    {
        const MachineDescription* const machine = GetMachineDescription();
        return machine ? (machine->*number)() : 1;
    }

    const std::string m_archName = GetCPUArchName(kCPUPowerPC);
    mutable std::once_flag m_isAsked;
    mutable std::unique_ptr<MachineDescription> m_machine;  // null if the machine has one of everything
};

std::unique_ptr<CPUInformation> gCPUInfo;

}  // namespace

void InitCPUInformation() { gCPUInfo = std::make_unique<DefCPUInfo>(); }
void UninitCPUInformation() { gCPUInfo.reset(); }

CPUInformation* GetDefCPUInfo()
{
    // No lock guards this check, so two first calls at the same time could each make an object.
    // Calling InitCPUInformation at start-up rules that out.
    if (!gCPUInfo)
        InitCPUInformation();
    return gCPUInfo.get();
}
