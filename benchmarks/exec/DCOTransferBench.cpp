// Values of 8 bytes handed over between a unit's code and its panel, beside a locked copy; and indicators that nobody watches, beside
// the same when each write asks the front panels' component who does.
#include "exec/dataspace/DSHeader.h"
#include "exec/interfaces/IExecKQ.h"
#include "exec/panel/DCOTransfer.h"
#include "headless/interfaces/IRemotePanel.h"
#include <atomic>
#include <benchmark/benchmark.h>
#include <cstring>
#include <mutex>

namespace {

struct Space {
    Space()
    {
        header.fpElementCount = 1;
        header.fpElementTable = offsetof(Space, element);
        element.flatSize = 8;
        element.isFlat = element.isAtomic = 1;
        element.copyProcIdx = 4;  // of 8 bytes
        element.statusOffset = offsetof(Space, status);
        element.transferOffset = offsetof(Space, transfer);
    }

    DSHeader header{};
    FPDCOInfoTableEntry element{};
    FPDCOStatus status{};
    double transfer = 0;
};

void TransferValue(benchmark::State& state)
{
    Space space;
    double value = 1;
    for (auto _ : state) {
        (void)WriteFlatTransferData(&space.header, 0, &value, nullptr, nullptr);  // nothing can fail
        (void)ReadFlatTransferData(&space.header, 0, &value, nullptr, nullptr);
        benchmark::DoNotOptimize(value);
    }
}

void LockedCopy(benchmark::State& state)
{
    std::mutex mutex;
    double shared = 0, value = 1;
    for (auto _ : state) {
        {
            const std::lock_guard guard(mutex);
            std::memcpy(&shared, &value, 8);
        }
        const std::lock_guard guard(mutex);
        std::memcpy(&value, &shared, 8);
        benchmark::DoNotOptimize(value);
    }
}

struct CountedViewers : IExecKQ {
    bool KQHasRemoteClients(const Gexon*) override { return viewers.load(std::memory_order_relaxed); }
    std::atomic<int32_t> viewers = 0;
};
struct AskedViewers : IExecKQ {
    bool KQHasRemoteClients(const Gexon* unit) override
    {
        return Component<IRemotePanel>::Get().KQHasRemoteConnections(const_cast<Gexon*>(unit), nullptr, nullptr, nullptr, nullptr);
    }
};

template <class Units> void WriteIndicator(benchmark::State& state)
{
    Units units;
    Component<IExecKQ>::Provide(&units);
    Space space;
    double value = 1;
    for (auto _ : state) {
        value++;
        space.status.hasTransferData = 0;  // as if its last value had been fetched, so that a watcher would hear of this one
        (void)WriteDCOTransferData(&space.header, 0, &value, kTransferForced, nullptr, nullptr, 0);  // nothing can fail
    }
    Component<IExecKQ>::Provide(nullptr);
}

}  // namespace

BENCHMARK(WriteIndicator<CountedViewers>)->Name("indicator written, nobody watches/ours");
BENCHMARK(WriteIndicator<AskedViewers>)->Name("indicator written, nobody watches/peer");
BENCHMARK(TransferValue)->Name("value of 8 bytes to the panel and back/ours");
BENCHMARK(LockedCopy)->Name("value of 8 bytes to the panel and back/peer");
