// Elements through a queue, beside a deque with a mutex and a condition variable.
#include "exec/ClumpCode.h"
#include "gencode/CallbackModule.h"
#include "services/queues/MechFactory.h"
#include "services/queues/Queues.h"
#include "services/queues/QueuesAndNotifiersService.h"
#include "support/ClumpSpace.h"
#include "support/LoadedCode.h"
#include "support/Mailbox.h"
#include "support/RunningExec.h"
#include "support/TempRoot.h"
#include "types/core/DSTM.h"
#include "types/kinds/numbers/TDBasicNumeric.h"
#include <benchmark/benchmark.h>
#include <thread>

namespace {

const RTRoutine kRoutines[] = {AsRTRoutine(QueueEnqueue), AsRTRoutine(QueueDequeue)};

class QueueCallbacks : public gencode::CallbackModule_T<QueueCallbacks, 97, 2> {
public:
    using CallbackModule_T::CallbackModule_T;
    static constexpr const char* M_name = "QueueCallbacks";
};

CodeBlock ExchangeCode()
{
    static QueueCallbacks module(kRoutines);
    RegisterCallbackModule(&module);
    return CodeBlock::Load(CODE_BLOCKS "/exchange.code");
}

void Check(MgErr err)
{
    if (err)
        abort();
}

struct OurQueues {
    OurQueues()
    {
        Check(GetQueuesAndNotifiersService()->Init());
        Check(types.AddEntry({GetiL(), 0}));
    }
    ~OurQueues() { (void)GetQueuesAndNotifiersService()->Uninit(); }
    uint32_t New()
    {
        uint32_t queue;
        Check(QueueObtain(nullptr, nullptr, &types, 0, 1, nullptr, &queue, -1, nullptr));
        return queue;
    }
    DSTM types;
};

// One thread puts an element and takes it.

void PutAndTakeOurs(benchmark::State& state)
{
    TempRoot root;
    RunningExec exec;
    OurQueues queues;
    const uint32_t queue = queues.New();
    RelaunchData record;
    InitRelaunchData(&record, nullptr, 0, 0, QueueTimeoutRead, nullptr, 0, 0);
    int32_t value = 1;
    for (auto _ : state) {
        (void)QueueEnqueue(nullptr, queue, kAtBack, &value, -1, &record);
        (void)QueueDequeue(nullptr, queue, &value, -1, &record, 0);
    }
    UninitRelaunchData(&record);
}

void PutAndTakePeer(benchmark::State& state)
{
    Mailbox mailbox;
    for (auto _ : state) {
        mailbox.Put(1);
        benchmark::DoNotOptimize(mailbox.Take());
    }
}

// Two threads send each other an element. The clumps' systems have one thread each.

constexpr int kPasses = 2000;

struct Exchange {  // as the clumps know it
    volatile int left, ended;
    uint32_t there, back;
    int32_t sent, received;
    RelaunchData waits[2];
};

void PassOurs(benchmark::State& state)
{
    TempRoot root;
    LoadedCode code(ExchangeCode());
    Check(code.Patch());
    RunningExec exec("ParallelExecutions=1\n");
    Check(StartESystemThreads(2));
    Check(StartESystemThreads(7));
    ClumpSpace<Exchange, 2> space;
    {
        OurQueues queues;
        PrEQ* systems[kQEFirstClump + 1] = {};
        systems[kQEFirstClump - 1] = GetESystem(2);
        systems[kQEFirstClump] = GetESystem(7);
        space.header.elementSystems = systems;
        space.data.there = queues.New();
        space.data.back = queues.New();
        for (RelaunchData& record : space.data.waits)
            InitRelaunchData(&record, nullptr, 0, 0, QueueTimeoutRead, nullptr, 0, 0);
        space.clumps[1].resumePoint = code.Routine("Answer");
        EnQRunQ(&space.clumps[1]);
        while (state.KeepRunningBatch(kPasses)) {
            space.data.left = kPasses;
            space.clumps[0].resumePoint = code.Routine("Ask");
            EnQRunQ(&space.clumps[0]);
            while (space.data.left > 0)
                ThSleep(1);
        }
    }
    while (!space.data.ended)
        ThSleep(1);
    WaitForDataSpaceIdle(&space.header);
    for (RelaunchData& record : space.data.waits)
        UninitRelaunchData(&record);
}

void PassPeer(benchmark::State& state)
{
    Mailbox there, back;
    std::thread other([&] {
        while (const int value = there.Take())
            back.Put(value);
    });
    while (state.KeepRunningBatch(kPasses))
        for (int left = kPasses; left > 0; left -= 2) {
            there.Put(left);
            (void)back.Take();
        }
    there.Put(0);
    other.join();
}

}  // namespace

BENCHMARK(PutAndTakeOurs)->Name("put into a queue and take/ours");
BENCHMARK(PutAndTakePeer)->Name("put into a queue and take/peer");
BENCHMARK(PassOurs)->Name("through a queue from thread to thread/ours")->UseRealTime();
BENCHMARK(PassPeer)->Name("through a queue from thread to thread/peer")->UseRealTime();
