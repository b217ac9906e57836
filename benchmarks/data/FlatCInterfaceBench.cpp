// What external code asks by a flat record, beside the same question to a type that is held.
#include "data/flat/FlatCInterface.h"
#include "core/memory/MemoryManager.h"
#include "support/StartedTypes.h"
#include "types/flat/FlatWriter.h"
#include "types/kinds/containers/TDCluster.h"
#include "types/kinds/numbers/TDBasicNumeric.h"
#include <benchmark/benchmark.h>

// Times a size query and a copy of a record of two numbers, asked through a flattened type and
// through the TDR itself. Both sides build the same cluster type, and the struct has to match its
// layout, or the size check aborts the run.
struct Sample {
    int32_t first, second;
};

static void CopyByFlatType_ours(benchmark::State& state)
{
    const TDR type = TDRCluster(TDWCluster("sample") << GetiL() << GetiL());
    // Flattened once, so the loop times only what reads the flat form. The pointer belongs to this
    // function, which disposes of it after the last pass.
    int16_t* flat = TDIterReadWrite::FlattenTD(type);
    const Sample from = {1, 2};
    Sample to = {};
    for (auto _ : state) {
        if (DataSize(&flat) != sizeof from || CopyData(&flat, &from, &to))
            abort();
        benchmark::DoNotOptimize(to);
    }
    DSDisposePtr(flat);
}

static void CopyByFlatType_peer(benchmark::State& state)
{
    const TDR type = TDRCluster(TDWCluster("sample") << GetiL() << GetiL());
    const Sample from = {1, 2};
    Sample to = {};
    for (auto _ : state) {
        if (type.DataSize() != sizeof from || type.CopyData(&from, &to, nullptr, 0))
            abort();
        benchmark::DoNotOptimize(to);
    }
}
BENCHMARK(CopyByFlatType_ours)->Name("CopyByFlatType/ours");
BENCHMARK(CopyByFlatType_peer)->Name("CopyByFlatType/peer");
