#include "platform/Host.h"
#include <cstdlib>
#include <gtest/gtest.h>
#include <memory>
#include <string>

TEST(Host, KnowsItsNameAndAddresses)
{
    char name[256] = "";
    ASSERT_EQ(target::gethostname(name, sizeof name), 0);
    EXPECT_STRNE(name, "");
    EXPECT_EQ(target::inet_addr("10.0.2.15"), 0x0A00020Fu);
    EXPECT_EQ(target::inet_addr("somebody"), 0xFFFFFFFFu);
    EXPECT_EQ(hostGetByName("127.0.0.1"), 0x7F000001);  // an address, as the names that can be found depend on the machine
    EXPECT_EQ(hostGetByName(""), -1);

    char interface[kInterfaceNameSize], address[kAddressTextSize];
    ASSERT_EQ(ifIndexToIfName(1, interface), 0);
    ASSERT_EQ(ifAddrGet(interface, address), 0);
    EXPECT_STREQ(address, "127.0.0.1");
    EXPECT_EQ(ifIndexToIfName(1000, interface), -1);
    EXPECT_EQ(ifAddrGet("none", address), -1);
    uint8_t hardware[6];
    EXPECT_EQ(sysEnetAddrGet(0, hardware), ifIndexToIfName(2, interface));
}

TEST(Host, DescribesItsProcessorsAndMemory)
{
    std::unique_ptr<MachineDescription> machine(GetMachineDescription());
    EXPECT_EQ(machine->NumLogicalProcessors(), uint32_t(NumLogicalProcessors()));
    const CpuDescription* cpu = machine->Describe(kEveryCpu);
    ASSERT_NE(cpu, nullptr);
    EXPECT_EQ(machine->AllCpusAlike(), machine->NumPackages() * cpu->coresPerPackage * cpu->threadsPerCore == machine->NumLogicalProcessors());
    EXPECT_NE(machine->ActiveProcessorsMask() & 1, 0u);
    EXPECT_EQ(cpu->Cache(0), nullptr);
    EXPECT_EQ(cpu->Cache(cpu->caches.size() + 1), nullptr);
    EXPECT_EQ(machine->Describe(NumLogicalProcessors()), nullptr);
    EXPECT_GE(CurrProcessorID(0), 0);
    EXPECT_STRNE(getOSVersionString(), "");

    RTMemStats before, after;
    ASSERT_EQ(GetRTMemStats(&before), 0);
    const std::string block(3 << 20, 'x');
    ASSERT_EQ(GetRTMemStats(&after), 0);
    EXPECT_EQ(block.back(), 'x');
#ifndef __SANITIZE_ADDRESS__  // the sanitizer's heap gives no figures
    EXPECT_GE(after.allocated - before.allocated, 3u << 20);
#endif
    EXPECT_GT(after.free, 0u);
}

TEST(Host, BootSettingsComeFromTheEnvironment)
{
    char language[255];
    GetLanguageName(language);
    EXPECT_STREQ(language, "");
    EXPECT_EQ(NoAppEnabled(), 0);
    setenv("FQ_NO_APP", "1", 1);
    setenv("FQ_LANGUAGE", std::string(300, 'x').c_str(), 1);
    EXPECT_EQ(NoAppEnabled(), 1);
    GetLanguageName(language);
    EXPECT_EQ(std::string(language), std::string(254, 'x'));
}
