/*
 * Covers the map from refnums to counted objects and the pointer that holds a reference. Counted
 * only counts, so the tests can see each reference that the map takes and gives back; Node deletes
 * itself at zero, so a reference dropped too early would destroy it.
 */
#include "hyx/RefCounted.h"
#include "hyx/RefnumMap.h"
#include <gmock/gmock.h>

using namespace fq::hyx;
using testing::ElementsAre;

namespace {

struct Counted {
    int32_t references = 0;
    void addRef() { ++references; }
    void release() { --references; }
};

}  // namespace

TEST(RefnumMap, KeepsRefnumsAndReferencesWhileItGrows)
{
    // Outside the inner block, because the objects must outlive the map and show that its end
    // released them.
    Counted objects[5];
    {
        RefnumMap<Counted> map;
        std::vector<uint32_t> refnums, capacities;
        for (Counted& object : objects) {
            refnums.push_back(map.add(&object));
            capacities.push_back(map.capacity());
        }
        EXPECT_THAT(refnums, ElementsAre(1, 2, 3, 4, 5));
        // A full map grows to twice its capacity plus one: 0, 1, 3, 7.
        EXPECT_THAT(capacities, ElementsAre(1, 3, 3, 7, 7));
        for (uint32_t refnum : refnums) {
            EXPECT_EQ(map.find(refnum), &objects[refnum - 1]);
            EXPECT_EQ(objects[refnum - 1].references, 1);
        }
    }
    for (const Counted& object : objects)
        EXPECT_EQ(object.references, 0);
}

TEST(RefnumMap, ReusesTheSlotThatWasFreedLast)
{
    Counted a, b;
    RefnumMap<Counted> map(4);
    for (int i = 0; i < 3; ++i)
        map.add(&a);
    EXPECT_TRUE(map.remove(1));
    EXPECT_TRUE(map.remove(3));
    EXPECT_FALSE(map.remove(3));
    // Three adds and two removals leave one; the failed removal released nothing.
    EXPECT_EQ(a.references, 1);
    EXPECT_EQ(map.add(&b), 3u);
    EXPECT_EQ(map.add(&b), 1u);
    // With both freed slots taken again, the next unused one follows. A null object gets a refnum
    // too.
    EXPECT_EQ(map.add(nullptr), 4u);
    EXPECT_EQ(map.capacity(), 4u);
    for (uint32_t stale : {0u, 5u, 0xFFFFFFFFu}) {
        EXPECT_EQ(map.find(stale), nullptr) << stale;
        EXPECT_FALSE(map.remove(stale)) << stale;
    }
}

TEST(RefnumMap, EndsWhereRefnumsDo)
{
    EXPECT_EQ(RefnumMap<Counted>::NextCapacity(0x7FFFFFFF), 0xFFFFFFFF);
    // Doubling would wrap here, so the capacity stops at the largest refnum. Only a map already
    // that large throws.
    EXPECT_EQ(RefnumMap<Counted>::NextCapacity(0x80000000), 0xFFFFFFFF);
    EXPECT_THROW(RefnumMap<Counted>::NextCapacity(0xFFFFFFFF), exception::OutOfRange2);
}

TEST(SmartPtr, TakesTheNewReferenceBeforeTheOldOneGoes)
{
    struct Node {
        SmartPtr<Node> next;
        RefCountedThreadSafePolicy count;
        void addRef() { count.increment(); }
        void release()
        {
            if (!count.decrement())
                delete this;
        }
    };
    SmartPtr<Node> node(new Node);
    node->next = new Node;
    Node* second = node->next.get();
    // Releasing the first node destroys the very pointer that is being assigned from.
    node = node->next;  // the first node held the only other reference
    EXPECT_EQ(node.get(), second);
    // A result of 2 shows that node held the only reference.
    EXPECT_EQ(node->count.increment(), 2);
    EXPECT_EQ(node->count.decrement(), 1);
    node = nullptr;
    EXPECT_FALSE(node);
}
