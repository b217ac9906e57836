// Long strings beside std::string.
#include "core/lists/Sorting.h"
#include "core/memory/MemoryManager.h"
#include "text/strings/JQSubString.h"
#include "text/strings/LString.h"
#include <benchmark/benchmark.h>
#include <cstdlib>
#include <cstring>
#include <string>
#include <vector>

namespace {

constexpr int kPieces = 10000;

void AppendOurs(benchmark::State& state)
{
    LStrHandle piece = nullptr;
    MgErr err = CToLHStr("ten bytes.", &piece);
    for (auto _ : state) {
        // A cleared header alone is a text of length zero, so each round appends from the start.
        auto text = reinterpret_cast<LStrHandle>(DSNewHClr(kLStrHeader));
        // If the piece could not be made, err is set already and this loop never touches *piece;
        // the failure is reported after the rounds.
        for (int i = 0; i < kPieces && !err; i++)
            err = LStrAppendLStrEfficient(text, *piece);
        DSDisposeHandle(text);
    }
    if (err)
        state.SkipWithError("no memory");
    DSDisposeHandle(piece);
}
BENCHMARK(AppendOurs)->Name("append ten characters 10,000 times/ours");

void AppendToView(benchmark::State& state)
{
    LStrHandle text = nullptr;
    for (auto _ : state) {
        for (int i = 0; i < kPieces; i++)
            if (JQSubString(&text).Append("ten bytes.", 10))
                return state.SkipWithError("no memory");
        DSDisposeHandleAndClear(&text);
    }
}
BENCHMARK(AppendToView)->Name("append ten characters 10,000 times through a view/ours");

void AppendPeer(benchmark::State& state)
{
    size_t length = 10;
    benchmark::DoNotOptimize(length);  // who appends seldom knows it beforehand
    for (auto _ : state) {
        std::string text;
        for (int i = 0; i < kPieces; i++)
            text.append("ten bytes.", length);
        benchmark::DoNotOptimize(text.data());
    }
}
BENCHMARK(AppendPeer)->Name("append ten characters 10,000 times/peer");
// The peer's function once more under a second name, since a row finds its other side by name.
BENCHMARK(AppendPeer)->Name("append ten characters 10,000 times through a view/peer");

// Equal, so that no difference ends the comparison early: all thousand characters count.
const std::string kLeft(1000, 'a'), kRight = kLeft;

void CompareLongOurs(benchmark::State& state)
{
    LStrHandle left = nullptr, right = nullptr;
    // After SkipWithError the loop below runs no round, so a missing handle is not compared.
    if (CToLHStr(kLeft.c_str(), &left) || CToLHStr(kRight.c_str(), &right))
        state.SkipWithError("no memory");
    for (auto _ : state)
        benchmark::DoNotOptimize(LHStrCmp(left, right));
    DSDisposeHandle(left);
    DSDisposeHandle(right);
}
BENCHMARK(CompareLongOurs)->Name("compare a thousand equal characters/ours");

void CompareLongPeer(benchmark::State& state)
{
    for (auto _ : state)
        benchmark::DoNotOptimize(kLeft.compare(kRight));
}
BENCHMARK(CompareLongPeer)->Name("compare a thousand equal characters/peer");

// Names as programs have them: the first characters are alike. Ours are an array's elements, as compiled code sorts and searches them; the peer's
// have their lengths, too.
constexpr int kNames = 1000;
struct PlainText {
    int32_t length;
    char text[20];
};
struct Names {
    Names()
    {
        for (int i = 0; i < kNames; i++) {
            // Mixes the order without repeating a name: 7919 and 1000 have no common divisor, so
            // the remainders for the 1000 values of i all differ. For i = 1 that is 919 * 13,
            // channel 11947; for i = 2 it is 838 * 13, channel 10894. The longest name has 13
            // characters, which fit the 20 of PlainText.
            const std::string name = "channel " + std::to_string(i * 7919 % kNames * 13);
            PlainText& text = plain.emplace_back(PlainText{int32_t(name.size()), {}});
            memcpy(text.text, name.data(), name.size());
            if (LStrFromPtr(&ours.emplace_back(), int32_t(name.size()), name.data()))
                abort();
        }
        // Only now, as plain may move its elements when it grows, and addresses taken earlier
        // would go stale.
        for (const PlainText& text : plain)
            peers.push_back(&text);
    }
    std::vector<LStrHandle> ours;
    std::vector<PlainText> plain;
    std::vector<const PlainText*> peers;
};
// Made at the first call and shared by the rows that sort and search; const, so sorting has to
// work on a copy.
const Names& TheNames()
{
    static const Names names;
    return names;
}

int32_t CompareOurs(const void* a, const void* b) { return LHStrCmp(*static_cast<const LStrHandle*>(a), *static_cast<const LStrHandle*>(b)); }
int ComparePlain(const void* a, const void* b)
{
    const PlainText &left = **static_cast<const PlainText* const*>(a), &right = **static_cast<const PlainText* const*>(b);
    // The common length is compared first, then the shorter name wins: channel 13 and channel 130
    // agree in 10 characters, and 10 - 11 is negative.
    const int difference = memcmp(left.text, right.text, size_t(left.length < right.length ? left.length : right.length));
    return difference ? difference : left.length - right.length;
}

void SortOurs(benchmark::State& state)
{
    for (auto _ : state) {
        // The sort works in place, so each round needs the mixed order again. Only the handles are
        // copied, not the characters.
        std::vector<LStrHandle> names = TheNames().ours;
        QSort2(names.data(), kNames, sizeof names[0], sizeof names[0], CompareOurs);
        benchmark::DoNotOptimize(names.data());
    }
}
void SortPeer(benchmark::State& state)
{
    for (auto _ : state) {
        std::vector<const PlainText*> names = TheNames().peers;
        qsort(names.data(), kNames, sizeof names[0], ComparePlain);
        benchmark::DoNotOptimize(names.data());
    }
}
BENCHMARK(SortOurs)->Name("sort 1000 names/ours");
BENCHMARK(SortPeer)->Name("sort 1000 names/peer");

// Each is compared with the last one, as who looks for it does.
template <class Name> void FindLast(benchmark::State& state, const std::vector<Name>& names, int32_t (*compare)(const void*, const void*))
{
    for (auto _ : state) {
        // Ends at 1, as no two names are alike and the last one meets itself. Counting makes use
        // of every result, so no comparison can be dropped.
        int equal = 0;
        for (const Name& name : names)
            equal += !compare(&name, &names.back());
        benchmark::DoNotOptimize(equal);
    }
}
void FindOurs(benchmark::State& state) { FindLast(state, TheNames().ours, CompareOurs); }
void FindPeer(benchmark::State& state) { FindLast(state, TheNames().peers, ComparePlain); }
BENCHMARK(FindOurs)->Name("compare a name with 1000 others/ours");
BENCHMARK(FindPeer)->Name("compare a name with 1000 others/peer");

}  // namespace
