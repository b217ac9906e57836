// The engine runs in a process of its own, and its program uses a device that never answers.
#include "engine/support/StartedEngine.h"
#include "external/Installed.h"
#include "external/InstalledDriver.h"
#include "support/PrefFile.h"
#include "support/Program.h"

// The services in the test's process only write the driver's file.
class DevicesAtTheEnd : public StartedEngine {
protected:
    static std::filesystem::path Disk() { return RootFolder() + "/c"; }
    static void Install(const std::string& way, const char* feedModule, const char* driver)
    {
        for (const char* const module : {"visa32.out", "sim.out"})
            InstallModule(module);
        std::filesystem::copy_file(std::string(TEST_MODULES "/") + feedModule, Disk() / "fq-rt/system/fqfl.out");
        InstallDriver("/c/fq-rt/system/Mute", "Mute", MakeQuadChar("JQSB"), driver);
        std::filesystem::copy_file(UNIT_FILES "/strands.kq", Disk() / "strands.kq");
        std::ofstream(Disk() / "way.txt") << way;
        PutPrefs("[jqrt]\ndebugging=True\nRT_FPProtocol.Port=0\nRTTarget.LaunchAppAtBoot=True\nRTTarget.ApplicationPath=/c/strands.kq\n");
    }
    static std::string Measured()
    {
        std::ifstream file(Disk() / "measured.txt");
        return std::string(std::istreambuf_iterator<char>(file), {});
    }
};
class SilentDevices : public DevicesAtTheEnd, public testing::WithParamInterface<std::string> {};

TEST_P(SilentDevices, DontKeepTheEngineFromEnding)
{
    Install(GetParam(), "mutefeed.out", GetParam() == "finishing" ? "late.o" : "mute.o");
    Program engine(ENGINE_PROGRAM, RootFolder().c_str(), "ends-unread");
    ASSERT_TRUE(engine.WaitFor("goes by " + GetParam())) << engine.Seen();
    if (GetParam() == "left" || GetParam() == "forgotten" || GetParam() == "finishing") {
        ASSERT_TRUE(engine.WaitFor("strands.kq has ended")) << engine.Seen();
    }
    if (GetParam() == "shared") {
        ASSERT_TRUE(engine.WaitFor("waits, too")) << engine.Seen();
    }
    if (GetParam() == "connect") {
        ASSERT_TRUE(engine.WaitFor("connects")) << engine.Seen();
    }
    engine.patience = std::chrono::minutes(1);
    kill(engine.Id(), SIGINT);
    engine.StopReading();  // Ctrl-C also ends the process that reads the engine's output
    EXPECT_EQ(engine.End(), 0) << engine.Seen();
    EXPECT_EQ(Measured(), "7 bar") << "what the program had written is lost";
}
// An instrument that the program reads, one that two clumps open, one behind an IVI driver, and one with a driver of the old kind;
// instruments that can't be closed, or only when the engine has given them up; and the server of a data feed.
INSTANTIATE_TEST_SUITE_P(Ways, SilentDevices, testing::Values("read", "shared", "ivi", "device", "left", "forgotten", "finishing", "connect"),
                         [](const testing::TestParamInfo<std::string>& info) { return info.param; });

TEST_F(DevicesAtTheEnd, MayBeServersOfFeedsThatLetNobodyGo)
{
    Install("connect", "stayfeed.out", "mute.o");
    Program engine(ENGINE_PROGRAM, RootFolder().c_str());
    ASSERT_TRUE(engine.WaitFor("strands.kq has ended")) << engine.Seen();
    ASSERT_TRUE(engine.WaitFor("disconnects")) << engine.Seen();
    kill(engine.Id(), SIGTERM);
    EXPECT_EQ(engine.EndByItself(), 0);
    EXPECT_EQ(engine.Seen().find("ends without it"), std::string::npos) << "the main thread was blocked, so the engine ended without it";
    EXPECT_EQ(Measured(), "7 bar");
}

TEST_F(DevicesAtTheEnd, MayBeServersOfFeedsWhoseModuleCannotBeEnded)
{
    Install("connect", "restlessfeed.out", "mute.o");
    Program engine(ENGINE_PROGRAM, RootFolder().c_str());
    ASSERT_TRUE(engine.WaitFor("strands.kq has ended")) << engine.Seen();
    EXPECT_NE(engine.Seen().find("connects"), std::string::npos) << "the module was refused";
    kill(engine.Id(), SIGTERM);
    EXPECT_EQ(engine.EndByItself(), 0) << engine.Seen();
}

class SwitchedOff : public DevicesAtTheEnd, public testing::WithParamInterface<std::string> {};

TEST_P(SwitchedOff, ByTheirProgram)
{
    Install(GetParam(), "mutefeed.out", "mute.o");
    Program engine(ENGINE_PROGRAM, RootFolder().c_str());
    ASSERT_TRUE(engine.WaitFor("The instrument is on")) << engine.Seen();
    kill(engine.Id(), SIGTERM);
    EXPECT_TRUE(engine.WaitFor("The instrument is off")) << engine.Seen();
    EXPECT_TRUE(engine.WaitFor("The program has done all")) << "the engine didn't wait for the program: " << engine.Seen();
    EXPECT_EQ(engine.EndByItself(), 0);
}

// An instrument that is open, and one that is opened again, which takes more than a second.
INSTANTIATE_TEST_SUITE_P(Devices, SwitchedOff, testing::Values("off", "again"), [](const testing::TestParamInfo<std::string>& info) { return info.param; });

TEST_F(DevicesAtTheEnd, LeaveOtherClumpsTheirLastSteps)
{
    Install("brakes", "mutefeed.out", "mute.o");
    Program engine(ENGINE_PROGRAM, RootFolder().c_str());
    ASSERT_TRUE(engine.WaitFor("waits, too")) << engine.Seen();
    kill(engine.Id(), SIGTERM);
    EXPECT_TRUE(engine.WaitFor("The axis stands")) << engine.Seen();
    EXPECT_EQ(engine.EndByItself(), 0) << engine.Seen();
}

// The engine ends calls of stopped programs once a second. The program asks all the time, for more than two.
TEST_F(DevicesAtTheEnd, AnswerInLastSteps)
{
    Install("questions", "mutefeed.out", "mute.o");
    Program engine(ENGINE_PROGRAM, RootFolder().c_str());
    ASSERT_TRUE(engine.WaitFor("The axis turns")) << engine.Seen();
    kill(engine.Id(), SIGTERM);
    EXPECT_EQ(engine.EndByItself(), 0) << engine.Seen();
    EXPECT_NE(engine.Seen().find("The axis stands"), std::string::npos) << engine.Seen();
    EXPECT_EQ(engine.Seen().find("An answer is lost"), std::string::npos) << engine.Seen();
}

TEST_F(DevicesAtTheEnd, AreWaitedForWhenTheyAreSlow)
{
    Install("connect", "slowfeed.out", "mute.o");
    Program engine(ENGINE_PROGRAM, RootFolder().c_str());
    ASSERT_TRUE(engine.WaitFor("connects")) << engine.Seen();
    kill(engine.Id(), SIGTERM);
    EXPECT_EQ(engine.EndByItself(), 0);
    EXPECT_EQ(engine.Seen().find("ends without it"), std::string::npos) << engine.Seen();
}

TEST_F(DevicesAtTheEnd, MayBeAWebServerThatCannotBeStopped)
{
    std::filesystem::create_directories(Disk() / "fq-rt/system/webserver/modules");
    InstallModule("webserver.out");
    PutPrefs("[jqrt]\ndebugging=True\nRT_FPProtocol.Port=0\nWebServer.Enabled=True\n");
    setenv("WEB_SERVER_STAYS", "1", 1);
    Program engine(ENGINE_PROGRAM, RootFolder().c_str());
    unsetenv("WEB_SERVER_STAYS");
    ASSERT_TRUE(engine.WaitFor("serves for ever")) << engine.Seen();
    kill(engine.Id(), SIGTERM);
    EXPECT_EQ(engine.EndByItself(), 0) << engine.Seen();
}
