// Programs write and read streaming data files, in the whole engine. The test's thread is the main loop.
#include "components/SlowCalls.h"
#include "core/threads/ThThread.h"
#include "engine/support/RunningEngine.h"
#include "platform/Modules.h"
#include "services/vantrel/FileRefs.h"
#include "support/Each.h"
#include "support/FailingPrograms.h"
#include "support/TimeLimit.h"
#include "support/VantrelCalls.h"
#include <atomic>

namespace {

// Runs programs that write and read data files through a module copied into the engine's system
// folder, and checks when files are opened and closed and when the module is unloaded. The writer
// "measures.kq" has to run before the reader "reviews.kq" can find anything. Closing may go on
// after a program has ended, so tests wait for the module's unloading before they count or go on.
// VantrelCalls::before is a hook shared by the process: a test that sets it resets it before its
// end.
class DataFilesRun : public RunningEngine {
protected:
    void SetUp() override
    {
        RunningEngine::SetUp();
        std::filesystem::create_directories(RootFolder() + "/c/fq-rt/system");
        // The module is looked for when a program first needs it, so it can be copied after the
        // engine has started.
        std::filesystem::copy_file(TEST_MODULES "/vantrel.out", RootFolder() + "/c/fq-rt/system/vantrel.out",
                                   std::filesystem::copy_options::overwrite_existing);
    }
    static bool IsModuleLoaded() { return moduleFindByName("vantrel.out"); }
};

enum WriterTerminal : int32_t { kPlace, kRawPlace, kWriteFailed };
// These numbers are positions of terminals in the unit and must follow its order. The names start
// at 1, as the tests don't use the first terminal.
enum ReaderTerminal : int32_t { kReadFailed = 1, kGroups };

// Another thread closes such files, as a slow disk would block the main loop.
TEST_F(DataFilesRun, KeepWhatAProgramLeavesOpen)
{
    // The hook has no captures and runs on other threads, too, hence static and atomic. Static
    // values also outlive the test, so they are set to zero for a repeated run.
    static std::atomic<int32_t> closed, closedByMainLoop;
    closed = closedByMainLoop = 0;
    VantrelCalls::before = [](const std::string& routine) {
        closed += routine == "VntFileClose";
        closedByMainLoop += routine == "VntFileClose" && ThIsStartUpThread();
    };
    Gexon* const writer = Load("measures.kq");
    RunToEnd(writer);
    EXPECT_EQ(Get(writer, kWriteFailed), 0) << Lines();
    // Files that the program left open are closed after its end. The counts are final and the hook
    // can go once the module is unloaded.
    RunUntil([] { return !IsModuleLoaded(); });
    VantrelCalls::before = nullptr;
    EXPECT_GT(closed, 0);
    EXPECT_EQ(closedByMainLoop, 0);

    Gexon* const reader = Load("reviews.kq");
    RunToEnd(reader);
    EXPECT_EQ(Get(reader, kReadFailed), 0) << Lines();
    EXPECT_EQ(Get(reader, kGroups), 2);
    // Unlike after the writer, there is no wait here: the module must already be gone when the
    // reader's run is over.
    EXPECT_FALSE(IsModuleLoaded());
    RemoveUnit(writer);
    RemoveUnit(reader);
}

TEST_F(DataFilesRun, AreReadByTheProgramThatStillWritesThem)
{
    enum { kSurveyFailed, kSurveyGroups };
    Place("measures.kq");
    Place("reviews.kq");
    Gexon* const program = Load("surveys.kq");
    RunToEnd(program);
    EXPECT_EQ(Get(program, kSurveyFailed), 0) << Lines();
    EXPECT_EQ(Get(program, kSurveyGroups), 2);
    RemoveUnit(program);
}

// A run waits until the former run's files are closed, but not until the module is unloaded, as another program may keep that for long.
TEST_F(DataFilesRun, AreOpenedWhenTheRunBeforeHasLetGoOfThem)
{
    // Collects the slow calls instead of making them, so the first run's files stay open until the
    // test closes them.
    struct : ISlowCalls {
        void Make(const std::function<void()>& call) override { calls.push_back(call); }
        std::vector<std::function<void()>> calls;
    } late;
    static std::atomic<int32_t> opened;
    Gexon* const writer = Load("measures.kq");
    ISlowCalls* const usual = &Component<ISlowCalls>::Get();
    Component<ISlowCalls>::Provide(&late);
    RunToEnd(writer);
    // Without a call that was put off, the rest of the test would show nothing.
    ASSERT_FALSE(late.calls.empty());
    opened = 0;
    VantrelCalls::before = [](const std::string& routine) { opened += routine == "VntFileOpenExA"; };
    ASSERT_EQ(ContextRunKQ(writer, 0, 0, 0), kNoErr);
    // Gives the second run at least 50 ms in which it could open a file too early. The main loop
    // doesn't turn meanwhile.
    for (int32_t ms = 0; ms < 50; ms++)
        ThSleep(1);
    EXPECT_EQ(opened, 0);
    // The usual component must be back before the collected calls are made. Otherwise a close from
    // the second run could be added to the list while the loop walks through it.
    Component<ISlowCalls>::Provide(usual);
    for (const auto& close : late.calls)
        close();
    RunUntil([=] { return !IsActive(writer); });
    VantrelCalls::before = nullptr;
    EXPECT_EQ(Get(writer, kWriteFailed), 0) << Lines();
    RemoveUnit(writer);
}

// Whichever allocation of a program fails, the program reports an error, and the next runs write and read everything.
TEST_F(DataFilesRun, AreWholeAfterRunsWithoutMemory)
{
    const TimeLimit limit(600);
    Gexon *const writer = Load("measures.kq"), *const reader = Load("reviews.kq");
    const auto run = [](Gexon* unit) {
        RunToEnd(unit);
        RunUntil([] { return !IsModuleLoaded(); });
    };
    // Removes both files first, so that what is read afterwards comes from this run and not from
    // an earlier one.
    const auto writeAnew = [=] {
        for (const char* const file : {"/c/run.vnt", "/c/raw.vnt"})
            std::filesystem::remove(RootFolder() + file);
        run(writer);
    };
    writeAnew();
    for (Gexon* const unit : {reader, writer}) {
        bool wasHit = true;
        // Moves the failure further back by kEach in each round. The loop ends with the first
        // round that the failure no longer reaches, or as soon as a check has failed.
        for (int32_t after = 0; wasHit && !HasFailure(); after += kEach) {
            {
                // The failure lasts as long as this object, so the runs after the block have their
                // memory again. Whether it struck is asked while the object still lives.
                const FailingPrograms noMemory(after);
                unit == writer ? writeAnew() : run(reader);
                wasHit = FailingPrograms::HaveFailed();
            }
            // A failed writer may have left incomplete files, so they are written again before the
            // reader checks them. A failed reader needs no such repair.
            if (unit == writer) {
                writeAnew();
                EXPECT_EQ(Get(writer, kWriteFailed), 0) << after << ": " << Lines();
            }
            run(reader);
            EXPECT_EQ(Get(reader, kReadFailed), 0) << after << ": " << Lines();
            EXPECT_EQ(Get(reader, kGroups), 2);
        }
    }
    RemoveUnit(writer);
    RemoveUnit(reader);
}

TEST_F(DataFilesRun, TellThatTheModuleLacks)
{
    std::filesystem::remove(RootFolder() + "/c/fq-rt/system/vantrel.out");
    Gexon* const writer = Load("measures.kq");
    RunToEnd(writer);
    // The program has to end with an error of its own, whichever that is.
    EXPECT_NE(Get(writer, kWriteFailed), 0);
    RemoveUnit(writer);
}

}  // namespace
