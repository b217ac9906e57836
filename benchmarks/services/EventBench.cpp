// User events, beside the signals of Boost with receivers that keep what they get.
#include "components/IAppServerExec.h"
#include "exec/ClumpCode.h"
#include "services/events/EventRegistrations.h"
#include "services/events/EventService.h"
#include "services/events/UserEvents.h"
#include "support/RunningExec.h"
#include "support/TempRoot.h"
#include "types/catalogue/BuiltInTDs.h"
#include "types/kinds/numbers/TDBasicNumeric.h"
#include "types/kinds/numbers/TDVoid.h"
#include <benchmark/benchmark.h>
#include <boost/signals2.hpp>
#include <deque>
#include <memory>
#include <mutex>

namespace {

void Check(MgErr err)
{
    if (err)
        abort();
}

struct OurEvents {
    OurEvents()
    {
        Component<IAppServerExec>::Provide(&server);
        Check(GetEventService()->Init());
        for (const TDR& type : {GetVoidTD(), GetiL(), GetUserEventRefTD()})
            Check(types.AddEntry({type, 0}));
        event = UserEventCreate(&types, 1);
    }
    ~OurEvents()
    {
        (void)GetEventService()->Uninit();
        Component<IAppServerExec>::Provide(nullptr);
    }
    uint32_t NewReceiver()
    {
        uint32_t refnum = 0;
        const DynEventRegHandle info = DynEventAllocRegInfo(1, 0, &refnum);
        (*info)->Entries()[0] = {.eventCode = kValueEvent, .eventSource = kUserEvents, .map = &types, .refType = 2, .refs = &event};
        Check(DynEventRegister(nullptr, refnum, info, 1, 0));
        return (*info)->queue;
    }

    IAppServerExec server;
    DSTM types;
    uint32_t event;
};

void SendOurs(benchmark::State& state)
{
    TempRoot root;
    RunningExec exec;
    OurEvents events;
    std::vector<uint32_t> queues;
    for (int i = 0; i < state.range(0); i++)
        queues.push_back(events.NewReceiver());
    const int32_t value = 5;
    uint32_t ref;
    for (auto _ : state) {
        (void)UserEventPost(nullptr, events.event, &events.types, 1, &value, nullptr);
        for (const uint32_t queue : queues) {
            benchmark::DoNotOptimize(gEventOracle.GetEventData(queue, &ref));
            gEventOracle.DecrementHandlers(queue);
        }
    }
}

struct Receiver {
    void operator()(const std::shared_ptr<int>& value)
    {
        const std::lock_guard lock(mutex);
        values.push_back(value);
    }
    std::shared_ptr<int> Take()
    {
        const std::lock_guard lock(mutex);
        std::shared_ptr<int> value = std::move(values.front());
        values.pop_front();
        return value;
    }
    std::mutex mutex;
    std::deque<std::shared_ptr<int>> values;
};

void SendPeer(benchmark::State& state)
{
    boost::signals2::signal<void(const std::shared_ptr<int>&)> signal;
    std::deque<Receiver> receivers(uint32_t(state.range(0)));
    for (Receiver& each : receivers)
        signal.connect(std::ref(each));
    for (auto _ : state) {
        if (!signal.empty())
            signal(std::make_shared<int>(5));
        for (Receiver& each : receivers)
            benchmark::DoNotOptimize(each.Take());
    }
}

}  // namespace

BENCHMARK(SendOurs)->Name("send an event to so many/ours")->Arg(0)->Arg(1)->Arg(20);
BENCHMARK(SendPeer)->Name("send an event to so many/peer")->Arg(0)->Arg(1)->Arg(20);
