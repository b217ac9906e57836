/*
 * Lets a clump have a procedure run on the main thread, either at once or through a call that the
 * main loop takes later. A result of 0 from the post means that the clump goes on; otherwise it
 * waits until an occurrence resumes it, and exactly one of the two must happen. The fixture links
 * a clump to the current context and counts its resumptions, while MainLoop keeps the posted calls
 * until Run. Stops, lost memory and units that are gone are brought in between these steps.
 */
#include "exec/posted/ExecPostedProc.h"
#include "components/IJQMain.h"
#include "core/signals/Occurrence.h"
#include "exec/interfaces/IExecKQ.h"
#include "exec/systems/EContext.h"
#include "exec/systems/ExecQ.h"
#include "support/ClumpSpace.h"
#include "support/DebugLines.h"
#include "support/RunningExec.h"
#include "support/TestKQ.h"
#include <functional>

namespace {

// A main loop that keeps posted calls until Run.
struct MainLoop : IJQMain {
    MainLoop() { Component<IJQMain>::Provide(this); }
    ~MainLoop() { Component<IJQMain>::Provide(nullptr); }
    MgErr WPostUserProc(const PostedCall& call) override
    {
        // Runs before the call is stored or refused, so a test can stop the clump in the middle of
        // posting.
        if (meanwhile)
            meanwhile();
        if (err == kNoErr)
            posted.push_back(call);
        return err;
    }
    bool WIsAtRootLevel() override { return isAtRoot; }
    bool IgnoreDueToNestingFlags(uint32_t) override { return ignores; }
    void Run()
    {
        // The list is emptied first, so a call posted by one of these procedures waits for the
        // next Run. A call whose hold function returns nonzero is dropped without running.
        for (const PostedCall& call : std::exchange(posted, {}))
            if (!call.hold(call.args[0], nullptr, nullptr, nullptr))
                call.proc(call.args[0], nullptr, nullptr, nullptr);
    }
    std::vector<PostedCall> posted;
    MgErr err = kNoErr;
    std::function<void()> meanwhile;  // called while a call is being posted
    bool isAtRoot = true, ignores = false;
};

constexpr int32_t kWork = 1000, kLater = 1001, kUnknown = 1002;
int32_t gCalls;
// A result of 0 says that the work is done. The 55 of the next one says that it goes on in the
// background and will signal its end.
int32_t Work(void*) { return gCalls++, 0; }
int32_t Later(void*) { return gCalls++, 55; }

class ExecPostedProcTest : public testing::Test {
protected:
    ExecPostedProcTest()
    {
        gCalls = 0;
        InitEPPCache();
        EXPECT_EQ(RegisterExecPostedProc(kWork, Work), kNoErr);
        EXPECT_EQ(RegisterExecPostedProc(kLater, Later), kNoErr);
        m_pb.occurrence = AllocOccur();
        // Counts how often the clump would be resumed. More than one per wait would be an error.
        m_pb.resumption = AllocOccurHdlr(m_pb.occurrence, [](void* self) { static_cast<ExecPostedProcTest*>(self)->m_resumed++; }, this);
        m_pb.clump = &m_space.clumps[0];
        m_pb.clump->runner = m_runner;
        // Clump and context refer to each other, as they do while a clump runs. The destructor
        // undoes the context's side.
        m_runner->running = m_pb.clump;
    }
    ~ExecPostedProcTest() override
    {
        m_runner->running = nullptr;
        (void)DeallocOccurHdlr(m_pb.resumption);
        (void)DeallocOccur(m_pb.occurrence);
        UninitEPPCache();
    }
    int32_t Resumed()
    {
        // A fired occurrence only counts once it is processed, so the tests ask through this
        // method and don't read the counter directly.
        ProcessOccurrences(m_runner->occurrenceGroup);
        return m_resumed;
    }

    RunningExec m_exec;
    MainLoop m_main;
    // Taken after m_exec is set up, so the order of these members matters.
    EContext* const m_runner = GetCurrentECTX();
    ClumpSpace<int, 1> m_space{kUISystem};
    ExecPostedProcPB m_pb{};
    int32_t m_resumed = 0;
};

}  // namespace

TEST_F(ExecPostedProcTest, RunsAtOnceOnTheMainThread)
{
    EXPECT_EQ(ExecPostedProcRecPost(nullptr, &m_pb, kWork, 0), 0);
    EXPECT_EQ(gCalls, 1);
    EXPECT_TRUE(m_main.posted.empty());
    // The procedure's own result is passed on. The clump now waits, and nothing resumes it before
    // the record is signalled.
    EXPECT_EQ(ExecPostedProcRecPost(nullptr, &m_pb, kLater, 0), 55);
    EXPECT_EQ(Resumed(), 0);
    ExecPostedProcRec::Signal(m_pb.record);  // the background work signals its end in this way
    ExecPostedProcRec::Dispose(m_pb.record);
    EXPECT_EQ(Resumed(), 1);
}

TEST_F(ExecPostedProcTest, WaitsForTheEventLoop)
{
    // Each case has one reason against running at once. The top bit of the loop kind asks for
    // posting; the bits below it name the loop.
    struct { const char* name; uint32_t loopKind; bool ignores, isAtRoot; int32_t system; } const cases[] = {
        {"asked to", 0x80000000, false, true, 0}, {"nested loop", 0, true, true, 0}, {"not at the root", 1, false, false, 0},
        {"other system", 0, false, true, 2},
    };
    int32_t turns = 0;
    for (const auto& c : cases) {
        m_main.ignores = c.ignores;
        m_main.isAtRoot = c.isAtRoot;
        m_runner->index = c.system;
        EXPECT_EQ(ExecPostedProcRecPost(nullptr, &m_pb, kWork, c.loopKind), 1) << c.name;
        // The context gets its old index back before occurrences are processed.
        m_runner->index = 0;
        ASSERT_EQ(m_main.posted.size(), 1u) << c.name;
        const bool isForRoot = c.loopKind == 1;  // any loop may take it, and asks first whether it can do the outermost one's work
        // Kind 1 is posted as 0. For the others only the top bit is removed, so 0x80000000 becomes
        // 0 as well.
        EXPECT_EQ(m_main.posted[0].loopKind, isForRoot ? 0 : int32_t(c.loopKind & 0x7FFFFFFF)) << c.name;
        EXPECT_EQ(gCalls, turns) << c.name;
        m_main.Run();
        // The counters aren't reset between the cases, so each turn must add exactly one call and
        // one resumption.
        EXPECT_EQ(gCalls, ++turns) << c.name;
        EXPECT_EQ(Resumed(), turns) << c.name;
    }
}

TEST_F(ExecPostedProcTest, LetsTheClumpGoOnWhenNothingCanRun)
{
    DebugLines reports;
    EXPECT_EQ(ExecPostedProcRecPost(nullptr, &m_pb, kUnknown, 0), 0);
    m_main.err = kMemErr;
    // A result of 0 lets the clump go on although nothing was posted. So it must not be resumed in
    // addition, which the last line checks.
    EXPECT_EQ(ExecPostedProcRecPost(nullptr, &m_pb, kWork, 0x80000000), 0);
    EXPECT_EQ(RegisterExecPostedProc(kUnknown, nullptr), kArgErr);
    EXPECT_EQ(reports.Take(), (std::vector<DebugLine>{
        {kDWarn, "GetExecPostedProcFromSelector : Unabled to map whichProc (1002) to ExecPostedProc"},
        {kDWarn, "a posted procedure doesn't run: no memory"},
        {kDWarnInternal, "RegisterExecPostedProc : fnPtr should not be NULL"}}));
    EXPECT_EQ(gCalls, 0);
    EXPECT_EQ(Resumed(), 0);
}

TEST_F(ExecPostedProcTest, SaysSoWhenItRunsOutOfMemoryItself)
{
    const DebugLines reports;
    // The third argument of the registration is called when the procedure can't do its work. It
    // puts an error into the clump's block, and the comma makes it return 0.
    const ExecPostedProc refuse = [](void* block) { return static_cast<ExecPostedProcPB*>(block)->ofProcedures[2] = kMemErr, 0; };
    EXPECT_EQ(RegisterExecPostedProc(kWork, [](void*) -> int32_t { throw std::bad_alloc(); }, refuse), kNoErr);
    EXPECT_EQ(ExecPostedProcRecPost(nullptr, &m_pb, kWork, 0), 0);
    // Clears the error, so that the check after the posted call can't be met by the old one.
    EXPECT_EQ(std::exchange(m_pb.ofProcedures[2], 0), uint32_t(kMemErr));
    EXPECT_EQ(ExecPostedProcRecPost(nullptr, &m_pb, kWork, 0x80000000), 1);
    m_main.Run();
    // This time the memory runs out while the clump is already waiting. It needs both the error in
    // its block and the resumption, or it would wait forever.
    EXPECT_EQ(m_pb.ofProcedures[2], uint32_t(kMemErr));
    EXPECT_EQ(Resumed(), 1);
}

// Without a waiter (there was no memory for one), the end of a background procedure couldn't wake the clump. So it isn't started.
TEST_F(ExecPostedProcTest, DoesNotBeginWhatItCouldNotWaitFor)
{
    const DebugLines reports;
    const ExecPostedProc refuse = [](void* block) { return static_cast<ExecPostedProcPB*>(block)->ofProcedures[2] = kMemErr, 0; };
    EXPECT_EQ(RegisterExecPostedProc(kLater, Later, refuse), kNoErr);
    const uint32_t resumption = std::exchange(m_pb.resumption, 0);
    // The first kind would run the procedure at once, and the second would post it. Both have to
    // be refused before Later is called.
    for (const uint32_t loopKind : {0u, 0x80000000u}) {
        m_pb.ofProcedures[2] = 0;
        EXPECT_EQ(ExecPostedProcRecPost(nullptr, &m_pb, kLater, loopKind), 0);
        EXPECT_EQ(m_pb.ofProcedures[2], uint32_t(kMemErr));
    }
    EXPECT_EQ(gCalls, 0);
    // Put back for the destructor, which deallocates it.
    m_pb.resumption = resumption;
}

// The stop fires the occurrence before the record is ready to wait for it.
TEST_F(ExecPostedProcTest, GoesOnWhenItIsStoppedWhileItsProcedureBegins)
{
    // Acts as a stop that comes while the procedure is still starting its background work, and
    // then returns 55 as if the work had begun.
    EXPECT_EQ(RegisterExecPostedProc(kLater, [](void* block) {
        const ExecPostedProcPB& pb = *static_cast<ExecPostedProcPB*>(block);
        pb.clump->isBeingStopped = 1;
        return (void)FireOccurHdlr(pb.resumption), 55;
    }), kNoErr);
    EXPECT_EQ(ExecPostedProcRecPost(nullptr, &m_pb, kLater, 0), 55);
    // The early firing must not get lost: the clump waits because of the 55, and nobody signals
    // this record.
    EXPECT_EQ(Resumed(), 1);
    m_pb.clump->isBeingStopped = 0;
    ExecPostedProcRec::Dispose(m_pb.record);
}

// If the call can't be posted, the clump gets an error in its block. Otherwise it would take the block's old contents for the answer.
TEST_F(ExecPostedProcTest, SaysSoWhenThereIsNoMemoryToAsk)
{
    const DebugLines reports;
    EXPECT_EQ(RegisterExecPostedProc(kWork, Work, [](void* block) { return static_cast<ExecPostedProcPB*>(block)->ofProcedures[2] = kMemErr, 0; }), kNoErr);
    m_main.err = kMemErr;
    EXPECT_EQ(ExecPostedProcRecPost(nullptr, &m_pb, kWork, 0x80000000), 0);
    EXPECT_EQ(m_pb.ofProcedures[2], uint32_t(kMemErr));
    EXPECT_EQ(gCalls, 0);
}

TEST_F(ExecPostedProcTest, ForgetsWhatAnEarlierRunAsked)
{
    TestKQ unit;
    DSHeader* const header = unit.MakeReady();
    // The number of calls adds up over the cases: only the first one runs, so it stays at 1.
    // Another counter means that the unit has been called again since the post.
    const struct { const char* name; bool isGone; uint32_t counter; int32_t calls; } cases[] = {
        {"the same run", false, 0, 1}, {"another run", false, 1, 1}, {"the unit is gone", true, 0, 1},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(ExecPostedProcRecPost(header, &m_pb, kWork, 0x80000000), 1) << c.name;
        header->callCounter += c.counter;
        // The flag is set back after Run, so the unit counts as gone only while the posted call is
        // checked.
        unit.isWatched = !c.isGone;
        m_main.Run();
        unit.isWatched = true;
        // A dropped call doesn't resume the clump, so the waiter is cancelled below before the
        // next case uses it.
        EXPECT_EQ(gCalls, c.calls) << c.name;
        (void)CancelOnOccur(m_pb.resumption);
    }
}

// A clump that is being stopped can't post a call: its parameters could be gone before the main thread reads them.
TEST_F(ExecPostedProcTest, IsNothingForAClumpThatIsBeingStopped)
{
    TestKQ unit;
    m_pb.clump->isBeingStopped = 1;
    // With 0 the clump doesn't wait, and the empty list shows that nothing is left to read its
    // parameters later.
    EXPECT_EQ(ExecPostedProcRecPost(unit.MakeReady(), &m_pb, kWork, 0x80000000), 0);
    EXPECT_TRUE(m_main.posted.empty());
    m_pb.clump->isBeingStopped = 0;
}

// The clump must go on only once, though both the posting thread and another one that processes the occurrence could resume it.
TEST_F(ExecPostedProcTest, GoesOnOnceWhenItIsStoppedMeanwhile)
{
    const struct { const char* name; MgErr err; } cases[] = {{"asked", kNoErr}, {"no memory to ask", kMemErr}};
    for (const auto& c : cases) {
        m_resumed = 0;
        m_main.err = c.err;
        // Stops the clump and processes its occurrence before the post has returned, which is the
        // moment when both sides could resume it.
        m_main.meanwhile = [this] {
            m_pb.clump->isBeingStopped = 1;
            (void)FireOccurHdlr(m_pb.resumption);
            ProcessOccurrences(m_runner->occurrenceGroup);  // another thread of the system does this
        };
        const bool waits = ExecPostedProcRecPost(nullptr, &m_pb, kWork, 0x80000000);
        // Either the occurrence has resumed the clump and the post says to wait (1 + 0), or the
        // post lets it go on itself (0 + 1). A sum of 2 would resume it twice, and 0 would leave
        // it waiting.
        EXPECT_EQ(Resumed() + !waits, 1) << c.name;
        m_pb.clump->isBeingStopped = 0;
        // Takes out the call that the first case has posted, so it doesn't stay for the second.
        m_main.Run();
    }
}

TEST_F(ExecPostedProcTest, NeedsNoMoreRecordsThanItHas)
{
    // All 40 calls are open at the same time, because Run comes only after the loop. None may be
    // refused or lost.
    for (int32_t i = 0; i < 40; i++)
        EXPECT_EQ(ExecPostedProcRecPost(nullptr, &m_pb, kWork, 0x80000000), 1);
    m_main.Run();
    EXPECT_EQ(gCalls, 40);
}
