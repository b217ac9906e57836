// Numbers on their way into memory and from one type to another.
#include "types/core/variants/JQDataReader.h"
#include "types/kinds/numbers/TDBasicNumeric.h"
#include "types/kinds/numbers/TDFixedPoint.h"
#include <algorithm>
#include <benchmark/benchmark.h>
#include <cmath>
#include <cstring>
#include <vector>

static constexpr int32_t kCount = 10000;

static void ReadRun(benchmark::State& state, const TDR& td, const Endianizer* order)
{
    const std::vector<double> flat(kCount, 1.5);
    std::vector<double> data(kCount);
    for (auto _ : state) {
        MemInputBuf buffer(flat.data(), kCount * sizeof(double));
        JQDataReader reader(&buffer, 0x10008000, nullptr, order, 0);
        benchmark::DoNotOptimize(reader.ReadData(td, data.data(), kCount));
    }
}

static void BigEndian_ours(benchmark::State& state) { ReadRun(state, GetfD(), GetNonSwappingEndianizer()); }
static void BigEndian_peer(benchmark::State& state)
{
    const std::vector<double> flat(kCount, 1.5);
    std::vector<double> data(kCount);
    for (auto _ : state) {
        memcpy(data.data(), flat.data(), kCount * sizeof(double));
        benchmark::ClobberMemory();
    }
}

static void LittleEndian_ours(benchmark::State& state) { ReadRun(state, GetfD(), GetSwappingEndianizer()); }
static void LittleEndian_peer(benchmark::State& state)
{
    const std::vector<uint64_t> flat(kCount, 15);
    std::vector<uint64_t> data(kCount);
    for (auto _ : state) {
        std::transform(flat.begin(), flat.end(), data.begin(), [](uint64_t value) { return __builtin_bswap64(value); });
        benchmark::ClobberMemory();
    }
}

static void FixedPoint_ours(benchmark::State& state)
{
    TDWFixedPoint td;
    td.SetEncoding(true, 32, 16, 0);
    ReadRun(state, td.CheckIn(), GetNonSwappingEndianizer());
}

// What a program does that keeps fixed-point numbers in plain integers.
static void FixedPoint_peer(benchmark::State& state)
{
    const std::vector<int64_t> flat(kCount, 15);
    std::vector<int64_t> data(kCount);
    for (auto _ : state) {
        std::transform(flat.begin(), flat.end(), data.begin(),
                       [](int64_t value) { return std::clamp<int64_t>(value << 32 >> 32, INT32_MIN, INT32_MAX); });
        benchmark::ClobberMemory();
    }
}

static void ConvertFixedPoint_ours(benchmark::State& state)
{
    FXP value = FXP::InitFromFloat64(-2.3125);
    for (auto _ : state) {
        benchmark::DoNotOptimize(value);
        benchmark::DoNotOptimize(FXP::ConvertFormat(value, 16, 14, true, kSaturate, kRoundHalfEven));
    }
}
static void ConvertFixedPoint_peer(benchmark::State& state)
{
    double value = -2.3125;
    for (auto _ : state) {
        benchmark::DoNotOptimize(value);
        benchmark::DoNotOptimize(double(std::clamp(std::nearbyint(value * 4), -32768.0, 32767.0)));
    }
}

BENCHMARK(BigEndian_ours)->Name("BigEndian/ours");
BENCHMARK(BigEndian_peer)->Name("BigEndian/peer");
BENCHMARK(LittleEndian_ours)->Name("LittleEndian/ours");
BENCHMARK(LittleEndian_peer)->Name("LittleEndian/peer");
BENCHMARK(FixedPoint_ours)->Name("FixedPoint/ours");
BENCHMARK(FixedPoint_peer)->Name("FixedPoint/peer");
BENCHMARK(ConvertFixedPoint_ours)->Name("ConvertFixedPoint/ours");
BENCHMARK(ConvertFixedPoint_peer)->Name("ConvertFixedPoint/peer");
