/*
 * Checks what observers hear about the runs of an element, and how many of them the dispatcher
 * takes. The first test drives one clump through two runs on the calling thread and compares the
 * words that its listener gathered; the second starts and ends the dispatcher by itself and fills
 * it up. Both share the one dispatcher behind GetInstance, so each has to leave it without its own
 * listeners.
 */
#include "exec/systems/ExecObserver.h"
#include "exec/systems/ExecThreadLoop.h"
#include "support/ClumpSpace.h"
#include "support/DebugLines.h"
#include "support/RunningExec.h"
#include "support/SilentObserver.h"
#include <gmock/gmock.h>

namespace {

// Notes by a letter each event in the runs of one element.
struct Listener : SilentObserver {
    std::string heard;
    void Hear(const char* what) { heard += what; }

    void EnqueuedElement(QElement*) override { Hear("queued "); }
    // The token that PrepareToSuspendElement handed out has to come back here; another value
    // leaves a "?" in the text and fails the comparison.
    void SuspendElement(int32_t token) override { Hear(token == 5 ? "suspended " : "?"); }
    void PrepareToSuspendElement(QElement*, int32_t* token) override { *token = 5; }
    void SuspendExecutionAndSync(EContext*, QElement*) override { Hear("yields "); }
    using SilentObserver::ResumeExecution;
    void ResumeExecution(EContext*, QElement*) override { Hear("runs "); }
};

void* EndOfCode(QElement*) { return nullptr; }
// The returned address is where the next run starts. EndOfCode then returns null, which ends the
// element.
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
    ExecThreadLoop(GetCurrentECTX(), false);
    EXPECT_EQ(listener.heard, "queued runs yields queued suspended runs suspended ");

    ASSERT_EQ(dispatcher->DetachObserver(&listener), kNoErr);
    EnQRunQ(&space.clumps[0]);
    ExecThreadLoop(GetCurrentECTX(), false);
    EXPECT_EQ(listener.heard, "queued runs yields queued suspended runs suspended ");
}

TEST(ExecObservers, FourHaveRoom)
{
    ExecObserverDispatcher* dispatcher = ExecObserverDispatcher::GetInstance();
    Listener listeners[5];
    EXPECT_EQ(dispatcher->AttachObserver(&listeners[0]), kFailureErr);
    // The second round shows that Init works again after Uninit.
    for (int32_t start = 0; start < 2; start++) {
        ASSERT_EQ(dispatcher->Init(4), kNoErr);
        EXPECT_EQ(dispatcher->Init(4), kArgErr);
        for (int32_t i = 0; i < 4; i++)
            EXPECT_EQ(dispatcher->AttachObserver(&listeners[i]), kNoErr);
        EXPECT_EQ(dispatcher->AttachObserver(&listeners[4]), kMemErr);
        // The fifth listener never got in, so it can't be detached. It fits once listener 1 has
        // made room.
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
