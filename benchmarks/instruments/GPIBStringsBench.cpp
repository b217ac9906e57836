// The address of a device on a GPIB read from its text, beside sscanf.
#include "instruments/gpib/GPIBStrings.h"
#include "support/Texts.h"
#include <benchmark/benchmark.h>
#include <cstdio>

static void Ours(benchmark::State& state)
{
    // The text is made once, outside the loop, so that each round times the parse alone.
    const LText text("12:5+3");
    for (auto _ : state) {
        uint32_t board = 0, error = 0;
        uint16_t address = 0;
        ParseAddressString(text.h, &board, &address, &error);
        benchmark::DoNotOptimize(address);
    }
}
BENCHMARK(Ours)->Name("GPIB address/ours");

static void Peer(benchmark::State& state)
{
    const char* text = "12:5+3";
    // Hides the pointer's origin from the optimizer, which might otherwise work with the known
    // literal.
    benchmark::DoNotOptimize(text);
    for (auto _ : state) {
        unsigned board = 0, primary = 0, secondary = 0;
        // For this text sscanf returns 3, with board 12, primary 5 and secondary 3.
        benchmark::DoNotOptimize(sscanf(text, "%u:%u+%u", &board, &primary, &secondary));
    }
}
BENCHMARK(Peer)->Name("GPIB address/peer");
