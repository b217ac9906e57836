// 1,000 fields of a cluster as programmable hardware takes them, without gaps, beside a container of bits.
#include "core/memory/MemoryManager.h"
#include "data/space/BitwiseOps.h"
#include "types/core/TDHooks.h"
#include "types/core/variants/JqVariant.h"
#include "types/kinds/containers/TDCluster.h"
#include "types/kinds/numbers/TDBasicNumeric.h"
#include "types/kinds/numbers/TDBoolean.h"
#include <benchmark/benchmark.h>
#include <boost/dynamic_bitset.hpp>
#include <vector>

// Measures how long it takes to pack 1,000 fields, by turns a 16-bit number and a boolean, into
// bits. PackFields builds a cluster type of them, puts data of that type into a variant and has it
// flattened bitwise, while AppendToBitset pushes the same values one bit at a time.
static constexpr int32_t kFields = 1000;  // by turns a number of 16 bits and a boolean

static void PackFields(benchmark::State& state)
{
    SetDSAlignment(8);
    TDWCluster fields(nullptr);
    for (int32_t i = 0; i < kFields; i++)
        fields << (i % 2 ? GetBoolTD() : GetiW());
    const TDR td(fields);
    // The division rounds down, so one word more covers the rest: 12 bytes would give 12 / 8 + 1 =
    // 2 words.
    const std::vector<uint64_t> datum(td.DataSize() / 8 + 1, 0x0101010101010101);
    JqVariant type;
    if (type.SetContents(datum.data(), td))
        abort();
    JqVariant* const value = &type;
    UHandle bits = nullptr;
    for (auto _ : state)
        if (BitwiseFlattenRTTDR(0, &value, datum.data(), &bits))
            abort();
    DSDisposeHandle(bits);
}

static void AppendToBitset(benchmark::State& state)
{
    for (auto _ : state) {
        boost::dynamic_bitset<uint32_t> bits;
        bits.reserve(kFields / 2 * 17);
        // Even fields start at bit 15 and give 16 bits, the highest first; odd ones give just bit
        // 0 of 0x0101, a 1.
        for (int32_t i = 0; i < kFields; i++)
            for (int32_t bit = i % 2 ? 0 : 15; bit >= 0; bit--)
                bits.push_back(0x0101 >> bit & 1);
        benchmark::DoNotOptimize(bits.size());
    }
}

BENCHMARK(PackFields)->Name("pack 1,000 fields into bits/ours");
BENCHMARK(AppendToBitset)->Name("pack 1,000 fields into bits/peer");
