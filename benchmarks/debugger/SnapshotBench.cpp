// The costs of 1,000 units as a development host gets them, beside a copy of the same records.
#include "debugger/profiler/ProfileSnapshot.h"
#include "text/streams/BinDataWriter.h"
#include <benchmark/benchmark.h>
#include <cstring>

static constexpr int kUnits = 1000;

static void Write(benchmark::State& state)
{
    ProfileSnapshot snapshot;
    snapshot.rows.resize(kUnits);
    for (ProfSnapshotRow& row : snapshot.rows) {
        row.name = row.displayName = "Pump.kq";
        row.parts.resize(1);
        // The unit calls another one, and that one calls nobody.
        for (ProfRec* figures : {&row.figures, &row.parts[0].figures}) {
            figures->runs = 3;
            for (const int time : {ProfRec::kElements, ProfRec::kOwn, ProfRec::kTotal})
                figures->times[time] = {1, 500};
            figures->times[ProfRec::kShortest] = {0, 400};
            figures->times[ProfRec::kLongest] = {1, 50};
        }
        row.figures.times[ProfRec::kCallees] = {1, 500};
        row.figures.times[ProfRec::kTotal] = {2, 1000};
    }
    std::vector<uint8_t> bytes(kUnits * 2 * sizeof(ProfRec) * 2);
    for (auto _ : state) {
        StaticOutputBuf output(bytes.data(), uint32_t(bytes.size()));
        BinDataWriter writer(&output, GetNonSwappingEndianizer());
        FlattenSnapshot(snapshot, writer);
        benchmark::DoNotOptimize(output.GetBytesWritten());
    }
}
BENCHMARK(Write)->Name("write a profile of 1,000 units/ours");

static void Copy(benchmark::State& state)
{
    const std::vector<ProfSnapshotSubRow> rows(kUnits * 2);
    std::vector<uint8_t> bytes(rows.size() * sizeof rows[0]);
    for (auto _ : state) {
        std::memcpy(bytes.data(), static_cast<const void*>(rows.data()), bytes.size());
        benchmark::DoNotOptimize(bytes.data());
    }
}
BENCHMARK(Copy)->Name("write a profile of 1,000 units/peer");
