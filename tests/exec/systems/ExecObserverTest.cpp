#include "exec/systems/ExecObserver.h"
#include "exec/systems/ExecThreadLoop.h"
#include "support/ClumpSpace.h"
#include "support/DebugLines.h"
#include "support/RunningExec.h"
#include <gmock/gmock.h>

namespace {

// Notes by letters what it hears of the runs of one element.
struct Listener : IExecutionObserver {
    std::string heard;
    void Hear(const char* what) { heard += what; }

    void SubKQEntrance(EContext*, QElement*, QElement*, int32_t) override {}
    void SubKQEntranceFromExit(EContext*, KQEntryRec*, QElement*, QElement*, QElement*) override {}
    void EnqueuedElement(QElement*) override { Hear("queued "); }
    void SuspendElement(int32_t token) override { Hear(token == 5 ? "suspended " : "?"); }
    void PrepareToSuspendElement(QElement*, int32_t* token) override { *token = 5; }
    void SuspendExecution(QElement*) override {}
    void SuspendExecution(EContext*, QElement*) override {}
    void SuspendExecutionAndSync(EContext*, QElement*) override { Hear("yields "); }
    void ResumeExecution(QElement*) override {}
    void ResumeExecution(EContext*, QElement*) override { Hear("runs "); }
    void KQExit(EContext*, QElement*, KQEntryRec*, DSHeader*) override {}
    void SyncronizeState(SyncronizeExtent, EContext*, QElement*) override {}
    void NormalKQInit(DSHeader*) override {}
    void NormalKQDispose(DSHeader*) override {}
    void ErrorIO(DSHeader*, int32_t, int32_t) override {}
    void TraceGo(QElement*, DSHeader*) override {}
    void TraceFinish(QElement*, DSHeader*) override {}
    void CallChainIDUpdate(EContext*, QElement*, DSHeader*, int32_t) override {}
    void StartGlobalAccess(QElement*, GlobProfRec*) override {}
    void StopGlobalAccess(QElement*, GlobProfRec*) override {}
    void StartGlobalAccessWithData(QElement*, GlobProfRec*, DSHeader*, const uint8_t*, FPDCOInfoTableEntry*) override {}
    void TurnOffProfiling(EContext*) override {}
    void SuspendProfiling(QElement*) override {}
    void ResumeProfiling(QElement*) override {}
};

void* EndOfCode(QElement*) { return nullptr; }
void* CodeThatYieldsOnce(QElement*) { return reinterpret_cast<void*>(EndOfCode); }

}  // namespace

TEST(ExecObservers, HearOfEachRunWhileTheyAreAttached)
{
    RunningExec exec;
    ExecObserverDispatcher* dispatcher = ExecObserverDispatcher::GetInstance();
    Listener listener;
    ASSERT_EQ(dispatcher->AttachObserver(&listener), kNoErr);
    ClumpSpace<int, 1> space(kUISystem);
    space.clumps[0].resumePoint = reinterpret_cast<void*>(CodeThatYieldsOnce);
    EnQRunQ(&space.clumps[0]);
    ExecThreadLoop(GetCurrentECTX(), 0);
    EXPECT_EQ(listener.heard, "queued runs yields queued suspended runs suspended ");

    ASSERT_EQ(dispatcher->DetachObserver(&listener), kNoErr);
    EnQRunQ(&space.clumps[0]);
    ExecThreadLoop(GetCurrentECTX(), 0);
    EXPECT_EQ(listener.heard, "queued runs yields queued suspended runs suspended ");
}

TEST(ExecObservers, FourHaveRoom)
{
    ExecObserverDispatcher* dispatcher = ExecObserverDispatcher::GetInstance();
    Listener listeners[5];
    EXPECT_EQ(dispatcher->AttachObserver(&listeners[0]), kFailureErr);
    for (int32_t start = 0; start < 2; start++) {
        ASSERT_EQ(dispatcher->Init(4), kNoErr);
        EXPECT_EQ(dispatcher->Init(4), kArgErr);
        for (int32_t i = 0; i < 4; i++)
            EXPECT_EQ(dispatcher->AttachObserver(&listeners[i]), kNoErr);
        EXPECT_EQ(dispatcher->AttachObserver(&listeners[4]), kMemErr);
        EXPECT_EQ(dispatcher->DetachObserver(&listeners[4]), kArgErr);
        EXPECT_EQ(dispatcher->DetachObserver(&listeners[1]), kNoErr);
        EXPECT_EQ(dispatcher->AttachObserver(&listeners[4]), kNoErr);
        dispatcher->Uninit();
        EXPECT_FALSE(ExecObserverDispatcher::HasObservers());
    }
    DebugLines lines;
    EXPECT_EQ(dispatcher->AttachObserver(nullptr), kArgErr);
    EXPECT_EQ(lines.Take(), (std::vector{DebugLine{kDWarnInternal, "Adding a Null ExecutionObserver is incorrect."}}));
}
