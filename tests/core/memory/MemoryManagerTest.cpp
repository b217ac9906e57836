/*
 * Tests the memory manager: handles, which are pointers to a movable data pointer, plain pointers,
 * block functions, statistics, and starting and ending the manager. Most handle tests fill the
 * data with a pattern, resize or copy it, and check that the pattern has survived. The manager is
 * shared by the whole process, so tests that install a procedure or change a mode set it back, and
 * those that end the manager start it again.
 */
#include "core/memory/MemoryManager.h"
#include "core/ServiceRegistry.h"
#include "core/signals/Occurrence.h"
#include "support/DebugLines.h"
#include "support/EngineThread.h"
#include "support/FailingMemory.h"
#include <algorithm>
#include <fstream>
#include <gtest/gtest.h>
#include <numeric>
#include <thread>

namespace {

// Gives the address of the data, not of the handle. Its low 32 bits are enough for the remainders
// taken below.
uint32_t AddressOf(UHandle handle) { return uint32_t(uintptr_t(*handle)); }

// Byte i gets i + 1 modulo 256, so byte 0 is 1 and byte 255 is 0.
void Fill(UHandle handle) { std::iota(*handle, *handle + DSGetHandleSize(handle), uint8_t(1)); }
// Checks only the first `size` bytes, so it also suits a handle that has grown since Fill.
bool IsFilled(UHandle handle, uint32_t size)
{
    for (uint32_t i = 0; i < size; i++)
        if ((*handle)[i] != uint8_t(i + 1))
            return false;
    return true;
}

// Elements that follow a count of 4 or 8 bytes begin at the alignment of their size.
TEST(Handle, AlignsLargeDataBehindItsCount)
{
    // The third number is the length of the count in front of the elements. For 1028 bytes,
    // address + 4 must be a multiple of 16, so the data itself begins 12 bytes past such a
    // multiple. The stricter alignments begin just above 1024 and 1'048'576 bytes.
    struct { uint32_t size, alignment, count; } cases[] = {
        {0, 8, 0}, {13, 8, 0}, {1024, 8, 0}, {1025, 16, 0}, {1028, 16, 4}, {1032, 16, 8}, {1'048'576, 16, 8},
        {1'048'577, 4096, 0}, {1'048'580, 4096, 4}, {1'048'584, 4096, 8}};
    for (const auto& c : cases) {
        UHandle handle = DSNewHandle(c.size);
        ASSERT_NE(handle, nullptr);
        EXPECT_EQ(DSGetHandleSize(handle), c.size);
        EXPECT_EQ((AddressOf(handle) + c.count) % c.alignment, 0u) << c.size;
        EXPECT_EQ((*handle)[c.size], 0) << c.size;
        Fill(handle);
        EXPECT_EQ(DSDisposeHandle(handle), kNoErr);
    }
}

// A 0 follows the data, for functions of C that read texts.
TEST(Handle, KeepsItsDataWhenResized)
{
    // The sizes cross both borders of alignment upwards and downwards. Steps such as 1030 to 1031
    // or 5100 to 5101 change a size only slightly within one range.
    const uint32_t sizes[] = {0, 10, 9, 1024, 1025, 1030, 1031, 5000, 4999, 5100, 5101, 5110, 1'048'577, 1'050'000, 2'000'000, 1'048'578, 1025, 1, 0};
    for (bool clear : {false, true}) {
        UHandle handle = DSNewHClr(0);
        for (uint32_t size : sizes) {
            // Growing keeps all old bytes, shrinking the first `size` of them.
            uint32_t kept = std::min(size, DSGetHandleSize(handle));
            ASSERT_EQ(clear ? DSSetHSzClr(handle, size) : DSSetHandleSize(handle, size), kNoErr);
            ASSERT_EQ(DSGetHandleSize(handle), size);
            ASSERT_TRUE(IsFilled(handle, kept)) << size;
            ASSERT_EQ((*handle)[size], 0) << size;
            // Only the clearing variant promises zeros in the added bytes. On shrinking, kept
            // equals size and the range is empty.
            if (clear) {
                ASSERT_EQ(std::count(*handle + kept, *handle + size, 0), ptrdiff_t(size - kept)) << size;
            }
            // Leaves known data for the next round, and bytes other than 0 that a later clearing
            // growth has to overwrite.
            Fill(handle);
        }
        DSDisposeHandle(handle);
    }
}

TEST(Handle, RefusesWhatIsNone)
{
    UHandle handle = DSNewHandle(8), disposed = DSNewHandle(8);
    DSDisposeHandle(disposed);
    UPtr local = nullptr;
    // In order: a handle already disposed of, an address inside a handle, the data instead of the
    // handle, a pointer variable that is no handle, a small number, and null.
    void* wrong[] = {disposed, reinterpret_cast<char*>(handle) + 2, *handle, &local, reinterpret_cast<void*>(4), nullptr};
    DebugLines lines;
    for (void* h : wrong) {
        EXPECT_EQ(DSCheckHandle(h), kHandleErr);
        EXPECT_FALSE(DSIsValidHandle(h));
    }
    // The two checking functions report by their result alone, while the operations below also
    // write debug lines.
    EXPECT_EQ(lines.Take().size(), 0u);

    // Null counts as nothing to dispose of, so callers needn't test for it.
    EXPECT_EQ(DSDisposeHandle(nullptr), kNoErr);
    EXPECT_EQ(DSDisposeHandle(disposed), kHandleErr);
    EXPECT_EQ(lines.Take(), (std::vector<DebugLine>{{kDWarnInternal, "Memory error 3 in DSDisposeHandle"}}));
    EXPECT_EQ(AZHLock(disposed), kHandleErr);
    EXPECT_EQ(lines.Take(), (std::vector<DebugLine>{{kDWarnInternal, "Memory error 3 in AZHLock"}}));
    EXPECT_EQ(DSGetHandleSize(disposed), 0u);
    EXPECT_EQ(DSSetHandleSize(disposed, 5), kHandleErr);
    EXPECT_EQ(DSSwapHandles(handle, disposed), kHandleErr);
    EXPECT_EQ(DSSwapHandles(handle, handle), kNoErr);
    EXPECT_EQ(lines.Take(), std::vector<DebugLine>(4, {kDAbort, ""}));
    DSDisposeHandle(handle);
}

TEST(Handle, VariablesAreFilledResizedAndCleared)
{
    UHandle h = nullptr;
    EXPECT_EQ(DSSetHandleSizeOrNewHandle(&h, 4), kNoErr);
    // Grows from 4 to 6 bytes, so index 5 is one of the added bytes and must be 0.
    EXPECT_EQ(DSResizeHandleClr(&h, 6), kNoErr);
    EXPECT_EQ((*h)[5], 0);
    EXPECT_EQ(DSCopyBlockToHandle(&h, "abc", 3), kNoErr);
    EXPECT_EQ(DSGetHandleSize(h), 3u);

    UHandle copy = nullptr;
    EXPECT_EQ(DSCopyHandle(&copy, h), kNoErr);
    EXPECT_EQ(BlockCmp(*copy, "abc", 3), 0);
    // DSHandToHand replaces the variable's handle by a duplicate and leaves the first one alive.
    // It is kept here so that it can be disposed of below.
    UHandle original = copy;
    EXPECT_EQ(DSHandToHand(&copy), kNoErr);
    EXPECT_NE(copy, original);
    EXPECT_EQ(BlockCmp(*copy, "abc", 3), 0);
    EXPECT_EQ(DSDisposeHandle(original), kNoErr);

    DebugLines lines;
    EXPECT_EQ(DSCopyHandle(&copy, copy), kNoErr);
    EXPECT_EQ(lines.Take(), (std::vector<DebugLine>{{kDWarnInternal, "Should call DSHandToHand. This is a no-op"}}));
    // The address of a null pointer stands in for a source that isn't a handle.
    UPtr none = nullptr;
    EXPECT_EQ(DSCopyHandle(&copy, &none), kHandleErr);
    EXPECT_EQ(DSGetHandleSize(copy), 3u);  // the bad source has left the copy unchanged
    EXPECT_EQ(DSCopyHandle(&copy, nullptr), kNoErr);
    EXPECT_EQ(copy, nullptr);

    // Size 0 leaves the variable null, whether it held a handle or not. Any other size on a null
    // variable makes a new handle.
    EXPECT_EQ(DSSetHandleSizeOrDispose(&h, 0), kNoErr);
    EXPECT_EQ(h, nullptr);
    EXPECT_EQ(DSSetHandleSizeOrDispose(&h, 0), kNoErr);
    EXPECT_EQ(DSSetHandleSizeOrDispose(&h, 7), kNoErr);
    EXPECT_EQ(DSGetHandleSize(h), 7u);
    EXPECT_EQ(DSDisposeHandleAndClear(&h), kNoErr);
    EXPECT_EQ(DSDisposeHandleAndClear(&h), kNoErr);
    EXPECT_EQ(h, nullptr);
}

TEST(Handle, SwapsAndIsFoundByItsData)
{
    UHandle a = DSNewHandle(1), b = DSNewHandle(2);
    // The swap exchanges the data pointers, not the handles: this address then belongs to b, and a
    // has b's 2 bytes.
    UPtr dataOfA = *a;
    EXPECT_EQ(DSSwapHandles(a, b), kNoErr);
    EXPECT_EQ(DSGetHandleSize(a), 2u);
    EXPECT_EQ(DSRecoverHandle(dataOfA), b);
    DebugLines lines;
    // Only the start of the data leads back to its handle. One byte further gives null and a debug
    // line.
    EXPECT_EQ(DSRecoverHandle(dataOfA + 1), nullptr);
    EXPECT_EQ(lines.Take(), (std::vector<DebugLine>{
                                {kDAbort, "Pointer passed to BRecoverHandle not linked to master pointer!"}}));
    DSDisposeHandle(a);
    DSDisposeHandle(b);
}

TEST(Handle, NeverShrinksWithHighWaterMarks)
{
    UHandle handle = DSNewHandle(20);
    MemSetCheckHighWaterMarks(1);
    // In this mode shrinking reports success but leaves the size at 20, so callers can't rely on
    // the size they asked for.
    EXPECT_EQ(DSSetHandleSize(handle, 10), kNoErr);
    EXPECT_EQ(DSGetHandleSize(handle), 20u);
    // The mode isn't tied to this handle. Left on, it would break tests that expect handles to
    // shrink.
    MemSetCheckHighWaterMarks(0);
    DSDisposeHandle(handle);
}

TEST(Handle, ReportsTheSizeItCannotGet)
{
    // Static, because the lambda below has no captures and could not reach a local variable.
    static std::vector<uint32_t> missing;
    MemSetFullProc([](uint32_t size) { missing.push_back(size); });
    UHandle handle = DSNewHandle(10);
    Fill(handle);
    DebugLines lines;
    // These sizes are so near 2^32 that adding a little overhead in 32 bits would wrap round:
    // 0xFFFFFFFF + 1 is 0, and a tiny block would seem to be enough.
    for (uint32_t size : {0xFFFFFFFFu, 0xFFFFFFF0u, 0xFFFFF000u, 0xFFFFE000u}) {
        EXPECT_EQ(DSNewHandle(size), nullptr);
        EXPECT_EQ(DSSetHandleSize(handle, size), kMemErr);
        EXPECT_EQ(lines.Take(), (std::vector<DebugLine>{{kDWarnInternal, "Memory error 2 in DSSetHandleSize"}}));
        // One entry comes from DSNewHandle and one from DSSetHandleSize, both with the size asked
        // for. The exchange empties the list for the next round.
        EXPECT_EQ(std::exchange(missing, {}), std::vector<uint32_t>(2, size));
    }
    EXPECT_EQ(DSGetHandleSize(handle), 10u);
    EXPECT_TRUE(IsFilled(handle, 10));
    DSDisposeHandle(handle);
    MemSetFullProc(nullptr);
}

// Whichever allocation fails, the handle keeps its old data and stays in its place.
TEST(Handle, SurvivesEveryFailingAllocation)
{
    DebugLines lines;
    ForEachFailingAllocation([] {
        UHandle handle = DSNewHandle(100);
        if (!handle)
            return false;
        Fill(handle);
        bool done = true;
        for (uint32_t size : {500u, 3000u, 9000u, 2'000'000u}) {
            // Remembered because a failed resize must leave this size in force. The loop then goes
            // on from it with the next size.
            uint32_t oldSize = DSGetHandleSize(handle);
            MgErr err = DSSetHandleSize(handle, size);
            EXPECT_EQ(DSGetHandleSize(handle), err ? oldSize : size);
            EXPECT_TRUE(IsFilled(handle, 100));
            done = done && !err;
        }
        UHandle copy = nullptr;
        // The variable is set exactly when the copy succeeds, so disposing of it below is right in
        // both cases.
        EXPECT_EQ(DSCopyHandle(&copy, handle) == kNoErr, copy != nullptr);
        done = done && copy;
        DSDisposeHandle(copy);
        DSDisposeHandle(handle);
        return done;
    });
}

TEST(Handle, GetsSmallerWithoutMemory)
{
    for (const uint32_t size : {900u, 3000u, 2'000'000u})
        for (const uint32_t smaller : {0u, 10u, 800u, 2000u}) {
            // From 900 to 2000 bytes would be growth, which may need memory.
            if (smaller > size)
                continue;
            const UHandle handle = DSNewHandle(size);
            Fill(handle);
            {
                // Refuses allocations only while the handle shrinks. The scope ends before the
                // handle grows to 5000 again.
                const FailingAllocation failing(0);
                EXPECT_EQ(DSSetHandleSize(handle, smaller), kNoErr);
            }
            EXPECT_EQ(DSGetHandleSize(handle), smaller);
            EXPECT_TRUE(IsFilled(handle, smaller));
            EXPECT_EQ(DSSetHSzClr(handle, 5000), kNoErr);
            EXPECT_TRUE(IsFilled(handle, smaller));
            EXPECT_EQ(std::count(*handle + smaller, *handle + 5000, 0), 5000 - smaller);
            DSDisposeHandle(handle);
        }
}

TEST(Memory, MovesBlocksThatOverlap)
{
    constexpr std::string_view kBytes = "0123456789abcdefghijklmnopqrstuvwxyzABCDEFGHIJKLMNOPQRSTUVWXYZ";
    // The source begins at 8 and the target at 0 to 15, so blocks overlap from either side, and at
    // 8 a block is moved onto itself. The expected text is cut from the constant, which no move
    // can disturb.
    for (uint32_t size = 0; size < 40; size++)
        for (uint32_t to = 0; to < 16; to++) {
            std::string bytes(kBytes), expected(kBytes);
            expected.replace(to, size, kBytes.substr(8, size));
            MoveBlock(&bytes[8], &bytes[to], size);
            ASSERT_EQ(bytes, expected) << size << " bytes to " << to;
        }
}

TEST(Memory, ClearsAsManyBytesAsItIsTold)
{
    const std::string before(600, 'x');
    for (uint32_t size = 0; size < 560; size++)
        for (uint32_t start = 1; start < 6; start++) {
            // The x on both sides show a byte cleared too early or too late. The largest case ends
            // at 5 + 559 = 564, well inside the 600.
            std::string bytes = before;
            ClearMem(&bytes[start], size);
            ASSERT_EQ(bytes, std::string(start, 'x') + std::string(size, '\0') + std::string(600 - start - size, 'x')) << size << " from " << start;
        }
    ClearMem(nullptr, 0);
}

TEST(Memory, MovesSwapsAndComparesBlocks)
{
    uint8_t bytes[] = "0123456789";
    MoveBlock(bytes, bytes + 2, 5);
    EXPECT_STREQ((char*)bytes, "0101234789");
    // Exchanges "010" at the start with "347" at index 5.
    SwapBlock(bytes, bytes + 5, 3);
    EXPECT_STREQ((char*)bytes, "3471201089");
    ClearMem(bytes, 2);
    EXPECT_EQ(bytes[1], 0);
    EXPECT_EQ(bytes[2], '7');
    // The result is the difference of the first unequal bytes, taken as unsigned: 'c' - 'd' is -1,
    // and 0xFF - 0x01 is 254.
    EXPECT_EQ(BlockCmp("abc", "abd", 3), -1);
    EXPECT_EQ(BlockCmp("abc", "abd", 2), 0);
    EXPECT_EQ(BlockCmp("\xFF", "\x01", 1), 254);
    const std::string all(100, 'm');
    for (size_t i = 0; i < all.size(); i++) {
        std::string other = all;
        other[i] = 'k';
        // The last byte differs the other way: 'm' - 'k' is 2, but 'm' - 'z' is -13. A comparison
        // that looked at a later difference first would give the wrong number.
        other.back() = i + 1 < all.size() ? 'z' : 'k';
        EXPECT_EQ(BlockCmp(all.data(), other.data(), all.size()), 2) << i;
        EXPECT_EQ(BlockCmp(all.data(), other.data(), i), 0) << i;
    }
}

TEST(Memory, PointersMayBeEmpty)
{
    void* empty = DSNewPtr(0);
    EXPECT_NE(empty, nullptr);
    EXPECT_EQ(DSCheckPtr(empty), kNoErr);
    EXPECT_EQ(DSDisposePtr(empty), kNoErr);
    // Unlike a null handle, a null pointer is an error here.
    EXPECT_EQ(DSDisposePtr(nullptr), kArgErr);
    EXPECT_EQ(DSCheckPtr(nullptr), kHandleErr);
}

TEST(Memory, CountsItsOperations)
{
    MemCounters counters = {};
    MemSetCounters(&counters);
    UHandle handle = DSNewHandle(10);
    DSDisposePtr(DSNewPtr(1));
    EXPECT_EQ(DSSetHandleSize(handle, 12), kNoErr);
    EXPECT_EQ(DSSetHandleSize(handle, 2000), kNoErr);
    DSDisposeHandle(handle);
    MemGetCounters(&counters);
    EXPECT_EQ(counters.newHandles, 1u);
    EXPECT_EQ(counters.newPointers, 1u);
    EXPECT_EQ(counters.resizes, 2u);
    // A lower bound, since the test doesn't fix which of the two resizes has to move data.
    EXPECT_GE(counters.moves, 1u);
}

TEST(Memory, ChecksItselfAndTellsItsStatistics)
{
    MemStatsRec stats;
    EXPECT_EQ(DSMemStats(&stats), kNoErr);
    uint32_t largest = 0, total = 0;
    // Null is accepted for each figure that the caller doesn't want.
    EXPECT_EQ(DSMemStats2(&total, &largest, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr), kNoErr);
    EXPECT_GT(stats.freeTotal, 0u);
    EXPECT_GT(total, 0u);
    EXPECT_GT(largest, 0u);

    DebugLines lines;
    DoHeapCheck();
    auto said = lines.Take();
    ASSERT_EQ(said.size(), 5u);
    EXPECT_EQ(said[0].text, "turning memory checking on");
    // Only the first 14 characters are compared, as the figures behind them vary.
    EXPECT_EQ(said[1].text.substr(0, 14), "Free: totSize ");
    EXPECT_EQ(said[4].text, "turning memory checking off");
}

// The heap check takes the zone's lock. The observer's procedure is called before the lock is taken and after.
TEST(Memory, TellsWhenItsLockIsTaken)
{
    static std::vector<int32_t> heard;
    // The procedure also runs while the lock is held. With room set aside, push_back needs no
    // memory there.
    heard.reserve(100);
    MemSetMutexAccessProc([](int32_t held) { heard.push_back(held); });
    EXPECT_EQ(DSHeapCheck(0), kNoErr);
    MemSetMutexAccessProc(nullptr);
    EXPECT_EQ(heard, (std::vector<int32_t>{0, 1}));
}

// The system ends a thread some time after its work is done. Only then does the thread give back what it has kept of the zone.
TEST(Memory, WaitsForAThreadThatIsJustGivingItsMastersBack)
{
    static std::atomic<std::thread::id> ending;
    static std::atomic<bool> gives, hasEnded, wasAlone;
    gives = hasEnded = wasAlone = false;
    DebugLines lines;
    // Acts only when the ending thread holds the lock. It then waits up to 50 rounds of a
    // millisecond, so that Uninit has time to return too early. If it did, hasEnded would be true
    // and wasAlone false. The wait has a limit because Uninit itself is expected to wait for this
    // thread.
    MemSetMutexAccessProc([](int32_t held) {
        if (!held || std::this_thread::get_id() != ending.load())
            return;
        gives = true;
        for (int32_t i = 0; i < 50 && !hasEnded; i++)
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
        wasAlone = !hasEnded;
    });
    EngineThread thread([] {
        DSDisposeHandle(DSNewHandle(8));
        // Set after the handle's own calls, so that the procedure ignores the locks they take and
        // reacts only to those at the thread's end.
        ending = std::this_thread::get_id();
    });
    // Uninit must begin while the other thread is inside the procedure.
    while (!gives)
        std::this_thread::yield();
    EXPECT_EQ(MemoryManagerService()->Uninit(), kNoErr);
    hasEnded = true;
    thread.Join();
    MemSetMutexAccessProc(nullptr);
    EXPECT_EQ(MemoryManagerService()->Init(), kNoErr);
    EXPECT_TRUE(wasAlone);
}

// Memory isn't released while other threads run: one of an outside library may use handles at any moment.
TEST(Memory, StaysWhileThreadsOfOthersRun)
{
    std::atomic<UHandle> kept = nullptr;
    std::atomic<bool> mayEnd = false;
    std::jthread thread([&] {
        kept = DSNewHandle(8);
        kept.notify_all();
        mayEnd.wait(false);
    });
    kept.wait(nullptr);
    // Reports success although the memory stays: the handle can still be read and disposed of
    // afterwards.
    EXPECT_EQ(MemoryManagerService()->Uninit(), kNoErr);
    EXPECT_EQ(DSGetHandleSize(kept), 8u);
    EXPECT_EQ(DSDisposeHandle(kept), kNoErr);
    mayEnd = true;
    mayEnd.notify_all();
    thread.join();
    EXPECT_EQ(MemoryManagerService()->Init(), kNoErr);
}

// Occurrences that are still in use have a timer thread, which needs the memory manager.
TEST(Memory, StaysWithOccurrencesThatOthersHadAtTheEnd)
{
    ASSERT_EQ(OccurrenceManagerService()->Init(), kNoErr);
    std::atomic<bool> hasBegun = false, mayEnd = false;
    std::jthread thread([&] {
        DSDisposeHandle(DSNewHandle(8));
        hasBegun = true;
        hasBegun.notify_all();
        mayEnd.wait(false);
    });
    hasBegun.wait(false);
    // The other thread still runs here, but has ended before the memory manager's Uninit. What
    // keeps the memory then is the occurrences, not that thread.
    EXPECT_EQ(OccurrenceManagerService()->Uninit(), kNoErr);
    mayEnd = true;
    mayEnd.notify_all();
    thread.join();
    EXPECT_EQ(MemoryManagerService()->Uninit(), kNoErr);
    EXPECT_TRUE(MemIsInited());
    EXPECT_EQ(MemoryManagerService()->Init(), kNoErr);
    EXPECT_EQ(OccurrenceManagerService()->Uninit(), kNoErr);
}

TEST(Memory, EndsWithAReportOfWhatIsLeft)
{
    std::vector<UHandle> handles(60'000);  // more than the blocks hold that exist from the start
    for (UHandle& handle : handles)
        handle = DSNewHandle(1);
    // Disposes of all handles but the first on a thread that didn't create them, and ends that
    // thread before Uninit. The report must therefore name exactly one handle of 1 byte.
    std::thread([&] {
        for (size_t i = 1; i < handles.size(); i++)
            DSDisposeHandle(handles[i]);
    }).join();
    EXPECT_EQ(DSCheckHandle(handles[0]), kNoErr);

    DebugLines lines;
    EXPECT_EQ(MemoryManagerService()->Uninit(), kNoErr);
    EXPECT_FALSE(MemIsInited());
    char address[16];
    snprintf(address, sizeof address, "0x%08x", unsigned(uintptr_t(handles[0])));
    EXPECT_EQ(lines.Take(), (std::vector<DebugLine>{
                                {kDPrintf, "handle " + std::string(address) + ", size 1 still allocated."},
                                {kDPrintf, "Recovered 1 Handles for 1 bytes."}}));
    // After the end, requests give null and old handles are refused.
    EXPECT_EQ(DSNewHandle(1), nullptr);
    EXPECT_EQ(DSCheckHandle(handles[0]), kHandleErr);

    EXPECT_EQ(MemoryManagerService()->Init(), kNoErr);
    UHandle again = DSNewHandle(1);
    EXPECT_EQ(DSDisposeHandle(again), kNoErr);
}

// A damaged unit may ask for a gigabyte of data. Clearing it byte by byte took half a minute on a busy machine.
TEST(MemoryManager, ClearMemoryCostsNothingUntilItIsUsed)
{
    constexpr uint32_t kSize = 256 << 20;
    const auto pagesInUse = [] {
        // The second number in statm counts the resident pages, those that really occupy memory.
        size_t all = 0, used = 0;
        std::ifstream("/proc/self/statm") >> all >> used;
        return used;
    };
    const size_t before = pagesInUse();
    auto* const bytes = static_cast<uint8_t*>(DSNewPClr(kSize));
    ASSERT_TRUE(bytes);
    EXPECT_FALSE(bytes[0] || bytes[kSize / 2] || bytes[kSize - 1]);
    // 256 MB are 65,536 pages of 4096 bytes. The limit is half of them, while clearing by writing
    // would touch them all. The reads above touch three at most.
    EXPECT_LT(pagesInUse(), before + kSize / 4096 / 2);
    EXPECT_EQ(DSDisposePtr(bytes), kNoErr);
}

}  // namespace
