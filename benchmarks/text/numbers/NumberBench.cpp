// Numbers to text and back, beside the C library.
#include "text/strings/StringFmtPrint.h"
#include "text/numbers/TextToNum.h"
#include <benchmark/benchmark.h>
#include <cstdio>
#include <cstdlib>
#include <string>

static const double kReals[] = {3.14159265358979, -1234.5678901, 0.00012345678, 99999.123};
static const int32_t kIntegers[] = {7, -1234567, 2147483647, 40961};

// The reference to an array of four lets only such arrays in, which keeps i++ % 4 inside. The
// counter is unsigned, so it may wrap: four divides 2^32, and the turn goes on with the first
// number.
template <class Print, class Number> static void PrintAll(benchmark::State& state, Print print, const Number (&numbers)[4])
{
    // As long as the 64 that the PRINT rows give as the limit.
    char text[64];
    uint32_t i = 0;
    for (auto _ : state)
        benchmark::DoNotOptimize(print(text, numbers[i++ % 4]));
}

// Makes the texts before the clock starts, with snprintf for both sides, so both read the same
// characters. With %f, 0.00012345678 becomes 0.000123.
template <class Read, class Number>
static void ReadAll(benchmark::State& state, Read read, const char* format, const Number (&numbers)[4])
{
    std::string texts[4];
    for (uint32_t i = 0; i < 4; i++) {
        char text[64];
        std::snprintf(text, sizeof text, format, numbers[i]);
        texts[i] = text;
    }
    uint32_t i = 0;
    for (auto _ : state)
        benchmark::DoNotOptimize(read(texts[i++ % 4]));
}

#define PRINT(name, format, type, numbers)                                                                          \
    BENCHMARK_CAPTURE(PrintAll, name/ours, [](char* to, type x) { return SNPrintf(to, 64, format, x); }, numbers)   \
        ->Name("print " #name "/ours");                                                                             \
    BENCHMARK_CAPTURE(PrintAll, name/peer, [](char* to, type x) { return std::snprintf(to, 64, format, x); }, numbers) \
        ->Name("print " #name "/peer")

PRINT(double with 6 digits, "%f", double, kReals);
// One digit before the point and sixteen behind it.
PRINT(double with 17 digits, "%.16e", double, kReals);
PRINT(integer, "%d", int32_t, kIntegers);

static double ReadDouble(const std::string& text)
{
    double x;
    TextToNum(text.data(), int32_t(text.size()), fD, &x, 0);
    return x;
}

static int32_t ReadInteger(const std::string& text)
{
    // The call takes the cursor by its address, so it needs a variable; the string's own pointer
    // stays as it is.
    const uint8_t* cursor = reinterpret_cast<const uint8_t*>(text.data());
    return DecStrToNum(&cursor, int32_t(text.size()), iL);
}

// Ours is the name of a function, but peer is an expression that is pasted into the lambda, so it
// has to call its argument text.
#define READ(name, format, numbers, ours, peer)                                                          \
    BENCHMARK_CAPTURE(ReadAll, name/ours, ours, format, numbers)->Name("read " #name "/ours");             \
    BENCHMARK_CAPTURE(ReadAll, name/peer, [](const std::string& text) { return peer; }, format, numbers)          \
        ->Name("read " #name "/peer")

READ(double with 6 digits, "%f", kReals, ReadDouble, std::strtod(text.c_str(), nullptr));
READ(double with 17 digits, "%.16e", kReals, ReadDouble, std::strtod(text.c_str(), nullptr));
READ(integer, "%d", kIntegers, ReadInteger, std::strtol(text.c_str(), nullptr, 10));
