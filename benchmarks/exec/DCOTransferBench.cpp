// A value of 8 bytes handed over between a unit's code and its panel, beside a locked copy.
#include "exec/dataspace/DSHeader.h"
#include "exec/panel/DCOTransfer.h"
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

}  // namespace

BENCHMARK(TransferValue)->Name("value of 8 bytes to the panel and back/ours");
BENCHMARK(LockedCopy)->Name("value of 8 bytes to the panel and back/peer");
