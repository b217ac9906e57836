// Arrays that compiled code grows, fills and compares.
#include "core/memory/MemoryManager.h"
#include "data/arrays/ArrayEdit.h"
#include "data/arrays/ArrayReorder.h"
#include "data/arrays/ArrayResize.h"
#include "data/space/CompareData.h"
#include "data/space/FlatString.h"
#include "text/strings/SearchReplace.h"
#include "types/core/TDHooks.h"
#include "types/kinds/containers/TDArray.h"
#include "types/kinds/numbers/TDBasicNumeric.h"
#include <algorithm>
#include <benchmark/benchmark.h>
#include <boost/algorithm/string/replace.hpp>
#include <cstring>
#include <string>
#include <vector>

// The sizes stand in the benchmark names too and must be changed there as well.
static constexpr int32_t kSteps = 100000, kDoubles = 1000000;

static void GrowByOne_ours(benchmark::State& state)
{
    for (auto _ : state) {
        // The second handle holds a single int32_t, the wanted number of elements. The array
        // starts as null, so creating it is part of the time.
        UHandle array = nullptr, size = DSNewHClr(4);
        for (int32_t i = 1; i <= kSteps; i++) {
            *reinterpret_cast<int32_t*>(*size) = i;
            if (FlatVectorResize(4, 4, &array, size))
                abort();
        }
        DSDisposeHandle(array);
        DSDisposeHandle(size);
    }
}
static void GrowByOne_peer(benchmark::State& state)
{
    for (auto _ : state) {
        std::vector<int32_t> array;
        for (int32_t i = 1; i <= kSteps; i++) {
            // A vector reserves more room than it is asked for when it runs out, so many of these
            // steps only write one element.
            array.resize(i);
            benchmark::DoNotOptimize(array.data());
        }
    }
}

static void GrowText_ours(benchmark::State& state)
{
    for (auto _ : state) {
        LStrHandle text = nullptr;
        // Text and array both grow through every length from 1 to 100,000; nothing is reserved in
        // advance.
        for (int32_t i = 1; i <= kSteps; i++)
            if (LStrHandleResize(&text, i))
                abort();
        DSDisposeHandle(text);
    }
}
static void GrowText_peer(benchmark::State& state)
{
    for (auto _ : state) {
        std::string text;
        for (int32_t i = 1; i <= kSteps; i++) {
            text.resize(i);
            benchmark::DoNotOptimize(text.data());
        }
    }
}

static constexpr int32_t kInserted = 10000;
static void InsertAtEnd_ours(benchmark::State& state)
{
    for (auto _ : state) {
        UHandle array = nullptr;
        // The index i is also the number of elements so far. With i = 3 the array holds three, and
        // the new one goes behind them, so no element has to move aside.
        for (int32_t i = 0; i < kInserted; i++)
            if (InsertIntoArray(&array, 1, 8, 8, 0, i, 1))
                abort();
        DSDisposeHandle(array);
    }
}
static void InsertAtEnd_peer(benchmark::State& state)
{
    for (auto _ : state) {
        std::vector<double> array;
        for (int32_t i = 0; i < kInserted; i++) {
            array.insert(array.end(), 0.0);
            benchmark::DoNotOptimize(array.data());
        }
    }
}

// The map of one type, and an array of doubles.
struct Doubles {
    Doubles()
    {
        // Elements of 8 bytes then begin 8 bytes into the array, behind the size of 4 bytes and a
        // gap of 4. RotateDoubles_ours counts on that offset.
        SetDSAlignment(8);
        if (map.AddEntry(TypeMapEntry(GetfD(), 0)))
            abort();
        Fill();
    }
    ~Doubles() { DSDisposeHandle(array); }
    // The constructor calls this with a null handle. The timed calls in FillDoubles_ours find an
    // array that already has its full size, so the first allocation is not measured.
    void Fill()
    {
        const double value = 1.5;
        int32_t size = kDoubles;
        if (InitArray(&map, 0, &value, &array, 1, &size))
            abort();
    }
    DSTM map;
    UHandle array = nullptr;
};

static void FillDoubles_ours(benchmark::State& state)
{
    Doubles doubles;
    for (auto _ : state)
        doubles.Fill();
}
static void FillDoubles_peer(benchmark::State& state)
{
    std::vector<double> doubles(kDoubles);
    for (auto _ : state) {
        // Together with ClobberMemory this makes the compiler assume that the elements are read,
        // so it cannot leave out the fill.
        benchmark::DoNotOptimize(doubles.data());
        std::fill(doubles.begin(), doubles.end(), 1.5);
        benchmark::ClobberMemory();
    }
}

static void RotateDoubles_ours(benchmark::State& state)
{
    Doubles doubles;
    for (auto _ : state)
        RotateArray(kDoubles / 3, kDoubles, *doubles.array + 8, sizeof(double));
}
static void RotateDoubles_peer(benchmark::State& state)
{
    std::vector<double> doubles(kDoubles, 1.5);
    for (auto _ : state) {
        benchmark::DoNotOptimize(doubles.data());
        // The last 333,333 elements come to the front. Five elements a b c d e turned by two would
        // become d e a b c.
        std::rotate(doubles.begin(), doubles.end() - kDoubles / 3, doubles.end());
        benchmark::ClobberMemory();
    }
}

static void CompareDoubles_ours(benchmark::State& state)
{
    // The two arrays are equal throughout, so the comparison finds no difference at which it could
    // stop early.
    Doubles a, b;
    const TDR type = TDRArray(1, GetfD());
    // An array's data is its handle, so the address of the handle is passed and not that of the
    // first element.
    for (auto _ : state)
        benchmark::DoNotOptimize(CompareDataTDR(type, &a.array, &b.array, 0, 1));
}
static void CompareDoubles_peer(benchmark::State& state)
{
    const std::vector<double> a(kDoubles, 1.5), b(a);
    // Compares 8,000,000 bytes. Equal bits are enough here, as both vectors hold nothing but 1.5.
    for (auto _ : state)
        benchmark::DoNotOptimize(memcmp(a.data(), b.data(), kDoubles * sizeof(double)));
}

static void FlattenDoubles_ours(benchmark::State& state)
{
    Doubles doubles;
    const TDR type = TDRArray(1, GetfD());
    // Kept from pass to pass, so only the first starts from null. The std::string of the peer is
    // kept in the same way and reuses its room.
    LStrHandle text = nullptr;
    for (auto _ : state)
        if (FlattenInLStrCore(&text, type, &doubles.array, kFlatDataVersion, 0, GetNonSwappingEndianizer()))
            abort();
    DSDisposeHandle(text);
}
static void FlattenDoubles_peer(benchmark::State& state)
{
    const std::vector<double> doubles(kDoubles, 1.5);
    std::string text;
    for (auto _ : state) {
        text.assign(reinterpret_cast<const char*>(doubles.data()), kDoubles * sizeof(double));
        benchmark::DoNotOptimize(text.data());
    }
}

static void Transpose_ours(benchmark::State& state)
{
    constexpr int32_t kSide = 1000;
    // Two sizes of 4 bytes and a million doubles make 8,000,008 bytes.
    const UHandle matrix = DSNewHClr(8 + 8 * kSide * kSide);
    // Both sizes are 1000. A square matrix keeps its shape when transposed, so every pass does the
    // same work on the result of the one before.
    std::fill_n(reinterpret_cast<int32_t*>(*matrix), 2, kSide);
    for (auto _ : state)
        if (TransposeArray(matrix, 8))
            abort();
    DSDisposeHandle(matrix);
}
static void Transpose_peer(benchmark::State& state)
{
    // The side must be a multiple of kSquare, since the inner loops have no check for the edge:
    // 1000 / 20 gives 50 squares each way.
    constexpr int32_t kSide = 1000, kSquare = 20;
    std::vector<double> from(kSide * kSide), to(kSide * kSide);
    for (auto _ : state) {
        benchmark::DoNotOptimize(to.data());
        // Going square by square keeps the rows that are read and the columns that are written in
        // the cache. The element at row 1, column 2 moves from index 1002 to 2001.
        for (int32_t top = 0; top < kSide; top += kSquare)
            for (int32_t left = 0; left < kSide; left += kSquare)
                for (int32_t r = top; r < top + kSquare; r++)
                    for (int32_t c = left; c < left + kSquare; c++)
                        to[c * kSide + r] = from[r * kSide + c];
        benchmark::ClobberMemory();
    }
}

static std::string SomeText()
{
    std::string text;
    // The sentence has 45 characters, so 22,223 copies make 1,000,035. Each has one "fox", and
    // with "wolf" in its place the text grows to 1,022,258.
    while (text.size() < 1000000)
        text += "The quick brown fox jumps over the lazy dog. ";
    return text;
}
static void Replace_ours(benchmark::State& state)
{
    const std::string text = SomeText();
    for (auto _ : state) {
        // Replacing changes the string, so each pass needs a new copy of the text; the copy is
        // timed here and in the peer.
        LStrHandle string = nullptr;
        // The numbers 3 and 4 are the lengths of the two words and have to change with them.
        if (LStrFromPtr(&string, text.size(), text.data()) || SearchReplaceString(&string, "fox", 3, "wolf", 4, 0, 1, 0, nullptr, nullptr))
            abort();
        DSDisposeHandle(string);
    }
}
static void Replace_peer(benchmark::State& state)
{
    const std::string text = SomeText();
    for (auto _ : state) {
        // A pass that worked on the old result would find no "fox" left to replace.
        std::string result = text;
        boost::replace_all(result, "fox", "wolf");
        benchmark::DoNotOptimize(result.data());
    }
}

BENCHMARK(GrowByOne_ours)->Name("grow by one, 100,000 times/ours");
BENCHMARK(GrowByOne_peer)->Name("grow by one, 100,000 times/peer");
BENCHMARK(GrowText_ours)->Name("a text grows by one, 100,000 times/ours");
BENCHMARK(GrowText_peer)->Name("a text grows by one, 100,000 times/peer");
BENCHMARK(InsertAtEnd_ours)->Name("insert at the end, 10,000 times/ours");
BENCHMARK(InsertAtEnd_peer)->Name("insert at the end, 10,000 times/peer");
BENCHMARK(FillDoubles_ours)->Name("fill 1 million doubles/ours");
BENCHMARK(FillDoubles_peer)->Name("fill 1 million doubles/peer");
BENCHMARK(RotateDoubles_ours)->Name("rotate 1 million doubles/ours");
BENCHMARK(RotateDoubles_peer)->Name("rotate 1 million doubles/peer");
BENCHMARK(CompareDoubles_ours)->Name("compare 1 million doubles/ours");
BENCHMARK(CompareDoubles_peer)->Name("compare 1 million doubles/peer");
BENCHMARK(FlattenDoubles_ours)->Name("flatten 1 million doubles/ours");
BENCHMARK(FlattenDoubles_peer)->Name("flatten 1 million doubles/peer");
BENCHMARK(Transpose_ours)->Name("transpose 1000 x 1000 doubles/ours");
BENCHMARK(Transpose_peer)->Name("transpose 1000 x 1000 doubles/peer");
BENCHMARK(Replace_ours)->Name("replace in a text of 1 MB/ours");
BENCHMARK(Replace_peer)->Name("replace in a text of 1 MB/peer");
