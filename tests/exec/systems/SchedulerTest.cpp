#include "exec/systems/ExecThreadLoop.h"
#include "gencode/CallbackModule.h"
#include "support/ClumpSpace.h"
#include "support/LoadedCode.h"
#include "support/RunningExec.h"

namespace {

const RTRoutine kRoutines[] = {AsRTRoutine(CondSchedClmp)};

class SchedulerCallbacks : public gencode::CallbackModule_T<SchedulerCallbacks, 98, 1> {
public:
    using CallbackModule_T::CallbackModule_T;
    static constexpr const char* M_name = "SchedulerCallbacks";
};

CodeBlock SchedulingCode()
{
    static SchedulerCallbacks module(kRoutines);
    RegisterCallbackModule(&module);
    return CodeBlock::Load(CODE_BLOCKS "/scheduling.code");
}

struct Data { volatile int steps, ended; volatile int order[8]; };

class Scheduler : public testing::Test {
protected:
    Scheduler() : m_code(SchedulingCode()) { EXPECT_EQ(m_code.Patch(), 0); }

    template <class Space> void Set(Space& space, int32_t clump, const char* routine) { space.clumps[clump].resumePoint = m_code.Routine(routine); }

    LoadedCode m_code;
    RunningExec m_exec;
};

template <class Done> void WaitUntil(Done done)
{
    while (!done())
        ThSleep(1);
}

}  // namespace

TEST_F(Scheduler, ResumesAClumpWhereItAskedToBe)
{
    ClumpSpace<Data, 1> space;
    Set(space, 0, "ThreeSteps");
    ASSERT_EQ(StartESystemThreads(2), kNoErr);
    EnQRunQ(&space.clumps[0]);
    WaitUntil([&] { return space.data.ended; });
    EXPECT_EQ(space.data.steps, 3);
    WaitForDataSpaceIdle(&space.header);
    EXPECT_EQ(space.clumps[0].context->index, 2);
}
