#include "remotecall/client/ForeignRefs.h"
#include <gtest/gtest.h>
#include <vector>

// All engines count their events from the same number, so equal numbers of two engines mean different events.
TEST(ForeignRefs, GoBackOnlyToTheEngineThatGaveThem)
{
    constexpr uint32_t kEvent = 0x00300000, kIP = 0x0A000001;
    const ForeignRefs::Engine engines[] = {{kIP, 3363}, {kIP, 3364}, {kIP + 1, 3363}};
    ForeignRefs refs;
    for (const ForeignRefs::Engine& giver : engines) {
        const uint32_t here = refs.Received(giver, kEvent);
        EXPECT_EQ(refs.Received(giver, kEvent), here);
        for (const ForeignRefs::Engine& receiver : engines)
            EXPECT_EQ(refs.Sent(receiver, here), receiver == giver ? kEvent : 0);
    }
}

// A program may keep a refnum while the other engine sends thousands of others. The oldest ones are forgotten, so using them fails.
TEST(ForeignRefs, NeverLeadToAnotherReference)
{
    constexpr uint32_t kFirst = 0x00300000, kMany = 200000;
    const ForeignRefs::Engine engine{0x0A000001, 3363};
    ForeignRefs refs;
    std::vector<uint32_t> here;
    for (uint32_t i = 0; i < kMany; i++)
        here.push_back(refs.Received(engine, kFirst + i));
    uint32_t known = 0, wrong = 0;
    for (uint32_t i = 0; i < kMany; i++) {
        const uint32_t theirs = refs.Sent(engine, here[i]);
        known += theirs == kFirst + i;
        wrong += theirs && theirs != kFirst + i;
    }
    EXPECT_EQ(wrong, 0u);
    EXPECT_GE(known, 1u << 16);
    EXPECT_EQ(refs.Sent(engine, here.back()), kFirst + kMany - 1);
}

// A program runs for months with one queue of another engine, which gives it a new event in each round.
TEST(ForeignRefs, AreKeptWhileTheyAreUsed)
{
    constexpr uint32_t kQueue = 0x00300000, kRounds = 70000;
    const ForeignRefs::Engine engine{0x0A000001, 3363};
    ForeignRefs refs;
    const uint32_t queue = refs.Received(engine, kQueue);
    uint32_t lost = 0;
    for (uint32_t round = 1; round <= kRounds; round++) {
        (void)refs.Received(engine, kQueue + round);
        lost += refs.Sent(engine, queue) != kQueue;
    }
    EXPECT_EQ(lost, 0u);
}
