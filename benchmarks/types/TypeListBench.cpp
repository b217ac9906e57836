// A type list as a program file has it, beside the same types as XML; and numbers whose type shows only when the
// engine runs, beside a loop that knows it.
#include "core/memory/MemoryManager.h"
#include "support/StartedTypes.h"
#include "types/core/variants/DataPtr.h"
#include "types/core/variants/JQDataOptions.h"
#include "types/core/variants/JQDataReader.h"
#include "types/core/variants/JQDataWriter.h"
#include "types/core/saved/TDFlatten.h"
#include "types/core/saved/TMTypeList.h"
#include "types/kinds/containers/TDArray.h"
#include "types/kinds/numbers/TDBasicNumeric.h"
#include "types/kinds/containers/TDCluster.h"
#include "types/kinds/texts/TDString.h"
#include <algorithm>
#include <benchmark/benchmark.h>
#include <expat.h>
#include <string>
#include <vector>

static constexpr int32_t kRecords = 30;

// Records of a text, a number and an array of numbers, each with names of its own.
static TDR RecordType(int32_t i)
{
    const std::string number = std::to_string(i);
    return TDRCluster(TDWCluster(("record " + number).c_str())
                      << TDRString(("name " + number).c_str(), -1) << GetfD() << TDRArray(1, GetiL(), ("data " + number).c_str()));
}

static UHandle FlatTypes()
{
    TMTypeList types;
    for (int32_t i = 0; i < kRecords; ++i)
        types.AppendTD(RecordType(i).GetTDImpPtr());
    JQDataOptions options(0x10008000);
    UHandle flat = nullptr;
    if (gStarted || FlattenListOfTypes(&options, &types, nullptr, &flat, false, nullptr))
        abort();
    return flat;
}

static void ReadTypeList_ours(benchmark::State& state)
{
    const UHandle flat = FlatTypes();
    const JQDataOptions options(0x10008000);
    for (auto _ : state) {
        TMTypeList types;
        if (UnFlattenTypeListHandle(options, flat, &types, nullptr, false, nullptr))
            abort();
        benchmark::DoNotOptimize(types);
    }
    DSDisposeHandle(flat);
}

static void ReadTypeList_peer(benchmark::State& state)
{
    std::string text = "<types>";
    for (int32_t i = 0; i < kRecords; ++i) {
        const std::string number = std::to_string(i);
        text += "<cluster label='record " + number + "'><string label='name " + number + "' size='-1'/><float64/><array label='data " +
                number + "' size='-1'><int32/></array></cluster>";
    }
    text += "</types>";
    int32_t elements = 0;
    for (auto _ : state) {
        XML_Parser parser = XML_ParserCreate(nullptr);
        XML_SetUserData(parser, &elements);
        XML_SetStartElementHandler(parser, [](void* count, const XML_Char*, const XML_Char**) { ++*static_cast<int32_t*>(count); });
        if (XML_Parse(parser, text.data(), text.size(), true) != XML_STATUS_OK)
            abort();
        XML_ParserFree(parser);
    }
    benchmark::DoNotOptimize(elements);
}
BENCHMARK(ReadTypeList_ours)->Name("ReadTypeList/ours");
BENCHMARK(ReadTypeList_peer)->Name("ReadTypeList/peer");

// Every variant takes its type along.
static void TypeThereAndBack_ours(benchmark::State& state)
{
    const TDR type = RecordType(0);
    for (auto _ : state) {
        HandleOutputBuf output(64);
        JQDataWriter writer(&output, 0x10008000, GetNonSwappingEndianizer());
        writer.WriteTD(type);
        const UHandle flat = output.GetHandle(false);
        MemInputBuf input(*flat, DSGetHandleSize(flat));
        JQDataReader reader(&input, 0x10008000, nullptr, GetNonSwappingEndianizer(), 0);
        if (!(reader.ReadTD() == type))
            abort();
    }
}
BENCHMARK(TypeThereAndBack_ours)->Name("TypeThereAndBack/ours");

template <class Number, TDTypeCode kCode> static void NumbersToDoubles_ours(benchmark::State& state)
{
    OwnedArrayDataPtr array(kCode);
    const std::vector<Number> numbers(1000, 7);
    std::vector<double> doubles(1000);
    if (array.SetElements(kCode, numbers.data(), numbers.size()))
        abort();
    for (auto _ : state) {
        int32_t count = 0;
        array.GetElements(kTCFloat64, doubles.data(), doubles.size(), &count);
        benchmark::DoNotOptimize(doubles.data());
    }
}

template <class Number> static void NumbersToDoubles_peer(benchmark::State& state)
{
    const std::vector<Number> numbers(1000, 7);
    std::vector<double> doubles(1000);
    for (auto _ : state) {
        std::copy(numbers.begin(), numbers.end(), doubles.begin());
        benchmark::DoNotOptimize(doubles.data());
    }
}
BENCHMARK(NumbersToDoubles_ours<int32_t, kTCInt32>)->Name("IntegersToDoubles/ours");
BENCHMARK(NumbersToDoubles_peer<int32_t>)->Name("IntegersToDoubles/peer");
BENCHMARK(NumbersToDoubles_ours<double, kTCFloat64>)->Name("DoublesToDoubles/ours");
BENCHMARK(NumbersToDoubles_peer<double>)->Name("DoublesToDoubles/peer");
