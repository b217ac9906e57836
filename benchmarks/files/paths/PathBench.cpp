/*
 * Measures PathRef beside std::filesystem::path, in parsing and printing a path of 8 elements and
 * in comparing equal paths of 8 and 800. The paths' service must be up before the first PathRef is
 * made, so each benchmark of ours begins with StartPaths.
 */
#include "files/paths/PathRef.h"
#include <benchmark/benchmark.h>
#include <filesystem>

namespace {

const std::string kText = "/c/fq-rt/startup/data/2024/station 7/logs/measured.txt";

void StartPaths()
{
    // As a static, Init runs once, however many benchmarks come by.
    static const MgErr err = PathRef::Init();
    if (err)
        std::abort();
}

void ParseAndPrint(benchmark::State& state)
{
    StartPaths();
    for (auto _ : state)
        benchmark::DoNotOptimize(PathRef(kText, PathRef::kStringUnix).ToString(PathRef::kStringUnix).size());
}
BENCHMARK(ParseAndPrint)->Name("parse and print a new path of 8 elements/ours");

void ParseAndPrintKnown(benchmark::State& state)
{
    StartPaths();
    // Held to the end, so that each parse in the loop meets a path that is already in use.
    const PathRef known(kText, PathRef::kStringUnix);
    ParseAndPrint(state);
}
BENCHMARK(ParseAndPrintKnown)->Name("parse and print a path of 8 elements in use/ours");

void ParseAndPrintStd(benchmark::State& state)
{
    for (auto _ : state)
        benchmark::DoNotOptimize(std::filesystem::path(kText).string().size());
}
BENCHMARK(ParseAndPrintStd)->Name("parse and print a new path of 8 elements/peer");
// The same function serves again, as a standard path shares nothing with others of equal text.
BENCHMARK(ParseAndPrintStd)->Name("parse and print a path of 8 elements in use/peer");

// A depth of 2 gives "/folder/folder", and 0 gives an empty text.
std::string TextOfDepth(int64_t depth)
{
    std::string text;
    while (depth-- > 0)
        text += "/folder";
    return text;
}

void Compare(benchmark::State& state)
{
    StartPaths();
    const std::string text = TextOfDepth(state.range(0));
    const PathRef a(text, PathRef::kStringUnix), b(text, PathRef::kStringUnix);
    for (auto _ : state) {
        const PathRef* other = &b;
        // Hides from the compiler which path is compared.
        benchmark::DoNotOptimize(other);
        benchmark::DoNotOptimize(a.IsEqual(*other, kExactCase));
    }
}
BENCHMARK(Compare)->Name("compare two equal paths/ours")->ArgName("elements")->Arg(8)->Arg(800);

void CompareStd(benchmark::State& state)
{
    const std::string text = TextOfDepth(state.range(0));
    const std::filesystem::path a(text), b(text);
    for (auto _ : state)
        benchmark::DoNotOptimize(a == b);
}
BENCHMARK(CompareStd)->Name("compare two equal paths/peer")->ArgName("elements")->Arg(8)->Arg(800);

}  // namespace
