// Requests of running units to show something on their panels, from several threads while the main loop works them off, beside a
// locked std::deque.
#include "context/ContextTesting.h"
#include "exec/panel/PanelData.h"
#include "panels/updates/FrontPanelExec.h"
#include "panels/updates/UpdateQueue.h"
#include "types/kinds/TestDatum.h"
#include "units/KQDataSpace.h"
#include "units/KQFactory.h"
#include <benchmark/benchmark.h>
#include <deque>

namespace {

constexpr int32_t kTurn = 1024;  // requests of the first thread, after which it works off all

struct Loop : TestMain {
    MgErr PostUserEvent(CodeEvent, const uint32_t (&)[8], int32_t) override { return kNoErr; }
};

class ServedUnit : public ContextTest {
public:
    ServedUnit() : m_context(Open("Panels"))
    {
        Component<IJQMain>::Provide(&m_loop);
        Component<IFrontPanelExec>::Provide(GetFrontPanelExec());
        unit.reset(CreateKQOfKind(kStandardKQ, LinkIdentity::LinkIdentityOrEmptyPath(QualifiedName("Unit"), m_context, nullptr), nullptr));
        if (InitMinimalDataSpace(unit.get()) || EnsureUpdateQueue(Header()))
            std::abort();
    }
    ~ServedUnit() override
    {
        DisposeUpdateQueue(std::exchange(Header()->updateQueue, nullptr));
        DataSpaceDispose(std::exchange(unit->m_execution.dataBlock, nullptr));
        unit.reset();
        CloseJQContextObj(&m_context);
        Component<IFrontPanelExec>::Provide(nullptr);
        Component<IJQMain>::Provide(&m_main);
    }
    void TestBody() override {}
    DSHeader* Header() const { return unit->m_execution.dataBlock->Header(); }

    std::unique_ptr<Gexon> unit;

private:
    AlignedTypes m_types;
    Loop m_loop;
    JQContext* m_context;
};

void Ours(benchmark::State& state)
{
    static std::unique_ptr<ServedUnit> served;
    if (state.thread_index() == 0)
        served = std::make_unique<ServedUnit>();
    int32_t count = 0;
    for (auto _ : state) {
        (void)QueueUpdate(served->Header(), 0, 0, kUQFeedlinkGoOn);
        if (state.thread_index() == 0 && ++count % kTurn == 0)
            ProcessUpdateQueue(served->unit->m_execution.dataBlock, served->unit.get(), true);
    }
    if (state.thread_index() == 0)
        served.reset();
}

void Peer(benchmark::State& state)
{
    struct Request {
        const void* dataSpace;
        int32_t element, queueElement, kind;
    };
    static std::mutex lock;
    static std::deque<Request> requests;
    int32_t count = 0;
    for (auto _ : state) {
        {
            const std::lock_guard held(lock);
            requests.push_back({&state, 0, 0, kUQFeedlinkGoOn});
        }
        if (state.thread_index() == 0 && ++count % kTurn == 0) {
            std::deque<Request> taken;
            {
                const std::lock_guard held(lock);
                taken.swap(requests);
            }
            for (const Request& request : taken)
                benchmark::DoNotOptimize(int32_t(request.kind));
        }
    }
}

}  // namespace

BENCHMARK(Ours)->Name("QueueUpdate/ours")->Threads(1)->Threads(4)->UseRealTime();
BENCHMARK(Peer)->Name("QueueUpdate/peer")->Threads(1)->Threads(4)->UseRealTime();
