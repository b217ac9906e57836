/*
 * Checks the dictionaries that turn equal types into one shared object. CheckIn looks a type up or
 * adds it, a collection removes what only the dictionary still holds, and stopping the type
 * manager empties it. The tests also run this on many threads and with allocations refused. Types
 * may be left from elsewhere, so counts are compared with those taken at the start.
 */
#include "types/core/descriptors/Dictionary.h"
#include "core/JQExcept.h"
#include "support/EngineThread.h"
#include "support/FailingMemory.h"
#include "types/core/StartedTypes.h"
#include "types/core/TDHooks.h"
#include "types/core/descriptors/TDValueAttributes.h"
#include "types/core/descriptors/TestKinds.h"
#include "types/kinds/containers/TDCluster.h"
#include <gtest/gtest.h>
#include <list>

namespace {
// All objects of this class have the same hash value.
class Crowded : public TestLeaf {
public:
    using TestLeaf::TestLeaf;
    // Has to make a Crowded again, because a plain TestLeaf would bring back a hash of its own.
    TDImpPtr NewInstance() const override { return new Crowded(GetTypeCode()); }
    uint32_t ComputeHashValue() const override { return 5; }
};
}  // namespace

TEST(Dictionary, EqualTypesAreOneObject)
{
    const TDImpPtr own = TDLabelled(new TestLeaf(kTCInt32), "speed");
    const TDImpPtr first = own->CheckIn(), second = TDLabelled(new TestLeaf(kTCInt32), "speed")->CheckIn();
    // CheckIn leaves the original as it is and returns a separate shared object. Checking in that
    // one gives itself.
    EXPECT_NE(first, own);
    EXPECT_EQ(first, second);
    EXPECT_EQ(first->CheckIn(), first);
    EXPECT_NE(TDLabelled(new TestLeaf(kTCInt32), "Speed")->CheckIn(), first);
    EXPECT_EQ(TDRName("speed").GetImpPtr(), TDRName("speed").GetImpPtr());
    EXPECT_EQ(TDREnum().GetImpPtr(), TDREnum().GetImpPtr());
}

TEST(Dictionary, EqualHashesDoNotMakeEqualTypes)
{
    // With the same hash, only comparing the types can keep them apart. The temporaries can be
    // checked in because another object is handed out for them.
    const TDImpPtr a = Crowded(kTCInt8).CheckIn(), b = Crowded(kTCInt16).CheckIn();
    EXPECT_NE(a, b);
    EXPECT_EQ(Crowded(kTCInt8).CheckIn(), a);
    EXPECT_EQ(Crowded(kTCInt16).CheckIn(), b);
}

// Global, so that the listeners can fill it without capturing anything.
static std::vector<bool> gToldOfCollections;

TEST(Dictionary, WhatNobodyUsesGoes)
{
    const StartedTypes types;
    const uint32_t typesBefore = GTDDictionary().GetHashTableEntries(), namesBefore = GNameDictionary().GetHashTableEntries();
    TDImpPtr kept = TDLabelled(new TestLeaf(kTCInt32), "kept")->CheckIn();
    // Rows are nested: each round of the collection releases the row that the next round can collect.
    TDImpPtr row = TDLabelled(new TestLeaf(kTCInt8), "inner");
    for (int32_t depth = 0; depth < 6; depth++)
        row = (TDWCluster(nullptr) << TDR(row)).GetTDImpPtr();
    row = row->CheckIn();
    // The 8 are the kept leaf, the inner leaf and the six rows around it.
    EXPECT_EQ(GTDDictionary().GetHashTableEntries(), typesBefore + 8);
    row = nullptr;

    SetGarbageCollectingListener([](bool collecting) { gToldOfCollections.push_back(collecting); });
    GarbageCollectDictionaries();
    SetGarbageCollectingListener(nullptr);
    // However many rounds the nested rows take, the listener hears of one start and one end.
    EXPECT_EQ(gToldOfCollections, (std::vector{true, false}));
    EXPECT_EQ(GTDDictionary().GetHashTableEntries(), typesBefore + 1);
    // The label of the kept leaf is still in use, while "inner" has gone with its leaf.
    EXPECT_EQ(GNameDictionary().GetHashTableEntries(), namesBefore + 1);
    EXPECT_EQ(kept->CheckIn(), kept);
}

TEST(Dictionary, ManyThreadsGetOneInstance)
{
    const StartedTypes types;
    static constexpr int32_t kThreads = 8, kTypes = 200;
    // Holds on to each type, so the collections that run in between can't remove it.
    std::vector<std::vector<TDImpPtr>> found(kThreads);
    {
        std::list<EngineThread> threads;
        for (std::vector<TDImpPtr>& own : found)
            threads.emplace_back([&own] {
                for (int32_t i = 0; i < kTypes; i++) {
                    own.push_back(TestLeaf(kTCInt32, i).CheckIn());
                    (void)TDRName(std::to_string(i).c_str());
                    // Each thread collects at 0, 50, 100 and 150, while the others are checking in
                    // types.
                    if (i % 50 == 0)
                        GTDDictionary().DoGarbageCollection();
                }
            });
    }
    for (const auto& own : found)
        EXPECT_EQ(own, found.front());
}

TEST(TypeManager, StopForgetsEverything)
{
    {
        const StartedTypes types;
        (void)TestLeaf(kTCInt32).CheckIn();
        EXPECT_GT(GTDDictionary().GetHashTableEntries(), 0u);
    }
    EXPECT_EQ(GTDDictionary().GetHashTableEntries(), 0u);
    for (const TDTypeFactory* factory : gTypeFactories)
        EXPECT_EQ(factory, nullptr);
    // Starting once more must work after a stop.
    const StartedTypes again;
}

TEST(Dictionary, CollectsWhenMemoryIsShort)
{
    const StartedTypes types;
    for (int32_t i = 0; i < 1000; i++)
        (void)TestLeaf(kTCInt32, i).CheckIn();
    gToldOfCollections.clear();
    // The listener appends while allocations are refused, so the room for its entries has to exist
    // beforehand.
    gToldOfCollections.reserve(4);
    SetGarbageCollectingListener([](bool collecting) { gToldOfCollections.push_back(collecting); });
    gAllocRefuseProc = [](size_t) { return true; };
    GTDDictionary().DoGarbageCollection();
    // Only read here and checked after memory is available again, as a failing check needs memory
    // for its message.
    const uint32_t left = GTDDictionary().GetHashTableEntries();
    GarbageCollectDictionaries();
    gAllocRefuseProc = nullptr;
    SetGarbageCollectingListener(nullptr);
    EXPECT_LT(left, 1000u);
    // Only GarbageCollectDictionaries tells the listener, so the direct call before it leaves no
    // entries.
    EXPECT_EQ(gToldOfCollections, (std::vector{true, false}));
}

TEST(Dictionary, WithoutMemoryATypeIsNotCutShort)
{
    const StartedTypes types;
    // A label that is new to the dictionary makes the check-in allocate a name as well, which
    // gives one more place to fail.
    const TDImpPtr td = TDLabelled(new TestLeaf(kTCInt32), "a label that nobody else has");
    td->SetTypedefAttr(TDWTypedef(QualifiedName("Typedef of this test"), 0).GetImpPtr());
    ForEachFailingAllocation([&] {
        TDImpPtr shared;
        (void)CodeOf([&] { shared = td->CheckIn(); });
        // A failed check-in may give no type at all, but never one that lacks its label or
        // typedef. The rounds end with the first one that gets a type.
        EXPECT_TRUE(!shared || (shared->HasName() && shared->IsTypedef()));
        return shared.IsValid();
    });
}
