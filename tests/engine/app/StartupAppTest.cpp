// The engine as its own process, with settings that name what it starts.
#include "app/interfaces/JQMGAppInterface.h"
#include "app/start/StartUp.h"
#include "engine/support/UnitArchive.h"
#include "loading/containers/ArchiveEdit.h"
#include "support/OtherTexts.h"
#include "support/PrefFile.h"
#include "support/Program.h"
#include "support/TempRoot.h"
#include "support/Texts.h"
#include <fstream>
#include <gtest/gtest.h>

namespace {

class StartupApp : public testing::Test {
protected:
    std::filesystem::path Disk() const { return m_root.HostPath() / "c"; }
    void CopyUnit(const std::string& name) { std::filesystem::copy_file(std::string(UNIT_FILES) + "/" + name, Disk() / name); }
    void SetApplication(const std::string& path)
    {
        PutPrefs("[jqrt]\ndebugging=True\nRTTarget.LaunchAppAtBoot=True\nRTTarget.ApplicationPath=" + path + "\n");
    }
    // An archive of three units; two of them are at its top.
    void PutArchive(const std::string& archiveName)
    {
        StartSequence core(CoreSteps()), support(SupportSteps());
        gMGApp = JQMGAppInterfaceGet();
        ASSERT_EQ(core.Start(), kNoErr);
        ASSERT_EQ(support.Start(), kNoErr);
        int32_t archive = 0;
        ASSERT_EQ(ArchiveCreateInMemory(&archive), kNoErr);
        CopyUnit("hello.kq");
        MarkToRunWhenOpened("/c/hello.kq");
        for (const char* name : {"sum.kq", "sumtwice.kq", "hello.kq"}) {
            std::ifstream file(name == std::string("hello.kq") ? Disk() / name : std::filesystem::path(UNIT_FILES) / name);
            const std::string bytes{std::istreambuf_iterator<char>(file), {}};
            UHandle data = nullptr;
            ASSERT_EQ(DSCopyBlockToHandle(&data, bytes.data(), bytes.size()), kNoErr);
            const ArchiveAddFlags flags = name == std::string("sum.kq") ? kAddPlain : kAddTopLevel;
            ASSERT_EQ(ArchiveAddMemoryFile(archive, data, PText(name), {1, 1, MakeQuadChar("TEXT"), 0x10008000, true, flags}, nullptr, nullptr), kNoErr);
            GetADEntryForName(archive, PText(name))->type = kUnitFileType;  // marks it as a unit; only menus would need more
        }
        UHandle image = nullptr;
        ASSERT_EQ(RGetResFile(archive)->RGetMemFileHandle(&image), kNoErr);
        std::ofstream(Disk() / archiveName).write(reinterpret_cast<char*>(*image), DSGetHandleSize(image));
        DSDisposeHandle(image);
        RCloseFile(archive);
        std::filesystem::remove(Disk() / "hello.kq");
        support.Stop();
        core.Stop();
    }
    // Returns what the engine prints, and checks that it exits with 0.
    std::string StartAndEnd()
    {
        Program engine(ENGINE_PROGRAM, m_root.HostPath().c_str());
        engine.WaitFor("Log: ");
        EXPECT_EQ(engine.End(SIGTERM), 0) << engine.Seen();
        (void)engine.EndByItself();  // its messages can come behind the lines that it announced later
        return engine.Seen();
    }

    // Waits until the engine has started all programs, and hangs.kq really runs: if it is stopped before, the engine ends in order.
    static void AwaitHanging(Program* engine)
    {
        EXPECT_TRUE(engine->WaitFor("Log: ")) << engine->Seen();
        EXPECT_TRUE(engine->Seen().find("hanging") != std::string::npos || engine->WaitFor("hanging")) << engine->Seen();
    }
    // Interrupts an engine that is already stopping, as somebody does who waits in vain. It passes over signals that come within a second.
    static int EndImpatiently(Program* engine)
    {
        usleep(1'100'000);
        return engine->End(SIGINT);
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

// The engine also logs mistakes in settings that it read before it knew the application's own settings.
TEST_F(StartupApp, BringsSettingsOfItsOwn)
{
    CopyUnit("hello.kq");
    PutPrefs("[jqrt]\nRTTarget.LaunchAppAtBoot=True\nRTTarget.ApplicationPath=/c/hello.kq\nmemoryChecking=1\nHardWaitVeryHigh=2\n");
    std::ofstream(Disk() / "hello.ini") << "[hello]\ndebugging=True\nDPrintfConsole=False\n";
    Program engine(ENGINE_PROGRAM, m_root.HostPath().c_str());
    EXPECT_TRUE(engine.WaitFor("hello from unit 42")) << engine.Seen();
    EXPECT_EQ(engine.End(SIGTERM), 0) << engine.Seen();
    std::string log;
    for (const auto& file : std::filesystem::directory_iterator(Disk() / "tmp"))
        if (std::ifstream in(file.path()); file.path().string().ends_with("_cur.txt"))
            log.assign(std::istreambuf_iterator<char>(in), {});
    for (const char* const name : {"memoryChecking", "HardWaitVeryHigh"})
        EXPECT_NE(log.find("The setting " + std::string(name) + " is "), std::string::npos) << log;
}

TEST_F(StartupApp, IsStoppedWithTheEngine)
{
    CopyUnit("endless.kq");
    SetApplication("/c/endless.kq");
    EXPECT_EQ(StartAndEnd().find("are not disposed"), std::string::npos);
}

// With ParallelExecutions=0 the main thread runs all programs. The engine has no other work here: if the usual port for hosts were taken, it
// would try again each second.
TEST_F(StartupApp, IsStoppedWithTheEngineAlsoOnTheMainThread)
{
    CopyUnit("endless.kq");
    CopyUnit("hello.kq");
    PutPrefs("[jqrt]\ndebugging=True\nParallelExecutions=0\nRT_FPProtocol.Port=0\nRTTarget.StartupKQs=/c/endless.kq;/c/hello.kq\n");
    Program engine(ENGINE_PROGRAM, m_root.HostPath().c_str());
    EXPECT_TRUE(engine.WaitFor("hello.kq has ended")) << engine.Seen();
    EXPECT_EQ(engine.End(SIGTERM), 0) << engine.Seen();
}

TEST_F(StartupApp, CannotKeepTheEngineFromEnding)
{
    CopyUnit("hangs.kq");
    SetApplication("/c/hangs.kq");
    Program engine(ENGINE_PROGRAM, m_root.HostPath().c_str());
    AwaitHanging(&engine);
    kill(engine.Id(), SIGTERM);
    EXPECT_TRUE(engine.WaitFor("Stopping. ")) << engine.Seen();
    EXPECT_GT(EndImpatiently(&engine), 128) << engine.Seen();
}

// A script that is interrupted, or a command such as "timeout", signals the engine when the engine itself has been signalled, too.
TEST_F(StartupApp, IsStoppedInOrderWhenAScriptPassesTheSignalOn)
{
    CopyUnit("endless.kq");
    SetApplication("/c/endless.kq");
    Program engine(ENGINE_PROGRAM, m_root.HostPath().c_str());
    EXPECT_TRUE(engine.WaitFor("Log: ")) << engine.Seen();
    for (const int signal : {SIGSTOP, SIGINT, SIGTERM, SIGCONT})  // so that they come together however busy the machine is
        kill(engine.Id(), signal);
    EXPECT_EQ(engine.End(), 0) << engine.Seen();
}

// Programs switch their machines off when they are stopped. One that never checks whether it was stopped mustn't keep the others from that.
TEST_F(StartupApp, TheEndOfTheEngineReachesAllPrograms)
{
    CopyUnit("hangs.kq");
    for (const char* const name : {"first.kq", "last.kq"})
        std::filesystem::copy_file(std::string(UNIT_FILES) + "/endless.kq", Disk() / name);
    PutPrefs("[jqrt]\ndebugging=True\nRTTarget.StartupKQs=/c/first.kq;/c/hangs.kq;/c/last.kq\n");
    Program engine(ENGINE_PROGRAM, m_root.HostPath().c_str());
    AwaitHanging(&engine);
    kill(engine.Id(), SIGTERM);
    const auto hasEnded = [&](const char* name) { return engine.Seen().find(name + std::string(" has ended")) != std::string::npos; };
    while (!(hasEnded("first.kq") && hasEnded("last.kq")) && engine.WaitFor(" has ended")) {
    }
    EXPECT_TRUE(hasEnded("first.kq") && hasEnded("last.kq")) << engine.Seen();
    EXPECT_GT(EndImpatiently(&engine), 128) << engine.Seen();
}

TEST_F(StartupApp, OtherUnitsStartWithoutOne)
{
    CopyUnit("hello.kq");
    PutPrefs("[jqrt]\ndebugging=True\nRTTarget.StartupKQs=hello.kq; /c/missing.kq ; /c/hello.kq;\n");
    Program engine(ENGINE_PROGRAM, m_root.HostPath().c_str());
    EXPECT_TRUE(engine.WaitFor("has a bad path type")) << engine.Seen();
    EXPECT_TRUE(engine.WaitFor("/c/missing.kq: there is no such file")) << engine.Seen();
    EXPECT_TRUE(engine.WaitFor("hello from unit 42")) << engine.Seen();
    EXPECT_EQ(engine.End(SIGTERM), 0) << engine.Seen();
}

TEST_F(StartupApp, GoesOnWhenNobodyReadsTheConsoleAnyMore)
{
    SetApplication("/c/none.kq");
    Program engine(ENGINE_PROGRAM, m_root.HostPath().c_str());
    EXPECT_TRUE(engine.WaitFor("Log: ")) << engine.Seen();
    engine.StopReading();
    EXPECT_EQ(engine.End(SIGTERM), 0) << "the engine must end properly although its output isn't read";
}

// The engine is signalled twice: by the shell and by the system.
TEST_F(StartupApp, IsStoppedWhenTheTerminalGoes)
{
    CopyUnit("endless.kq");
    SetApplication("/c/endless.kq");
    Program engine(ENGINE_PROGRAM, m_root.HostPath().c_str());
    EXPECT_TRUE(engine.WaitFor("Log: ")) << engine.Seen();
    kill(engine.Id(), SIGHUP);
    EXPECT_EQ(engine.End(SIGHUP), 0) << engine.Seen();
}

TEST_F(StartupApp, WaitsForTheEndOfTheEngineBefore)
{
    Program first(ENGINE_PROGRAM, m_root.HostPath().c_str());
    EXPECT_TRUE(first.WaitFor("Log: ")) << first.Seen();
    Program second(ENGINE_PROGRAM, m_root.HostPath().c_str());
    EXPECT_TRUE(second.WaitFor("Another engine uses")) << second.Seen();
    EXPECT_EQ(first.End(SIGTERM), 0) << first.Seen();
    EXPECT_TRUE(second.WaitFor("Log: ")) << second.Seen();
    EXPECT_EQ(second.End(SIGTERM), 0) << second.Seen();
}

// The engine says which unit is bad and why, and goes on running.
TEST_F(StartupApp, WhatIsWrongIsSaidInWords)
{
    std::ofstream(Disk() / "text.kq") << "This is no program.";
    CopyUnit("hello.kq");
    std::filesystem::copy_file(Disk() / "hello.kq", Disk() / "cut.kq");
    std::filesystem::resize_file(Disk() / "cut.kq", std::filesystem::file_size(Disk() / "cut.kq") / 2);
    CopyUnit("sumtwice.kq");
    struct Case {
        const char* path;
        const char* text;
    };
    for (const Case& c : {Case{"/c/gone.kq", "Startup application not found"}, Case{"/c/text.kq", "/c/text.kq: this is no program unit"},
                          Case{"/c/cut.kq", "/c/cut.kq: this is no program unit"},
                          Case{"/c/sumtwice.kq", "it cannot run: sumtwice.kq needs the unit sum.kq, which was not found"}}) {
        SetApplication(c.path);
        const std::string seen = StartAndEnd();
        EXPECT_NE(seen.find(c.text), std::string::npos) << c.path << '\n' << seen;
    }
}

TEST_F(StartupApp, WhatIsWrongIsSaidAsTheResourceFileHasIt)
{
    std::ofstream(Disk() / "text.kq") << "This is no program.";
    InstallOtherTexts(Disk() / "fq-rt/system", "Not a valid startup application", "This application starts nowhere");
    SetApplication("/c/text.kq");
    const std::string seen = StartAndEnd();
    EXPECT_NE(seen.find("This application starts nowhere"), std::string::npos) << seen;
    EXPECT_EQ(seen.find("\nNot a valid startup application"), std::string::npos) << seen;
}

// The unit at the top of an archive runs, and finds the others beside it.
TEST_F(StartupApp, MayBeAnArchiveOfUnits)
{
    PutArchive("app.brx");
    SetApplication("/c/app.brx");
    Program engine(ENGINE_PROGRAM, m_root.HostPath().c_str());
    EXPECT_TRUE(engine.WaitFor("hello from unit 42")) << engine.Seen();
    EXPECT_EQ(engine.End(SIGTERM), 0) << engine.Seen();
    EXPECT_EQ(engine.Seen().find("cannot run"), std::string::npos) << engine.Seen();
}

TEST_F(StartupApp, ComesAfterTheUnitsOfAFolder)
{
    std::filesystem::create_directories(Disk() / "start/inner");
    PutArchive("start/more.brx");
    CopyUnit("hello.kq");
    std::filesystem::copy_file(Disk() / "hello.kq", Disk() / "start/inner/first.kq");
    std::filesystem::copy_file(Disk() / "hello.kq", Disk() / "start/hello.kq");
    std::filesystem::copy_file(Disk() / "hello.kq", Disk() / "start/inner/hello.kq");
    std::ofstream(Disk() / "start/text.kq") << "This is no program.";
    PutPrefs("[jqrt]\ndebugging=True\nJQRTStartUpFolder=/c/start\n");
    const std::string seen = StartAndEnd();
    EXPECT_NE(seen.find("Could not load (/c/start/hello.kq) because (/c/start/inner/hello.kq) in memory"), std::string::npos) << seen;
    for (const char* unit : {"first.kq", "hello.kq", "sum.kq", "sumtwice.kq"})
        EXPECT_NE(seen.find("Loading [KQ \"" + std::string(unit)), std::string::npos) << unit << '\n' << seen;
}

// One program that can't run keeps all others of the folder from running.
TEST_F(StartupApp, ComesWithAFolderWhoseFaultsAreNamed)
{
    const std::filesystem::path folder = Disk() / "start", texts = Disk() / "fq-rt/system";
    std::filesystem::create_directories(folder);
    std::filesystem::create_directories(texts);
    std::filesystem::copy_file(ENGINE_TEXTS, texts / "rtapp.rsc");  // without it, the engine doesn't know damaged files by their endings
    PutPrefs("[jqrt]\nJQRTStartUpFolder=/c/start\n");
    for (const char* const name : {"text.kq", "text.brx"}) {
        std::ofstream(folder / name) << "This is no program.";
        const std::string seen = StartAndEnd();
        EXPECT_NE(seen.find("/c/start/" + std::string(name) + ": this is no "), std::string::npos) << seen;
        EXPECT_NE(seen.find("The start-up folder /c/start was not loaded completely"), std::string::npos) << seen;
        std::filesystem::remove(folder / name);
    }
    for (const char* const name : {"sumtwice.kq", "hello.kq"})
        std::filesystem::copy_file(std::string(UNIT_FILES) + "/" + name, folder / name);
    const std::string seen = StartAndEnd();
    EXPECT_NE(seen.find("/c/start/sum.kq: there is no such file"), std::string::npos) << seen;
    EXPECT_NE(seen.find("No program of the start-up folder /c/start runs, because of sumtwice.kq: it cannot run: sumtwice.kq needs the unit sum.kq"), std::string::npos) << seen;
}
