// The engine as it is started, whose program has come to a device that never answers.
#include "engine/support/StartedEngine.h"
#include "external/Installed.h"
#include "external/InstalledDriver.h"
#include "support/PrefFile.h"
#include "support/Program.h"

// The test's own services only write the driver's file.
class SilentDevices : public StartedEngine, public testing::WithParamInterface<std::string> {};

TEST_P(SilentDevices, DontKeepTheEngineFromEnding)
{
    const std::filesystem::path disk = RootFolder() + "/c";
    for (const char* const module : {"visa32.out", "sim.out"})
        InstallModule(module);
    std::filesystem::copy_file(TEST_MODULES "/mutefeed.out", disk / "fq-rt/system/fqfl.out");
    InstallDriver("/c/fq-rt/system/Mute", "Mute", MakeQuadChar("JQSB"), "mute.o");
    std::filesystem::copy_file(UNIT_FILES "/strands.kq", disk / "strands.kq");
    std::ofstream(disk / "way.txt") << GetParam();
    PutPrefs("[jqrt]\ndebugging=True\nRT_FPProtocol.Port=0\nRTTarget.LaunchAppAtBoot=True\nRTTarget.ApplicationPath=/c/strands.kq\n");
    Program engine(ENGINE_PROGRAM, RootFolder().c_str());
    ASSERT_TRUE(engine.WaitFor("goes by " + GetParam())) << engine.Seen();
    if (GetParam() == "left" || GetParam() == "forgotten") {
        ASSERT_TRUE(engine.WaitFor("strands.kq has ended")) << engine.Seen();
    }
    if (GetParam() == "connect") {
        ASSERT_TRUE(engine.WaitFor("connects")) << engine.Seen();
    }
    engine.patience = std::chrono::minutes(1);
    EXPECT_EQ(engine.End(SIGTERM), 0) << engine.Seen();
    std::ifstream file(disk / "measured.txt");
    EXPECT_EQ(std::string(std::istreambuf_iterator<char>(file), {}), "7 bar") << "what the program had written";
}
// An instrument that it reads, one that an IVI driver asks, and one with a driver of the old kind; two that can't be closed; and the server of a data
// feed, for which the main thread waits
INSTANTIATE_TEST_SUITE_P(Ways, SilentDevices, testing::Values("read", "ivi", "device", "left", "forgotten", "connect"),
                         [](const testing::TestParamInfo<std::string>& info) { return info.param; });
