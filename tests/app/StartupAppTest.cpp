// The engine as its own process, with settings that name what it starts.
#include "support/PrefFile.h"
#include "support/Program.h"
#include "support/TempRoot.h"
#include <fstream>
#include <gtest/gtest.h>

namespace {

// Starts the engine as a child process on a temporary root folder and judges it by what it prints
// and by its exit status. Units and settings have to be in place before a Program is made, because
// making one starts the engine. A test then waits for a line with WaitFor, and ends the process
// with a signal through End.
class StartupApp : public testing::Test {
protected:
    // The engine's /c is this folder on the host, so /c/hello.kq is Disk() / "hello.kq".
    std::filesystem::path Disk() const { return m_root.HostPath() / "c"; }
    // copy_file throws if the target exists, so a test can copy each unit once.
    void CopyUnit(const std::string& name) { std::filesystem::copy_file(std::string(UNIT_FILES) + "/" + name, Disk() / name); }
    void SetApplication(const std::string& path)
    {
        PutPrefs("[jqrt]\ndebugging=True\nRTTarget.LaunchAppAtBoot=True\nRTTarget.ApplicationPath=" + path + "\n");
    }
    // What the engine says until it serves, and whether it then ends well.
    std::string StartAndEnd()
    {
        Program engine(ENGINE_PROGRAM, m_root.HostPath().c_str());
        engine.WaitFor("Log: ");
        // Status 0 means that the engine handled SIGTERM and left by itself; a process killed by
        // the signal would not give 0.
        EXPECT_EQ(engine.End(SIGTERM), 0) << engine.Seen();
        // Taken after the end, so that what is said while shutting down is in it, too.
        return engine.Seen();
    }

    TempRoot m_root;
};

}  // namespace

TEST_F(StartupApp, RunsAndTheEngineGoesOnServing)
{
    CopyUnit("hello.kq");
    SetApplication("/c/hello.kq");
    Program engine(ENGINE_PROGRAM, m_root.HostPath().c_str());
    EXPECT_TRUE(engine.WaitFor("Startup Application: /c/hello.kq")) << engine.Seen();
    EXPECT_TRUE(engine.WaitFor("hello from unit 42")) << engine.Seen();
    EXPECT_EQ(engine.End(SIGTERM), 0) << engine.Seen();
}

TEST_F(StartupApp, IsStoppedWithTheEngine)
{
    CopyUnit("endless.kq");
    SetApplication("/c/endless.kq");
    // The unit is still running when the signal comes, and must not be left over when the engine
    // counts what remains.
    EXPECT_EQ(StartAndEnd().find("are not disposed"), std::string::npos);
}

TEST_F(StartupApp, CannotKeepTheEngineFromEnding)
{
    CopyUnit("stubborn.kq");
    SetApplication("/c/stubborn.kq");
    Program engine(ENGINE_PROGRAM, m_root.HostPath().c_str());
    EXPECT_TRUE(engine.WaitFor("Log: ")) << engine.Seen();
    // Sent directly, because End also waits for the process, and this one doesn't go at the first
    // signal.
    kill(engine.Id(), SIGTERM);
    EXPECT_GT(engine.End(SIGINT), 128) << engine.Seen();  // by the signal that came second
}

TEST_F(StartupApp, OtherUnitsStartWithoutOne)
{
    CopyUnit("hello.kq");
    // The first entry is no full path and the second names no file; the third must start in spite
    // of both.
    PutPrefs("[jqrt]\ndebugging=True\nRTTarget.StartupKQs=hello.kq;/c/missing.kq;/c/hello.kq\n");
    Program engine(ENGINE_PROGRAM, m_root.HostPath().c_str());
    EXPECT_TRUE(engine.WaitFor("has a bad path type")) << engine.Seen();
    EXPECT_TRUE(engine.WaitFor("/c/missing.kq: there is no such file")) << engine.Seen();
    EXPECT_TRUE(engine.WaitFor("hello from unit 42")) << engine.Seen();
    EXPECT_EQ(engine.End(SIGTERM), 0) << engine.Seen();
}

// The engine says which unit is bad and why, and lives on.
TEST_F(StartupApp, WhatIsWrongIsSaidInWords)
{
    std::ofstream(Disk() / "text.kq") << "This is no program.";
    CopyUnit("hello.kq");
    std::filesystem::copy_file(Disk() / "hello.kq", Disk() / "cut.kq");
    // Half of a good unit: it begins like one and breaks off.
    std::filesystem::resize_file(Disk() / "cut.kq", std::filesystem::file_size(Disk() / "cut.kq") / 2);
    // Copied without sum.kq, so that the unit itself is sound and just its callee is missing.
    CopyUnit("sumtwice.kq");
    struct Case {
        const char* path;
        const char* text;
    };
    for (const Case& c : {Case{"/c/gone.kq", "Startup application not found"}, Case{"/c/text.kq", "/c/text.kq: this is no program unit"},
                          Case{"/c/cut.kq", "/c/cut.kq: this is no program unit"},
                          Case{"/c/sumtwice.kq", "it cannot run: sumtwice.kq needs the unit sum.kq, which was not found"}}) {
        SetApplication(c.path);
        // Each case gets a process of its own, which also has to end with status 0.
        const std::string seen = StartAndEnd();
        EXPECT_NE(seen.find(c.text), std::string::npos) << c.path << '\n' << seen;
    }
}
