/*
 * Runs the engine as a separate process on a temporary root folder and judges it from outside, by
 * the text it prints and the number it ends with. Each test waits for a text first, which shows
 * how far the engine has got.
 */
#include "support/PrefFile.h"
#include "support/Program.h"
#include "support/Sequences.h"
#include "support/TempRoot.h"
#include <fstream>
#include <gtest/gtest.h>

TEST(Launch, WelcomesServesAndEnds)
{
    TempRoot root;
    // Both rounds share one root, so the second launch meets what the first left there. The parity
    // of the count gives one round SIGINT and the other SIGTERM.
    for (Rounds launches(2); launches.GoOn();) {
        Program engine(ENGINE_PROGRAM, root.HostPath().c_str());
        ASSERT_TRUE(engine.WaitFor("Welcome to Quormex Real-Time 10.0")) << engine.Seen();
        ASSERT_TRUE(engine.WaitFor("Log: ")) << engine.Seen();
        ASSERT_EQ(engine.End(launches.Count() % 2 ? SIGINT : SIGTERM), 0) << engine.Seen();
    }
    EXPECT_NE(GetPrefs().find("RTTarget.ApplicationPath=/c/fq-rt/startup.rtexe"), std::string::npos) << "the default path is missing: " << GetPrefs();
}

TEST(Launch, ShowsEveryMessageAndEndsWithoutAFault)
{
    TempRoot root;
    PutPrefs("[jqrt]\ndebugging=True\n");
    Program engine(ENGINE_PROGRAM, root.HostPath().c_str());
    ASSERT_TRUE(engine.WaitFor("Log: ")) << engine.Seen();
    // A bare kill leaves the output open to the next wait, which must end without finding its
    // text.
    kill(engine.Id(), SIGTERM);
    EXPECT_FALSE(engine.WaitFor("Memory error")) << engine.Seen();
    EXPECT_EQ(engine.End(), 0);
}

// The emulator's trace of system calls shows when the engine has set its signal handlers.
TEST(Launch, CanBeEndedFromItsFirstMoment)
{
    TempRoot root;
    // The new process inherits the variable, so it must be set before the start.
    setenv("QEMU_STRACE", "1", true);
    Program engine(ENGINE_PROGRAM, root.HostPath().c_str());
    unsetenv("QEMU_STRACE");
    ASSERT_TRUE(engine.WaitFor("rt_sigaction(SIGTERM"));
    kill(engine.Id(), SIGTERM);
    EXPECT_EQ(engine.EndByItself(), 0);
}

TEST(Launch, NeedsAFolder)
{
    TempRoot root;
    const std::filesystem::path file = root.HostPath() / "file";
    std::ofstream(file) << "not a folder";
    Program engine(ENGINE_PROGRAM, file.c_str());
    EXPECT_TRUE(engine.WaitFor("The folder for the engine's files cannot be used")) << engine.Seen();
    EXPECT_EQ(engine.End(), 1);
}
