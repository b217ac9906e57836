// Built-in descriptors: a call when they exist, beside a function's own static object, and building them all.
#include "core/JQExcept.h"
#include "core/memory/MemoryManager.h"
#include "support/StartedTypes.h"
#include "types/catalogue/BuiltInTDs.h"
#include "types/core/TDHooks.h"
#include "types/core/variants/JQDataReader.h"
#include "types/core/variants/JQDataWriter.h"
#include "types/kinds/refnums/RefnumServices.h"
#include <benchmark/benchmark.h>
#include <string>
#include <vector>

static void Ours(benchmark::State& state)
{
    for (auto _ : state)
        benchmark::DoNotOptimize(&GetRectTD());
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
static constexpr uint32_t kVersion = 0x10008000;

static std::vector<int32_t> NumbersInUse()
{
    std::vector<int32_t> numbers;
#define NUMBER(number, ...) numbers.push_back(number);
    NUMBERED_TDS(NUMBER)
#undef NUMBER
    return numbers;
}

// Without any built-in descriptor, as after the engine's start.
static void StartAgain()
{
    (void)TypeManagerService()->Uninit();
    (void)TypeManagerService()->Init();
}

static void BuildAll_ours(benchmark::State& state)
{
    const std::vector<int32_t> numbers = NumbersInUse();
    for (auto _ : state) {
        StartAgain();
        for (const int32_t number : numbers)
            benchmark::DoNotOptimize(&GetOldTDTableEntryHack(number));
    }
}

static std::vector<std::string> FlattenAll()
{
    static struct : IJQObjectManagerForTDCore {
    } classes;
    SetJQObjectManagerForTDCore(&classes);
    std::vector<std::string> all;
    for (const int32_t number : NumbersInUse()) {
        HandleOutputBuf output(64);
        JQDataWriter writer(&output, kVersion, GetNonSwappingEndianizer());
        writer.WriteTD(GetOldTDTableEntryHack(number));
        const UHandle flat = OrThrow(output.GetHandle(false));
        all.emplace_back(reinterpret_cast<const char*>(*flat), DSGetHandleSize(flat));
    }
    return all;
}

static void BuildAll_peer(benchmark::State& state)
{
    const std::vector<std::string> flat = FlattenAll();
    for (auto _ : state) {
        StartAgain();
        std::vector<TDR> types;
        for (const std::string& each : flat) {
            MemInputBuf input(each.data(), each.size());
            types.push_back(JQDataReader(&input, kVersion, nullptr, GetNonSwappingEndianizer(), 0).ReadTD());
            if (!types.back())
                abort();
        }
    }
}
BENCHMARK(BuildAll_ours)->Name("all built-in descriptors, built and released/ours");
BENCHMARK(BuildAll_peer)->Name("all built-in descriptors, built and released/peer");
