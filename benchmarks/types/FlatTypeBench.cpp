// A type of 500 elements in 4 levels in its flat form, as external code and old data have it, beside the form that programs
// are saved with.
#include "core/memory/MemoryManager.h"
#include "support/StartedTypes.h"
#include "types/core/variants/JQDataReader.h"
#include "types/core/variants/JQDataWriter.h"
#include "types/flat/FlatReader.h"
#include "types/flat/FlatWriter.h"
#include "types/kinds/containers/TDCluster.h"
#include "types/kinds/numbers/TDBasicNumeric.h"
#include "types/kinds/texts/TDString.h"
#include <benchmark/benchmark.h>
#include <string>

static TDR Numbers(const std::string& name, int32_t count)
{
    TDWCluster cluster(name.c_str());
    for (int32_t i = 0; i < count; ++i)
        cluster << TDRInt32((name + std::to_string(i)).c_str());
    return TDR(cluster);
}

// 4 clusters of 5 clusters of 5 clusters of 5 numbers.
static TDR LargeType()
{
    if (gStarted)
        abort();
    TDWCluster all("all");
    for (int32_t i = 0; i < 4; ++i) {
        const std::string name = "part " + std::to_string(i);
        TDWCluster part(name.c_str());
        for (int32_t j = 0; j < 5; ++j) {
            const std::string innerName = name + "." + std::to_string(j);
            TDWCluster inner(innerName.c_str());
            for (int32_t k = 0; k < 5; ++k)
                inner << Numbers(innerName + "." + std::to_string(k) + ".", 5);
            part << TDR(inner);
        }
        all << TDR(part);
    }
    return TDR(all);
}

static void WriteFlatType_ours(benchmark::State& state)
{
    const TDR type = LargeType();
    for (auto _ : state)
        DSDisposePtr(TDIterReadWrite::FlattenTD(type));
}

static UHandle Saved(const TDR& type)
{
    HandleOutputBuf output(0);
    JQDataWriter writer(&output, gJQAPIVersion, GetNonSwappingEndianizer());
    writer.WriteTD(type);
    return output.GetHandle(true);
}

static void WriteFlatType_peer(benchmark::State& state)
{
    const TDR type = LargeType();
    for (auto _ : state)
        DSDisposeHandle(Saved(type));
}

static void ReadFlatType_ours(benchmark::State& state)
{
    const TDR type = LargeType();
    int16_t* const flat = TDIterReadWrite::FlattenTD(type);
    for (auto _ : state)
        if (!(TDIterReadWrite::UnflattenTD(flat, nullptr, gJQAPIVersion) == type))
            abort();
    DSDisposePtr(flat);
}

static void ReadFlatType_peer(benchmark::State& state)
{
    const TDR type = LargeType();
    const UHandle flat = Saved(type);
    for (auto _ : state) {
        MemInputBuf input(*flat, DSGetHandleSize(flat));
        JQDataReader reader(&input, gJQAPIVersion, nullptr, GetNonSwappingEndianizer(), 0);
        if (!(reader.ReadTD() == type))
            abort();
    }
    DSDisposeHandle(flat);
}
BENCHMARK(WriteFlatType_ours)->Name("WriteFlatType/ours");
BENCHMARK(WriteFlatType_peer)->Name("WriteFlatType/peer");
BENCHMARK(ReadFlatType_ours)->Name("ReadFlatType/ours");
BENCHMARK(ReadFlatType_peer)->Name("ReadFlatType/peer");
