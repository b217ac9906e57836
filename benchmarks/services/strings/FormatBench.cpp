// The nodes that print and read values, beside the C library.
#include "core/memory/MemoryManager.h"
#include "services/strings/FormatNodes.h"
#include "types/catalogue/BuiltInTDs.h"
#include <benchmark/benchmark.h>
#include <cstdio>
#include <cstring>
#include <string>

namespace {

// What a program formats: a number, a measurement and a name.
struct Values {
    // Pairs each type with the address of the member that holds such a value: records[0] is for
    // count, records[1] for value, records[2] for name. The records point into this very object,
    // so it must stay where it was made; a copy's records would still lead to the first one's
    // members.
    Values()
    {
        const TDR types[] = {GetiL(), GetfD(), GetStringTD()};
        void* const data[] = {&count, &value, &name};
        for (int i = 0; i < 3; i++) {
            uint32_t index = 0;
            if (map.AddEntry({types[i], 0}, &index))
                std::abort();
            records[i] = {int32_t(index), data[i]};
        }
        // The record already holds the address of name and not the handle, so filling it now is
        // early enough.
        if (CToLHStr("pressure", &name))
            std::abort();
    }

    DSTM map;
    int32_t count = 1234;
    double value = 3.14159;
    LStrHandle name = nullptr;
    ArgumentRecord records[3];
};

LStrHandle Text(const char* text)
{
    LStrHandle h = nullptr;
    return CToLHStr(text, &h) ? nullptr : h;
}

}  // namespace

static void PrintOurs(benchmark::State& state, const char* format, int32_t count)
{
    Values values;
    const LStrHandle given = Text(format);
    LStrHandle text = nullptr;
    for (auto _ : state)
        benchmark::DoNotOptimize(DoStrPrintfNode(given, nullptr, &text, count, nullptr, values.records, &values.map));
}

template <class Print> static void PrintPeer(benchmark::State& state, Print print)
{
    char text[128];
    for (auto _ : state) {
        benchmark::DoNotOptimize(print(text));
        // Makes the compiler assume that text is read here, so it cannot drop the writes to it.
        benchmark::ClobberMemory();
    }
}

// Volatile, so that the peer loads them in every round and the compiler cannot format a constant
// ahead of time.
static volatile int32_t gCount = 1234;
static volatile double gValue = 3.14159;

BENCHMARK_CAPTURE(PrintOurs, integer, "%05d", 1)->Name("format an integer/ours");
BENCHMARK_CAPTURE(PrintPeer, integer, [](char* to) { return std::snprintf(to, 128, "%05d", int(gCount)); })->Name("format an integer/peer");
// Ours gets a backslash and an n as two characters here, the peer a finished line feed.
BENCHMARK_CAPTURE(PrintOurs, line, "n=%d value=%.3f of %s\\n", 3)->Name("format a line of three values/ours");
BENCHMARK_CAPTURE(PrintPeer, line, [](char* to) { return std::snprintf(to, 128, "n=%d value=%.3f of %s\n", int(gCount), gValue, "pressure"); })
    ->Name("format a line of three values/peer");

static void ReadOurs(benchmark::State& state)
{
    Values values;
    // sscanf needs %lf for a double, because it takes %f for a float; ours is handed the type with
    // each record.
    const LStrHandle format = Text("%d %f"), text = Text("1234 3.14159");
    for (auto _ : state)
        benchmark::DoNotOptimize(DoStrScanfNode(format, text, nullptr, 0, nullptr, 2, nullptr, nullptr, values.records, &values.map));
}
static void ReadPeer(benchmark::State& state)
{
    int count;
    double value;
    for (auto _ : state)
        benchmark::DoNotOptimize(std::sscanf("1234 3.14159", "%d %lf", &count, &value));
}
BENCHMARK(ReadOurs)->Name("read two numbers/ours");
BENCHMARK(ReadPeer)->Name("read two numbers/peer");

// A text that a program puts together, value by value.
constexpr int32_t kPieces = 10'000;
static void GrowOurs(benchmark::State& state)
{
    Values values;
    const LStrHandle format = Text("%d,");
    LStrHandle text = nullptr;
    for (auto _ : state) {
        DSDisposeHandleAndClear(&text);
        // The counter is the member that records[0] points to, so counting up also changes the
        // number that the next call prints. The text goes in and comes out again with one more
        // number behind it.
        for (values.count = 0; values.count < kPieces; values.count++)
            if (DoStrPrintfNode(format, text, &text, 1, nullptr, values.records, &values.map))
                return state.SkipWithError("no memory");
    }
    DSDisposeHandle(text);
}
static void GrowPeer(benchmark::State& state)
{
    // The longest piece, 9999 and its comma, takes six bytes with the terminator.
    char number[16];
    for (auto _ : state) {
        std::string text;
        for (int32_t i = 0; i < kPieces; i++)
            text.append(number, size_t(std::snprintf(number, sizeof number, "%d,", int(i))));
        benchmark::DoNotOptimize(text.data());
    }
}
BENCHMARK(GrowOurs)->Name("put 10,000 numbers behind a text, one by one/ours");
BENCHMARK(GrowPeer)->Name("put 10,000 numbers behind a text, one by one/peer");
