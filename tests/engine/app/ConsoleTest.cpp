// Messages to the person who started the engine when a program misbehaves.
#include "support/HostCommand.h"
#include "support/Places.h"
#include "support/PrefFile.h"
#include "support/Program.h"
#include "support/TempRoot.h"
#include "support/TimeLimit.h"
#include <fstream>
#include <gtest/gtest.h>
#include <sys/syscall.h>

namespace fs = std::filesystem;

class ConsoleTest : public testing::Test {
protected:
    std::string Installed(const std::string& unit)
    {
        fs::copy(fs::path(UNIT_FILES) / (unit + ".kq"), m_root.HostPath() / "c");
        PutPrefs("[jqrt]\ndebugging=True\nRTTarget.LaunchAppAtBoot=True\nRTTarget.ApplicationPath=/c/" + unit + ".kq\n");
        return m_root.HostPath();
    }

    TempRoot m_root;
};

class CrashOfAUnit : public ConsoleTest, public testing::WithParamInterface<const char*> {};

TEST_P(CrashOfAUnit, NamesItAndItsClump)
{
    std::ofstream(m_root.HostPath() / "c/crash.txt") << GetParam();
    Program engine(ENGINE_PROGRAM, Installed("crashes").c_str());
    EXPECT_TRUE(engine.WaitFor("The engine crashed in crashes.kq, clump 2")) << engine.Seen();
    EXPECT_EQ(engine.End(), -1);  // the process still ends by the signal
}

static std::string NameOfWay(const testing::TestParamInfo<const char*>& info) { return info.param; }
INSTANTIATE_TEST_SUITE_P(Ways, CrashOfAUnit, testing::Values("writes", "nests", "illegal", "trap", "unaligned", "stackLost"), NameOfWay);
#ifndef __SANITIZE_ADDRESS__  // the sanitizer would end the process itself, with its own report
INSTANTIATE_TEST_SUITE_P(Memory, CrashOfAUnit, testing::Values("givesBackTwice"), NameOfWay);
#endif

// For each caller, the engine makes a clone of a reentrant unit. Its own name is a number.
TEST_F(ConsoleTest, ACrashOfAReentrantUnitNamesItsFile)
{
    std::ofstream(m_root.HostPath() / "c/crash.txt") << "writes";
    Installed("crashes");
    Program engine(ENGINE_PROGRAM, Installed("provokes").c_str());
    EXPECT_TRUE(engine.WaitFor("The engine crashed in crashes.kq, clump 2")) << engine.Seen();
    EXPECT_EQ(engine.End(), -1);
}

TEST_F(ConsoleTest, ACrashIsToldAlsoWhenNothingIsKnownOfIt)
{
    std::ofstream(m_root.HostPath() / "c/crash.txt") << "overwrites";
    Program engine(ENGINE_PROGRAM, Installed("crashes").c_str());
    EXPECT_TRUE(engine.WaitFor("The engine crashed, and can't tell where")) << engine.Seen();
    EXPECT_EQ(engine.End(), -1);
}

TEST_F(ConsoleTest, ACrashOfTheEngineItselfIsToldWithItsPlaceInTheSource)
{
    Program engine(ENGINE_PROGRAM, m_root.HostPath().c_str());
    ASSERT_TRUE(engine.WaitFor("Log: ")) << engine.Seen();
    syscall(SYS_tgkill, engine.Id(), engine.Id(), SIGSEGV);  // the main thread waits for events
    const std::string sign = "Crashed at ";
    ASSERT_TRUE(engine.WaitFor(sign)) << engine.Seen();
    const size_t place = engine.Seen().find(sign) + sign.size();
    HostCommand lines("powerpc-linux-gnu-addr2line -Cfpie '" + std::string(ENGINE_PROGRAM) + "' " + engine.Seen().substr(place, engine.Seen().find('\n', place) - place));
    EXPECT_EQ(lines.EndByItself(), 0);
    EXPECT_NE(lines.Seen().find("MainLoop.cpp:"), std::string::npos) << engine.Seen() << lines.Seen();
    EXPECT_EQ(engine.End(), -1);
}

class CauseOfACrash : public ConsoleTest, public testing::WithParamInterface<std::pair<const char*, const char*>> {};

TEST_P(CauseOfACrash, IsTold)
{
    const auto& [way, cause] = GetParam();
    std::ofstream(m_root.HostPath() / "c/crash.txt") << way;
    Program engine(ENGINE_PROGRAM, Installed("crashes").c_str());
    EXPECT_TRUE(engine.WaitFor(std::string("The engine crashed in crashes.kq, clump 2: ") + cause)) << engine.Seen();
    EXPECT_EQ(engine.End(), -1);
}

INSTANTIATE_TEST_SUITE_P(Causes, CauseOfACrash, testing::Values(
    std::pair("divides", "division by zero in crashes.c, line "),
    std::pair("reads", "it used a null address, such as that of an empty text or array\n")),
    [](const auto& info) { return std::string(info.param.first); });

TEST_F(ConsoleTest, AnErrorThatStopsAProgramIsExplained)
{
    fs::create_directories(m_root.HostPath() / "c/fq-rt/system");
    fs::copy(ERROR_TEXTS, m_root.HostPath() / "c/fq-rt/system/errors", fs::copy_options::recursive);
    Program engine(ENGINE_PROGRAM, Installed("fails").c_str());
    ASSERT_TRUE(engine.WaitFor("Internal error 1004 occurred. ")) << engine.Seen();
    EXPECT_NE(engine.Seen().find(": The program unit is not in memory."), std::string::npos) << engine.Seen();
    EXPECT_TRUE(engine.WaitFor("fails.kq has ended: it was stopped by error 1004 (The program unit is not in memory")) << engine.Seen();
    EXPECT_EQ(engine.End(SIGINT), 0);
}

TEST_F(ConsoleTest, WhoInterruptsAProgramThatHangsIsToldHowToEndIt)
{
    Program engine(ENGINE_PROGRAM, Installed("hangs").c_str());
    ASSERT_TRUE(engine.WaitFor("hanging")) << engine.Seen();
    kill(engine.Id(), SIGINT);
    EXPECT_TRUE(engine.WaitFor("Stopping. Ctrl-C again, after a pause of a second, ends the engine at once")) << engine.Seen();
    EXPECT_TRUE(engine.WaitFor("hangs.kq still runs: its clump 1 works\n")) << engine.Seen();
    usleep(100'000);  // that line comes after almost a second
    EXPECT_EQ(engine.End(SIGINT), 128 + SIGINT);
}

// The key repeats itself. On a very busy machine two signals may reach the engine a second apart, so this tries again.
TEST_F(ConsoleTest, WhoHoldsCtrlCDownDoesNotEndTheEngineAtOnce)
{
    const std::string folder = Installed("hangs");
    bool goesOn = false;
    for (int tries = 0; !goesOn && tries < 5; tries++) {
        Program engine(ENGINE_PROGRAM, folder.c_str());
        ASSERT_TRUE(engine.WaitFor("hanging")) << engine.Seen();
        for (int i = 0; i < 7; i++, usleep(100'000))
            kill(engine.Id(), SIGINT);
        goesOn = engine.WaitFor("hangs.kq still runs");
    }
    EXPECT_TRUE(goesOn);
}

TEST_F(ConsoleTest, AUnitWhoseClumpsEndedWithoutEndingItsRunIsNamed)
{
    fs::copy(fs::path(UNIT_FILES) / "drops.kq", m_root.HostPath() / "c");
    Program engine(ENGINE_PROGRAM, Installed("trusts").c_str());
    ASSERT_TRUE(engine.WaitFor("dropped")) << engine.Seen();
    kill(engine.Id(), SIGINT);
    EXPECT_TRUE(engine.WaitFor("trusts.kq still runs\n")) << engine.Seen();  // it only waits for the other one
    EXPECT_NE(engine.Seen().find("drops.kq still runs: none of its clumps has ended the run yet\n"), std::string::npos) << engine.Seen();
}

TEST_F(ConsoleTest, OneInterruptEndsAProgramThatWaitsForCallers)
{
    Program engine(ENGINE_PROGRAM, Installed("greets").c_str());
    ASSERT_TRUE(engine.WaitFor("listening")) << engine.Seen();
    const auto begun = std::chrono::steady_clock::now();
    kill(engine.Id(), SIGINT);
    EXPECT_TRUE(engine.WaitFor("greets.kq has ended.\n")) << engine.Seen();
    const bool hasEndedSoon = std::chrono::steady_clock::now() - begun < std::chrono::seconds(1);
    EXPECT_EQ(engine.End(), 0) << engine.Seen();
    EXPECT_TRUE(!hasEndedSoon || engine.Seen().find("still runs") == std::string::npos) << engine.Seen();  // only programs that hang are named
}

// Neither a program nor the end of the engine waits until the output is read.
TEST_F(ConsoleTest, ProgramsGoOnAndEndWhenNobodyReadsWhatTheySay)
{
    Program engine(ENGINE_PROGRAM, Installed("chatters").c_str());
    ASSERT_TRUE(engine.WaitFor("0 of 3000")) << engine.Seen();
    for (LongWait wait; !fs::exists(m_root.HostPath() / "c/said.txt") && wait.GoesOn();)
        usleep(1000);
    EXPECT_TRUE(fs::exists(m_root.HostPath() / "c/said.txt"));
    engine.patience = std::chrono::minutes(1);
    EXPECT_EQ(engine.End(SIGTERM), 0);
}

TEST_F(ConsoleTest, WhoReadsLateStillHearsWhatTheEngineTellsHim)
{
    Program engine(ENGINE_PROGRAM, Installed("chatters").c_str());
    for (LongWait wait; !fs::exists(m_root.HostPath() / "c/said.txt") && wait.GoesOn();)
        usleep(1000);
    EXPECT_TRUE(engine.WaitFor("chatters.kq has ended")) << engine.Seen();
    EXPECT_NE(engine.Seen().find("\n2999 of 3000"), std::string::npos);
    EXPECT_EQ(engine.Seen().find(" missing here)"), std::string::npos);
}
