/*
 * Runs random additions and removals on ServedUnits and on a plain vector side by side, and
 * compares both after each step. The vector keeps the order of addition, so its first entry for a
 * unit is the oldest. At the end TakeAll has to empty the units from the newest to the oldest.
 */
#include "panels/serving/ServedUnits.h"
#include <algorithm>
#include <gtest/gtest.h>
#include <random>

// Compares the results with a search through a plain list. Some units have several numbers.
TEST(ServedUnits, AreFoundByTheOldestOfTheirNumbers)
{
    constexpr uint32_t kNumbers = 32, kUnits = 8;
    // Made-up addresses 16, 32 and so on up to 128, used only as distinct keys that are not null.
    const auto unitOf = [](uint32_t i) { return reinterpret_cast<Gexon*>(uintptr_t((i + 1) * 16)); };
    std::mt19937 random(1);
    ServedUnits units;
    std::vector<ServedUnit> expected;
    const auto expectAll = [&] {
        ASSERT_EQ(units.Count(), expected.size());
        for (uint32_t i = 0; i < kUnits; i++) {
            const auto oldest = std::ranges::find(expected, unitOf(i), &ServedUnit::unit);
            ASSERT_EQ(units.ServerRefnumOfKQ(unitOf(i)), oldest == expected.end() ? 0 : oldest->ref);
        }
        for (const ServedUnit& each : expected)
            ASSERT_EQ(units.Find(each.ref)->name, each.name);
    };
    for (int step = 0; step < 1000; step++) {
        // A number that is present gets removed and an absent one gets added, so the list keeps
        // growing and shrinking.
        const uint32_t ref = 1 + random() % kNumbers;
        const bool isThere = std::erase_if(expected, [=](const ServedUnit& each) { return each.ref == ref; });
        ASSERT_EQ(units.Remove(ref), isThere);
        ASSERT_FALSE(units.Find(ref));
        if (!isThere) {
            expected.push_back({ref, unitOf(random() % kUnits), std::to_string(step), false, false});
            ASSERT_EQ(units.Add(expected.back()), kNoErr);
        }
        ASSERT_NO_FATAL_FAILURE(expectAll());
    }
    ASSERT_FALSE(expected.empty());
    units.TakeAll([&](const ServedUnit& unit) {
        EXPECT_EQ(unit.name, expected.back().name);
        // The entry goes before the comparison, because the unit must already be out of the
        // container when the callback runs.
        expected.pop_back();
        expectAll();
    });
    EXPECT_TRUE(expected.empty());
}
