/*
 * Takes 5000 random steps on a HeldRefs and on a vector, and requires equal contents and counts
 * after each one. The fixed seed makes a failure repeatable.
 */
#include "remotecall/HeldRefs.h"
#include <algorithm>
#include <gtest/gtest.h>
#include <random>
#include <vector>

// Compares the object with a plain list while references are added and removed in random order.
TEST(HeldRefs, AreKeptInTheOrderInWhichTheyCame)
{
    std::mt19937 random(1);
    HeldRefs refs;
    std::vector<uint32_t> expected;
    for (int step = 0; step < 5000; step++) {
        // With only 64 values, refs are often added twice or removed while they are held.
        const uint32_t ref = random() % 64;
        const bool isHeld = std::ranges::count(expected, ref);
        ASSERT_EQ(refs.Has(ref), isHeld);
        switch (random() % 8) {
        case 0:
            if (!expected.empty()) {
                ASSERT_EQ(refs.TakeLast(), expected.back());
                expected.pop_back();
            }
            break;
        case 1: {
            const auto isMoved = [=](uint32_t each) { return each % 8 == ref % 8; };
            // Must be stable, because moved refs keep their order among themselves: with ref 10,
            // the list 2, 5, 18 becomes 5, 2, 18 and the count is 2.
            const auto moved = std::stable_partition(expected.begin(), expected.end(), [=](uint32_t each) { return !isMoved(each); });
            ASSERT_EQ(refs.MoveToEnd(isMoved), size_t(expected.end() - moved));
            break;
        }
        case 2:
        case 3:
            ASSERT_EQ(refs.Remove(ref), isHeld);
            std::erase(expected, ref);
            break;
        default:
            // Adding a held ref again must neither duplicate nor move it.
            refs.Add(ref);
            if (!isHeld)
                expected.push_back(ref);
        }
        ASSERT_EQ(std::vector<uint32_t>(refs.begin(), refs.end()), expected);
        ASSERT_EQ(refs.Count(), expected.size());
    }
}
