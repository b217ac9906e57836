// Arrays that compiled code grows, fills and compares.
#include "core/memory/MemoryManager.h"
#include "data/arrays/ArrayEdit.h"
#include "data/arrays/ArrayResize.h"
#include "data/space/CompareData.h"
#include "data/space/FlatString.h"
#include "types/core/TDHooks.h"
#include "types/kinds/containers/TDArray.h"
#include "types/kinds/numbers/TDBasicNumeric.h"
#include <algorithm>
#include <benchmark/benchmark.h>
#include <cstring>
#include <string>
#include <vector>

static constexpr int32_t kSteps = 100000, kDoubles = 1000000;

static void GrowByOne_ours(benchmark::State& state)
{
    for (auto _ : state) {
        UHandle array = nullptr, size = DSNewHClr(4);
        for (int32_t i = 1; i <= kSteps; i++) {
            *reinterpret_cast<int32_t*>(*size) = i;
            if (FlatVectorResize(4, 4, &array, size))
                abort();
        }
        DSDisposeHandle(array);
        DSDisposeHandle(size);
    }
}
static void GrowByOne_peer(benchmark::State& state)
{
    for (auto _ : state) {
        std::vector<int32_t> array;
        for (int32_t i = 1; i <= kSteps; i++) {
            array.resize(i);
            benchmark::DoNotOptimize(array.data());
        }
    }
}

// The map of one type, and an array of doubles.
struct Doubles {
    Doubles()
    {
        SetDSAlignment(8);
        if (map.AddEntry(TypeMapEntry(GetfD(), 0)))
            abort();
        Fill();
    }
    ~Doubles() { DSDisposeHandle(array); }
    void Fill()
    {
        const double value = 1.5;
        int32_t size = kDoubles;
        if (InitArray(&map, 0, &value, &array, 1, &size))
            abort();
    }
    DSTM map;
    UHandle array = nullptr;
};

static void FillDoubles_ours(benchmark::State& state)
{
    Doubles doubles;
    for (auto _ : state)
        doubles.Fill();
}
static void FillDoubles_peer(benchmark::State& state)
{
    std::vector<double> doubles(kDoubles);
    for (auto _ : state) {
        std::fill(doubles.begin(), doubles.end(), 1.5);
        benchmark::DoNotOptimize(doubles.data());
    }
}

static void CompareDoubles_ours(benchmark::State& state)
{
    Doubles a, b;
    const TDR type = TDRArray(1, GetfD());
    for (auto _ : state)
        benchmark::DoNotOptimize(CompareDataTDR(type, &a.array, &b.array, 0, 1));
}
static void CompareDoubles_peer(benchmark::State& state)
{
    const std::vector<double> a(kDoubles, 1.5), b(a);
    for (auto _ : state)
        benchmark::DoNotOptimize(memcmp(a.data(), b.data(), kDoubles * sizeof(double)));
}

static void FlattenDoubles_ours(benchmark::State& state)
{
    Doubles doubles;
    const TDR type = TDRArray(1, GetfD());
    LStrHandle text = nullptr;
    for (auto _ : state)
        if (FlattenInLStrCore(&text, type, &doubles.array, kFlatDataVersion, 0, GetNonSwappingEndianizer()))
            abort();
    DSDisposeHandle(text);
}
static void FlattenDoubles_peer(benchmark::State& state)
{
    const std::vector<double> doubles(kDoubles, 1.5);
    std::string text;
    for (auto _ : state) {
        text.assign(reinterpret_cast<const char*>(doubles.data()), kDoubles * sizeof(double));
        benchmark::DoNotOptimize(text.data());
    }
}

BENCHMARK(GrowByOne_ours);
BENCHMARK(GrowByOne_peer);
BENCHMARK(FillDoubles_ours);
BENCHMARK(FillDoubles_peer);
BENCHMARK(CompareDoubles_ours);
BENCHMARK(CompareDoubles_peer);
BENCHMARK(FlattenDoubles_ours);
BENCHMARK(FlattenDoubles_peer);
