/*
 * Tests that memory can still be had while a LettingGo object exists, even when allocations are
 * refused. One test tries each kind of allocation with and without such an object, the other
 * counts how many refusals the reserve outlasts.
 */
#include "core/memory/LettingGo.h"
#include "core/memory/MemoryManager.h"
#include "support/FailingMemory.h"
#include <memory>

namespace {

// Disposes of the block at once. A null block ends the test before dispose is called.
template <class Block> bool IsThere(Block* block, MgErr (*dispose)(Block*))
{
    return block && dispose(block) == kNoErr;
}

}  // namespace

TEST(LettingGo, HasMemoryThatOthersLack)
{
    const struct {
        const char* name;
        bool (*allocate)();
    } kinds[] = {
        {"pointer", [] { return IsThere(DSNewPtr(100), DSDisposePtr); }},
        {"cleared pointer", [] { return IsThere(DSNewPClr(100), DSDisposePtr); }},
        {"handle", [] { return IsThere<void>(DSNewHandle(100), DSDisposeHandle); }},
        {"large handle", [] { return IsThere<void>(DSNewHandle(5000), DSDisposeHandle); }},
        {"object", [] { return std::unique_ptr<int>(new (std::nothrow) int) != nullptr; }},
    };
    for (const auto& kind : kinds) {
        {
            const FailingAllocation failing(0);
            EXPECT_FALSE(kind.allocate()) << kind.name;
        }
        const LettingGo reserve;
        const FailingAllocation failing(0);
        EXPECT_TRUE(kind.allocate()) << kind.name;
        // Without this, a kind of allocation that was never refused would pass too.
        EXPECT_TRUE(FailingAllocation::HasFailed()) << kind.name;
    }
}

// Releasing data may take memory from the reserve until that is empty. The reserve is full again for the next release.
TEST(LettingGo, EndsWhereTheReserveDoes)
{
    static int32_t left;
    // The hook refuses that many attempts and then lets them pass. After 5 refusals the sixth
    // attempt succeeds, after 6 there is no block. The last 6 follows a round that succeeded.
    for (const int32_t refused : {6, 5, 6}) {
        const LettingGo outer;
        const LettingGo inner;
        left = refused;
        gAllocRefuseProc = [](size_t) { return left-- > 0; };
        void* const block = DSNewPtr(100);
        gAllocRefuseProc = nullptr;
        EXPECT_EQ(block != nullptr, refused == 5);
        DSDisposePtr(block);
    }
}
