/*
 * Checks the counting pointer and the remembered hash of the objects it points to. Counted keeps
 * gAlive equal to the number of living objects, so a leak or a second deletion shows up there.
 */
#include "types/core/descriptors/TDRefPtr.h"
#include <gtest/gtest.h>
#include <thread>
#include <vector>

namespace {
int32_t gAlive;

class Counted : public TDRefCountedHashedObj {
public:
    Counted() { gAlive++; }
    ~Counted() override { gAlive--; }
    // Each computation gives a new number, so a repeated 1 proves that the hash was remembered.
    uint32_t ComputeHashValue() const override { return ++m_computed; }

    TDRefPtr<Counted> m_next;
    mutable uint32_t m_computed = 0;
};
using CountedPtr = TDRefPtr<Counted>;
}  // namespace

TEST(TDRefPtr, LastPointerDeletesOnce)
{
    CountedPtr a = new Counted;
    CountedPtr b = a, c;
    c = b;
    EXPECT_EQ(a->RefCount(), 3);
    // Self-assignment, written so that compilers do not warn about it.
    c = *&c;
    b = c;  // b already points to this object
    EXPECT_EQ(a->RefCount(), 3);
    CountedPtr moved = std::move(c);
    a = nullptr;
    b = nullptr;
    // The pointer is already empty and must not release anything again.
    b = nullptr;
    EXPECT_EQ(moved->RefCount(), 1);
    EXPECT_EQ(gAlive, 1);
    moved = CountedPtr();
    EXPECT_EQ(gAlive, 0);
}

// The new object is kept alive only by the old one, which is released by the assignment.
TEST(TDRefPtr, TakesMemberOfItsOwnObject)
{
    CountedPtr chain = new Counted;
    chain->m_next = new Counted;
    chain = chain->m_next;
    EXPECT_EQ(gAlive, 1);
    EXPECT_EQ(chain->RefCount(), 1);

    chain->m_next = new Counted;
    // The source lies inside the object that this assignment deletes, so it must be emptied first.
    chain = std::move(chain->m_next);
    EXPECT_EQ(gAlive, 1);
}

TEST(TDRefPtr, CountsOnAllThreads)
{
    {
        const CountedPtr shared = new Counted;
        std::vector<std::thread> threads;
        for (int i = 0; i < 4; i++)
            threads.emplace_back([&shared] {
                // In total 20000 copies are made and dropped. Lost updates would leave a count
                // other than 1.
                for (int n = 0; n < 5000; n++)
                    CountedPtr copy = shared;
            });
        for (std::thread& thread : threads)
            thread.join();
        EXPECT_EQ(shared->RefCount(), 1);
    }
    EXPECT_EQ(gAlive, 0);
}

TEST(TDRefCountedHashedObj, KeepsHashUntilCleared)
{
    const CountedPtr object = new Counted;
    EXPECT_EQ(object->GetHashValue(), 1u);
    EXPECT_EQ(object->GetHashValue(), 1u);
    object->ClearHash();
    EXPECT_EQ(object->GetHashValue(), 2u);
}
