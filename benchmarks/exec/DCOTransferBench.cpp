// Values of 8 bytes handed over between a unit's code and its panel, beside a locked copy; clusters, beside a copy that may leave half of
// one when memory is short; and indicators that nobody watches, beside the same when each write asks the front panels' component who does.
#include "components/IRemotePanel.h"
#include "exec/dataspace/DSHeader.h"
#include "exec/interfaces/IExecKQ.h"
#include "exec/panel/DCOTransfer.h"
#include "text/strings/LString.h"
#include "types/core/DSTM.h"
#include "types/kinds/containers/ArrayData.h"
#include "types/kinds/containers/TDCluster.h"
#include "types/kinds/numbers/TDBasicNumeric.h"
#include "types/kinds/texts/TDString.h"
#include <atomic>
#include <benchmark/benchmark.h>
#include <cstring>
#include <mutex>

namespace {

// A data space with a single panel element. The header holds offsets counted from its own address,
// so it has to stay the first member, and whatever the offsets lead to has to live in the same
// object.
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

// Each turn writes the value into the space and reads it back into the same variable, so one
// measured turn is two transfers.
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
            // The inner braces give the lock back before the second half takes it again. A
            // std::mutex must not be locked twice by one thread, and panel and code would each
            // take it on their own.
            const std::lock_guard guard(mutex);
            std::memcpy(&shared, &value, 8);
        }
        const std::lock_guard guard(mutex);
        std::memcpy(&value, &shared, 8);
        benchmark::DoNotOptimize(value);
    }
}

// A text and some numbers, of which every other value has more, and settings.
struct ClusterSpace : Space {
    struct Cluster {
        LStrHandle text;
        UHandle numbers;
        double settings[8];
    };
    // The base constructor has already described a flat number of 8 bytes; this one turns the same
    // element into a cluster that is found through the type map.
    ClusterSpace()
    {
        uint32_t entry = 0;
        (void)map.AddEntry(TypeMapEntry(type, 0), &entry);
        header.typeMap = &map;
        // The distance is measured on the object itself, because shown belongs to the derived
        // class and lies beyond what Space can name.
        element.transferOffset = int32_t(reinterpret_cast<uint8_t*>(&shown) - reinterpret_cast<uint8_t*>(&header));
        element.valueTmi = int32_t(entry);
        // The cluster holds handles, so it must not pass for flat data that can be copied as plain
        // bytes.
        element.isFlat = element.isAtomic = element.copyProcIdx = 0;
        // Value 0 gets 24 characters and 100 numbers, value 1 gets 20 and 90, so the sizes change
        // with every write that alternates between them.
        for (uint32_t i = 0; i < 2; i++) {
            (void)SetLStrHandleText(&values[i].text, "a text of 24 characters", int32_t(24 - i * 4));
            (void)Set1DArraySizeFromTDR(GetfD(), &values[i].numbers, 100 - i * 10);
        }
    }
    // The body runs while type is still alive, which it needs to find the handles inside each
    // value.
    ~ClusterSpace()
    {
        for (Cluster& value : values)
            (void)type.DeflateDatum(&value, true);
        (void)type.DeflateDatum(&shown, true);
    }
    // The elements must follow the members of Cluster in order and kind, since the type is what
    // tells the copying code where the handles lie. The number of settings is taken from the array
    // itself.
    static TDR Type()
    {
        TDWCluster cluster("");
        cluster << GetStringTD() << TDRArray(1, GetfD());
        for (size_t i = 0; i < std::size(Cluster{}.settings); i++)
            cluster << GetfD();
        return TDRCluster(cluster);
    }

    const TDR type = Type();
    DSTM map;
    Cluster values[2] = {}, shown = {};
};

// The values take turns, 0, 1, 0, 1, so a write never meets the sizes that the one before it left
// behind.
void WriteCluster(benchmark::State& state)
{
    ClusterSpace space;
    uint32_t i = 0;
    for (auto _ : state)
        (void)WriteDCOTransferData(&space.header, 0, &space.values[i++ % 2], kTransferForced, nullptr, nullptr, 0);  // there is memory
}

// Copies the same two values by the same type into shown, but straight and with the lock held for
// the whole copy.
void CopyCluster(benchmark::State& state)
{
    ClusterSpace space;
    std::mutex mutex;
    uint32_t i = 0;
    for (auto _ : state) {
        const std::lock_guard guard(mutex);
        (void)space.type.CopyData(&space.values[i++ % 2], &space.shown, nullptr, 0);
    }
}

// Answers from a counter in the object itself, which stays at 0 here, so a write learns at the
// cost of one load that nobody watches.
struct CountedViewers : IExecKQ {
    bool KQHasRemoteClients(const Gexon*) override { return viewers.load(std::memory_order_relaxed); }
    std::atomic<int32_t> viewers = 0;
};
// Passes every question on to the front panels' component. The cast is there because that
// interface takes a unit that is not const.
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
    // units lives on this stack frame, so it has to be withdrawn as the component before the
    // function returns.
    Component<IExecKQ>::Provide(nullptr);
}

}  // namespace

BENCHMARK(WriteIndicator<CountedViewers>)->Name("indicator written, nobody watches/ours");
BENCHMARK(WriteIndicator<AskedViewers>)->Name("indicator written, nobody watches/peer");
BENCHMARK(WriteCluster)->Name("cluster with a text and numbers written/ours");
BENCHMARK(CopyCluster)->Name("cluster with a text and numbers written/peer");
BENCHMARK(TransferValue)->Name("value of 8 bytes to the panel and back/ours");
BENCHMARK(LockedCopy)->Name("value of 8 bytes to the panel and back/peer");
