// How the engine describes the processor and the operating system.
#include "config/CPUInformation.h"
#include "config/CPURoutines.h"
#include "config/OpSystemInfo.h"
#include "core/DebugStream.h"
#include <gtest/gtest.h>

TEST(CPUInformation, DescribesThisMachine)
{
    const CPUInformation* cpu = GetDefCPUInfo();
    // Repeated calls must return the same object.
    EXPECT_EQ(GetDefCPUInfo(), cpu);
    EXPECT_EQ(cpu->Arch(), 2);
    EXPECT_EQ(cpu->ArchStr(), "PowerPC");
    EXPECT_GE(cpu->NumPhysicalCPUs(), cpu->NumCPUPackages());
    EXPECT_GE(cpu->NumLogicalCPUs(), 1u);
    EXPECT_TRUE(cpu->ActiveProcessorsMask());
    DebugStream line("", 0, "", kDPrintf);
    cpu->ToDebugStream(line);
    EXPECT_EQ(line.Text(), "CPUArch: PowerPC, NumLogicalCPUs: " + std::to_string(cpu->NumLogicalCPUs()));
    // The old pointer isn't used after this; the next call has to provide the information again.
    UninitCPUInformation();
    EXPECT_EQ(GetDefCPUInfo()->Arch(), kCPUPowerPC);
}

TEST(CPURoutines, TellCompiledCodeWhatItAsks)
{
    // The sizes don't start at 0, so that a call which leaves them alone isn't taken for one that
    // reports 0.
    uint32_t total = 0, packages = 0, cores = 0, threads = 0, size = 7, line = 7;
    JQProcessorHierarchy(&total, &packages, &cores, &threads);
    EXPECT_EQ(packages, GetDefCPUInfo()->NumCPUPackages());
    // Cores count per package and threads per core: 1 package with 4 cores of 2 threads gives 8.
    // Without a description of the processors the total has to be 1.
    EXPECT_EQ(total, GetDefCPUInfo()->GetCPUDescription(kEveryCpu) ? packages * cores * threads : 1);
    // Callers may pass null for results they don't need.
    JQProcessorHierarchy(nullptr, nullptr, nullptr, nullptr);
    // Cache levels count from 1, not from 0.
    for (uint32_t level = 1; level <= JQNumCacheLevels(); level++) {
        JQDataCacheSizesForLevel(level, &size, &line);
        EXPECT_GT(size, 0u) << level;
    }
    // A level without a cache must set both results to 0 rather than keep those of the level
    // before.
    JQDataCacheSizesForLevel(4, &size, &line);
    EXPECT_TRUE(size == 0 && line == 0);
    EXPECT_GE(JQCurrProcessorID(), 0);
}

TEST(OpSystemInfo, DescribesThisSystem)
{
    const OpSystemInfo* system = GetDefOpSystemInfo();
    // Written as a number on purpose of the check: a renumbered enumeration would fail here, and
    // 14 must also give the same name in the test below.
    EXPECT_EQ(system->OS(), 14);
    EXPECT_EQ(system->Name(), "VxWorks");
    EXPECT_FALSE(system->VersionStr().empty());
    EXPECT_EQ(system->Features(), OpSystemFeatureFlags::kNone);
}

// Files and clients identify processors and systems by number.
TEST(SystemInfo, NamesOfNumbers)
{
    EXPECT_STREQ(GetCPUArchName(JQAppCPUTarget(9)), "x64");
    EXPECT_STREQ(GetCPUArchName(JQAppCPUTarget(10)), "PIC");
    // The neighbours of the valid range, as 10 is the last number with a name; they must give a
    // text, not a read past the table.
    for (int32_t none : {-1, 11})
        EXPECT_STREQ(GetCPUArchName(JQAppCPUTarget(none)), "<unknown value>");
    EXPECT_STREQ(GetOSCodeName(JQAppOSTarget(14)), "VxWorks");
    EXPECT_STREQ(GetOSCodeName(JQAppOSTarget(19)), "Linux x64");
    // The same limits for systems, where 19 is the last known number.
    for (int32_t none : {-1, 20})
        EXPECT_STREQ(GetOSCodeName(JQAppOSTarget(none)), "<unknown value>");
}
