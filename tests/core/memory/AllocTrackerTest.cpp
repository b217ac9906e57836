/*
 * Tests how memory is obtained and given back by operator new, by owners that dispose at the end
 * of a scope, by counted pointers and by singletons. A small counted type records in an int
 * outside itself how it was let go, so the totals tell a release from a deletion.
 */
#include "core/memory/AllocTracker.h"
#include "core/memory/AutoDeletor.h"
#include "core/memory/CountedPtr.h"
#include "support/FailingMemory.h"
#include <gtest/gtest.h>

namespace {

TEST(OperatorNew, FailsAsItsKindDoes)
{
    // Both blocks are alive at once, so they need different addresses even without any bytes.
    const auto empty = std::make_unique<char[]>(0), other = std::make_unique<char[]>(0);
    EXPECT_NE(empty.get(), other.get());
    ForEachFailingAllocation([] {
        int* quiet = new (std::nothrow) int;
        int* loud = nullptr;
        try {
            loud = new int[2];
        } catch (const std::bad_alloc&) {
        }
        bool both = quiet && loud;
        delete quiet;
        delete[] loud;
        return both;
    });
}

struct Counted {
    int* count;
    void AddRef() { ++*count; }
    void Release() { --*count; }
    // Release takes 1 away and the destructor adds 100, so the count tells which of them ran.
    ~Counted() { *count += 100; }
};

TEST(AutoDeletor, DisposesOfWhatItHolds)
{
    UHandle left;
    {
        AutoDSHandle<LStrHandle> text(NewHandleOf<LStr>()), none;
        AutoDSPtr<char*> pointer(static_cast<char*>(DSNewPtr(3)));
        EXPECT_EQ((*text)->cnt, 0);
        EXPECT_EQ(DSSetHandleSizeOrNewHandle(none.Slot(), 5), kNoErr);
        // Detach takes the handle from its owner. It outlives the scope and has to be disposed of
        // by hand below.
        left = reinterpret_cast<UHandle>(none.Detach());
    }
    EXPECT_EQ(DSGetHandleSize(left), 5u);
    DSDisposeHandle(left);

    int count = 0;
    { AutoPtr<Counted> object(new Counted{&count}), null; }
    EXPECT_EQ(count, 100);
    Counted released{&count};
    { AutoRelease<Counted> object(&released); }
    // 100 - 1: the object is on the stack, so its owner may release it but not delete it.
    EXPECT_EQ(count, 99);
    { AutoArray<Counted> array(new Counted[2]{{&count}, {&count}}); }
    EXPECT_EQ(count, 299);
}

TEST(CountedPtr, HoldsOneReferenceEach)
{
    int a = 1, b = 1;
    Counted first{&a}, second{&b};
    {
        CountedPtr<Counted> p(&first), q(p), r;
        // 1 from the start, and one each for p and q.
        EXPECT_EQ(a, 3);
        p = &second;
        q = p;
        r = std::move(p);
        EXPECT_EQ(a, 1);
        // Assigning the pointer it already holds must leave the count at 3: 1 from the start, q,
        // and r, which took over p's reference.
        q = q.Get();
        EXPECT_EQ(b, 3);
        q = nullptr;
        EXPECT_EQ(r.Get(), &second);
    }
    EXPECT_EQ(b, 1);
}

struct Single { int value = 4; };

TEST(Singletons, AreChainedForTheirDeletors)
{
    auto first = GetModularizationInterface<Single>();
    EXPECT_EQ(first->value, 4);
    EXPECT_EQ(GetModularizationInterface<Single>(), first);
    MGPlacementDeletor* head = gPlacementDeletors;
    std::vector<int> numbers = {1, 2};
    MGRegisterPlacementDelete(&numbers);
    EXPECT_EQ(gPlacementDeletors->Next(), head);
}

}  // namespace
