/*
 * Times handles and mutexes of the engine beside malloc, realloc and a standard mutex. The first
 * pairs work on a single block or lock in each pass. The last pair replaces one small block among
 * many live ones, to show whether the cost rises with their number. There the blocks belong to
 * LiveHandles and LiveBlocks, which allocate them before the timed loop.
 */
#include "core/memory/MemoryManager.h"
#include "core/threads/ThMutex.h"
#include "support/Kept.h"
#include <benchmark/benchmark.h>
#include <cstdlib>
#include <mutex>
#include <vector>

namespace {

void NewHandle(benchmark::State& state)
{
    for (auto _ : state)
        benchmark::DoNotOptimize(DSDisposeHandle(DSNewHandle(64)));
}
void Malloc(benchmark::State& state)
{
    for (auto _ : state) {
        void* block = malloc(64);
        // Without this the compiler may remove the malloc and free as a pair that has no effect.
        benchmark::DoNotOptimize(block);
        free(block);
    }
}
BENCHMARK(NewHandle)->Name("new and dispose handle of 64 bytes/ours")->Threads(1)->Threads(8)->UseRealTime();
BENCHMARK(Malloc)->Name("new and dispose handle of 64 bytes/peer")->Threads(1)->Threads(8)->UseRealTime();

constexpr uint32_t kLargest = 1 << 20;

void GrowHandle(benchmark::State& state)
{
    for (auto _ : state) {
        UHandle handle = DSNewHandle(16);
        // Starts at 16 bytes and doubles 16 times, from 32 up to 1,048,576, the limit included.
        for (uint32_t size = 32; size <= kLargest; size *= 2)
            if (DSSetHandleSize(handle, size))
                state.SkipWithError("no memory");
        DSDisposeHandle(handle);
    }
}
void Realloc(benchmark::State& state)
{
    for (auto _ : state) {
        void* block = malloc(16);
        for (uint32_t size = 32; size <= kLargest; size *= 2)
            block = realloc(block, size);
        free(block);
    }
}
BENCHMARK(GrowHandle)->Name("grow handle to 1 MB by doubling/ours")->Threads(1)->Threads(8)->UseRealTime();
BENCHMARK(Realloc)->Name("grow handle to 1 MB by doubling/peer")->Threads(1)->Threads(8)->UseRealTime();

void LockThMutex(benchmark::State& state)
{
    // Static, so that one mutex is created and all eight threads compete for it.
    static ThMutex mutex = [] {
        ThMutex created;
        return ThMutexCreate(&created, "bench") ? nullptr : created;
    }();
    for (auto _ : state) {
        ThMutexAcquire(mutex);
        ThMutexRelease(mutex);
    }
}
void LockStdMutex(benchmark::State& state)
{
    static std::recursive_mutex mutex;
    for (auto _ : state) {
        mutex.lock();
        mutex.unlock();
    }
}
BENCHMARK(LockThMutex)->Name("lock and unlock mutex/ours")->Threads(1)->Threads(8)->UseRealTime();
BENCHMARK(LockStdMutex)->Name("lock and unlock mutex/peer")->Threads(1)->Threads(8)->UseRealTime();

// What one more costs, and a check of any, while so many handles are alive.
struct LiveHandles {
    explicit LiveHandles(int64_t count) : handles(size_t(count))
    {
        for (UHandle& handle : handles)
            handle = DSNewHandle(8);
    }
    // AmongLiveHandles puts a new handle into each slot it empties, so every slot still has one to
    // dispose of here.
    ~LiveHandles()
    {
        for (UHandle handle : handles)
            DSDisposeHandle(handle);
    }
    std::vector<UHandle> handles;
};
void AmongLiveHandles(benchmark::State& state)
{
    std::vector<UHandle>& handles = Kept<LiveHandles>(state.range(0)).handles;
    size_t next = 0;
    for (auto _ : state) {
        // The step 7919 shares no factor with the counts, which are powers of ten, so every slot
        // is visited before one comes again. With 100 handles the order is 19, 38, 57, 76, 95, 14.
        next = (next + 7919) % handles.size();
        DSDisposeHandle(handles[next]);
        handles[next] = DSNewHandle(8);
    }
}
struct LiveBlocks {
    explicit LiveBlocks(int64_t count) : blocks(size_t(count))
    {
        for (void*& block : blocks)
            block = malloc(8);
    }
    ~LiveBlocks()
    {
        for (void* block : blocks)
            free(block);
    }
    std::vector<void*> blocks;
};
void AmongLiveBlocks(benchmark::State& state)
{
    std::vector<void*>& blocks = Kept<LiveBlocks>(state.range(0)).blocks;
    size_t next = 0;
    for (auto _ : state) {
        next = (next + 7919) % blocks.size();
        // The slot is refilled at once; a pointer left in it would be freed a second time later.
        free(blocks[next]);
        blocks[next] = malloc(8);
    }
}
// The counts are 100, 1000, 10,000 and 100,000.
BENCHMARK(AmongLiveHandles)->Name("dispose and new among live ones/ours")->RangeMultiplier(10)->Range(100, 100'000);
BENCHMARK(AmongLiveBlocks)->Name("dispose and new among live ones/peer")->RangeMultiplier(10)->Range(100, 100'000);

}  // namespace
