// Built-in descriptors: a call when they exist, beside a function's own static object, and building them all.
#include "core/memory/MemoryManager.h"
#include "types/catalogue/BuiltInTDs.h"
#include "types/core/TypeManager.h"
#include "types/core/variants/JQDataReader.h"
#include "types/core/variants/JQDataWriter.h"
#include <benchmark/benchmark.h>
#include <vector>

static void Ours(benchmark::State& state)
{
    (void)TypeManagerService()->Init();
    for (auto _ : state)
        benchmark::DoNotOptimize(&GetRectTD());
    (void)TypeManagerService()->Uninit();
}
BENCHMARK(Ours)->Name("a built-in descriptor/ours");

[[gnu::noinline]] static const std::string& OwnStatic()
{
    static const std::string text(40, 'x');
    return text;
}

static void Peer(benchmark::State& state)
{
    for (auto _ : state)
        benchmark::DoNotOptimize(&OwnStatic());
}
BENCHMARK(Peer)->Name("a built-in descriptor/peer");

// All of them, beside reading the same ones from their flattened form.
static constexpr int32_t kNumbers = 472;
static constexpr uint32_t kVersion = 0x10008000;

static void BuildAll_ours(benchmark::State& state)
{
    for (auto _ : state) {
        (void)TypeManagerService()->Init();
        for (int32_t number = 0; number < kNumbers; number++)
            benchmark::DoNotOptimize(&GetOldTDTableEntryHack(number));
        (void)TypeManagerService()->Uninit();
    }
}

static std::vector<UHandle> FlattenAll()
{
    std::vector<UHandle> all;
    (void)TypeManagerService()->Init();
    for (int32_t number = 0; number < kNumbers; number++)
        if (const TDR& td = GetOldTDTableEntryHack(number)) {
            HandleOutputBuf output(64);
            JQDataWriter writer(&output, kVersion, GetNonSwappingEndianizer());
            writer.WriteTD(td);
            all.push_back(output.GetHandle(false));
        }
    (void)TypeManagerService()->Uninit();
    return all;
}

static void BuildAll_peer(benchmark::State& state)
{
    const std::vector<UHandle> flat = FlattenAll();
    for (auto _ : state) {
        (void)TypeManagerService()->Init();
        {
            std::vector<TDR> types;
            for (const UHandle each : flat) {
                MemInputBuf input(*each, DSGetHandleSize(each));
                types.push_back(JQDataReader(&input, kVersion, nullptr, GetNonSwappingEndianizer(), 0).ReadTD());
                if (!types.back())
                    abort();
            }
        }
        (void)TypeManagerService()->Uninit();
    }
    for (const UHandle each : flat)
        DSDisposeHandle(each);
}
BENCHMARK(BuildAll_ours)->Name("all built-in descriptors, built and released/ours")->Unit(benchmark::kMicrosecond);
BENCHMARK(BuildAll_peer)->Name("all built-in descriptors, built and released/peer")->Unit(benchmark::kMicrosecond);
