// What a probe shows of an array: the work depends on what has room, not on the number of elements.
#include "core/memory/MemoryManager.h"
#include "data/print/DataAsText.h"
#include "data/print/TDPrint.h"
#include "types/core/TDHooks.h"
#include "types/kinds/containers/ArrayData.h"
#include "types/kinds/numbers/TDBasicNumeric.h"
#include <benchmark/benchmark.h>

// Times turning an array of doubles into text within a budget of 80 characters. The peer is the
// same code with 100 elements instead of 1,000,000, so a gap between the two rows shows a cost
// that grows with the array. An empty text aborts the run just as an error does, so a printer that
// writes nothing can't pass for a fast one.
static void Print(benchmark::State& state, int32_t elements)
{
    constexpr uint32_t kBudget = 80;
    SetDSAlignment(8);
    const TDR type = TDRArray(1, GetfD());
    UHandle array = nullptr;
    if (Set1DArraySizeFromTDR(GetfD(), &array, elements))
        abort();
    TDP::TDPrint printer;
    printer.SetUnknownTDRHandler(JQVariantStyleUnknownTDRHandler);
    std::string text;
    for (auto _ : state)
        if (printer.ConvertToString(type, &array, &text, kBudget) || text.empty())
            abort();
    DSDisposeHandle(array);
}
static void PrintMany(benchmark::State& state) { Print(state, 1000000); }
static void PrintFew(benchmark::State& state) { Print(state, 100); }

BENCHMARK(PrintMany)->Name("print 1 million elements, as 100, in 80 characters/ours");
BENCHMARK(PrintFew)->Name("print 1 million elements, as 100, in 80 characters/peer");
