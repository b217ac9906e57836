// Long strings beside std::string.
#include "core/memory/MemoryManager.h"
#include "text/strings/JQSubString.h"
#include "text/strings/LString.h"
#include <benchmark/benchmark.h>
#include <string>

namespace {

constexpr int kPieces = 10000;

void AppendOurs(benchmark::State& state)
{
    LStrHandle piece = nullptr;
    MgErr err = CToLHStr("ten bytes.", &piece);
    for (auto _ : state) {
        auto text = reinterpret_cast<LStrHandle>(DSNewHClr(kLStrHeader));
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
BENCHMARK(AppendPeer)->Name("append ten characters 10,000 times through a view/peer");

const std::string kLeft(1000, 'a'), kRight = kLeft;

void CompareOurs(benchmark::State& state)
{
    LStrHandle left = nullptr, right = nullptr;
    if (CToLHStr(kLeft.c_str(), &left) || CToLHStr(kRight.c_str(), &right))
        state.SkipWithError("no memory");
    for (auto _ : state)
        benchmark::DoNotOptimize(LHStrCmp(left, right));
    DSDisposeHandle(left);
    DSDisposeHandle(right);
}
BENCHMARK(CompareOurs)->Name("compare a thousand equal characters/ours");

void ComparePeer(benchmark::State& state)
{
    for (auto _ : state)
        benchmark::DoNotOptimize(kLeft.compare(kRight));
}
BENCHMARK(ComparePeer)->Name("compare a thousand equal characters/peer");

}  // namespace
