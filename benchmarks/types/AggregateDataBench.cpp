// Arrays of records, texts and numbers: copied, converted, and on their way to and from flattened data.
#include "core/memory/MemoryManager.h"
#include "types/core/variants/JQDataReader.h"
#include "types/core/variants/JQDataWriter.h"
#include "types/core/variants/JqVariant.h"
#include "types/core/TDHooks.h"
#include "types/kinds/containers/ArrayData.h"
#include "types/kinds/numbers/TDBasicNumeric.h"
#include "types/kinds/containers/TDCluster.h"
#include "types/kinds/texts/TDString.h"
#include <algorithm>
#include <benchmark/benchmark.h>
#include <cstring>
#include <string>
#include <vector>

static constexpr int32_t kCount = 1000;
static constexpr uint32_t kVersion = 0x10008000;

struct Record {
    uint8_t flag;
    int32_t number;
    double value;
};

// An array of so many default elements.
class BenchArray {
public:
    explicit BenchArray(const TDR& element) : td((SetDSAlignment(8), TDRArray(1, element)))
    {
        if (Set1DArraySizeFromTDR(element, &array, kCount))
            abort();
    }
    ~BenchArray() { td.DeflateDatum(&array, true); }
    TDRArray td;
    UHandle array = nullptr;
};

static TDR RecordTD()
{
    SetDSAlignment(8);
    return TDRCluster(TDWCluster(nullptr) << GetuB() << GetiL() << GetfD());
}

static void WriteRecords_ours(benchmark::State& state)
{
    BenchArray records(RecordTD());
    for (auto _ : state) {
        HandleOutputBuf buffer(0);
        JQDataWriter writer(&buffer, kVersion, GetNonSwappingEndianizer());
        benchmark::DoNotOptimize(writer.WriteData(records.td, &records.array, 1));
    }
}
static void WriteRecords_peer(benchmark::State& state)
{
    const std::vector<Record> records(kCount);
    for (auto _ : state) {
        std::string flat;
        const auto append = [&](const auto& value) { flat.append(reinterpret_cast<const char*>(&value), sizeof value); };
        append(kCount);
        for (const Record& record : records) {
            append(record.flag);
            append(record.number);
            append(record.value);
        }
        benchmark::DoNotOptimize(flat);
    }
}

static void ReadRecords_ours(benchmark::State& state)
{
    BenchArray records(RecordTD());
    const std::string flat = std::string{0, 0, kCount >> 8, char(kCount)} + std::string(kCount * 13, 0);
    for (auto _ : state) {
        MemInputBuf buffer(flat.data(), flat.size());
        JQDataReader reader(&buffer, kVersion, nullptr, GetNonSwappingEndianizer(), 0);
        benchmark::DoNotOptimize(reader.ReadData(records.td, &records.array, 1));
    }
}
static void ReadRecords_peer(benchmark::State& state)
{
    const std::string flat(kCount * 13, 0);
    std::vector<Record> records(kCount);
    for (auto _ : state) {
        const char* next = flat.data();
        const auto take = [&](auto& value) {
            memcpy(&value, next, sizeof value);
            next += sizeof value;
        };
        for (Record& record : records) {
            take(record.flag);
            take(record.number);
            take(record.value);
        }
        benchmark::ClobberMemory();
    }
}

struct BenchTexts : BenchArray {
    BenchTexts() : BenchArray(GetStringTD())
    {
        auto* const strings = static_cast<LStrHandle*>(td.GetFirstEltPtr(array));
        for (int32_t i = 0; i < kCount; i++)
            strings[i] = reinterpret_cast<LStrHandle>(DSNewHClr(kLStrHeader + 20)), (*strings[i])->cnt = 20;
    }
};

// `datum` has a pointer or a handle.
static void CopyAndRelease(benchmark::State& state, const TDR& type, const void* datum)
{
    for (auto _ : state) {
        void* copy = nullptr;
        benchmark::DoNotOptimize(type.CopyData(datum, &copy, nullptr, 0));
        type.DeflateDatum(&copy, true);
    }
}

static void CopyTexts_ours(benchmark::State& state)
{
    const BenchTexts texts;
    CopyAndRelease(state, texts.td, &texts.array);
}
static void CopyTexts_peer(benchmark::State& state)
{
    const std::vector<std::string> texts(kCount, std::string(20, 'x'));
    for (auto _ : state) {
        const std::vector<std::string> copy = texts;
        benchmark::DoNotOptimize(copy.data());
    }
}

// Each variant holds the next one, and the innermost the texts.
static void CopyVariants_ours(benchmark::State& state)
{
    constexpr int32_t kLevels = 5;
    const BenchTexts texts;
    JqVariant variants[kLevels];
    if (variants[0].SetContents(&texts.array, texts.td))
        return state.SkipWithError("there is no memory");
    for (int32_t i = 1; i < kLevels; i++) {
        const JqVariant* const inner = &variants[i - 1];
        if (variants[i].SetContents(&inner, GetJqVariantTD()))
            return state.SkipWithError("there is no memory");
    }
    const JqVariant* const outermost = &variants[kLevels - 1];
    CopyAndRelease(state, GetJqVariantTD(), &outermost);
}

static void ConvertNumbers_ours(benchmark::State& state)
{
    BenchArray from(GetiL()), to(GetfD());
    for (auto _ : state)
        benchmark::DoNotOptimize(from.td.CopyDataConvert(to.td, &from.array, &to.array, 0));
}
static void ConvertNumbers_peer(benchmark::State& state)
{
    const std::vector<int32_t> from(kCount);
    std::vector<double> to(kCount);
    for (auto _ : state) {
        std::copy(from.begin(), from.end(), to.begin());
        benchmark::ClobberMemory();
    }
}

BENCHMARK(WriteRecords_ours)->Name("write 1000 records/ours");
BENCHMARK(WriteRecords_peer)->Name("write 1000 records/peer");
BENCHMARK(ReadRecords_ours)->Name("read 1000 records/ours");
BENCHMARK(ReadRecords_peer)->Name("read 1000 records/peer");
BENCHMARK(CopyTexts_ours)->Name("copy 1000 texts/ours");
BENCHMARK(CopyTexts_peer)->Name("copy 1000 texts/peer");
BENCHMARK(CopyVariants_ours)->Name("copy 1000 texts in nested variants/ours");
BENCHMARK(CopyTexts_ours)->Name("copy 1000 texts in nested variants/peer");
BENCHMARK(ConvertNumbers_ours)->Name("convert 1000 integers to doubles/ours");
BENCHMARK(ConvertNumbers_peer)->Name("convert 1000 integers to doubles/peer");
