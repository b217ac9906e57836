// Descriptors pass from hand to hand in every call that touches typed data. TDR and TDW are such a pointer.
#include "types/core/descriptors/TDRefPtr.h"
#include <benchmark/benchmark.h>
#include <memory>
#include <thread>

namespace {

class Object : public TDRefCountedObj {};
using ObjectPtr = TDRefPtr<Object>;

// The standard library counts without atomic operations until a second thread has started.
const bool kThreadsHaveRun = (std::thread([] {}).join(), true);

template <class Pointer> void CopyAndDrop(benchmark::State& state, const Pointer& pointer)
{
    for (auto _ : state) {
        Pointer copy = pointer;
        benchmark::DoNotOptimize(copy);
    }
}

template <class Pointer> void Reassign(benchmark::State& state, const Pointer& first, const Pointer& second)
{
    Pointer pointer = first;
    for (auto _ : state) {
        pointer = second;
        benchmark::DoNotOptimize(pointer);
        pointer = first;
        benchmark::DoNotOptimize(pointer);
    }
}

}  // namespace

BENCHMARK_CAPTURE(CopyAndDrop, ours, ObjectPtr(new Object));
BENCHMARK_CAPTURE(CopyAndDrop, peer, std::make_shared<int>());
BENCHMARK_CAPTURE(Reassign, ours, ObjectPtr(new Object), ObjectPtr(new Object));
BENCHMARK_CAPTURE(Reassign, peer, std::make_shared<int>(), std::make_shared<int>());
