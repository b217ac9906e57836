/*
 * Checks decisions that depend on packed version numbers: whether data needs a change of format
 * applied, which version matches another branch, and when types may be given as indices. Tables
 * list the inputs beside the expected answers. The index rules also depend on the flags in
 * JQDataOptions.
 */
#include "types/core/variants/DataVersion.h"
#include "types/core/variants/JQDataOptions.h"
#include "types/core/saved/TMTypeList.h"
#include <gtest/gtest.h>

TEST(DataVersion, ChangesReachedNewerBranchesLater)
{
    // Comparing the numbers alone isn't enough. 0x10002005 is above both 0x09006021 and
    // 0x09006050, yet only the second change still has to be applied.
    static constexpr struct {
        uint32_t data, change;
        bool mutate;
    } cases[] = {
        {0x10002005, 0x09006021, false}, {0x10002005, 0x09006050, true},  {0x10002200, 0x09009000, true},
        {0x09002009, 0x08606000, false}, {0x09002008, 0x08606000, true},  {0x08602038, 0x08602039, true},
        {0x08602039, 0x08602039, false}, {0x10002005, 0x08604005, false},
    };
    for (const auto& c : cases)
        EXPECT_EQ(VersionShouldMutate(c.data, c.change), c.mutate) << std::hex << c.data << " " << c.change;
    EXPECT_EQ(GetBranchCompatibleVersion(0x09008023), 0x10002105u);
    EXPECT_EQ(GetBranchCompatibleVersion(0x08606004), 0x08606004u);
}

TEST(DataVersion, TypeIndicesNeedAVersionThatKnowsThem)
{
    TMTypeList list;
    // In the third row noTypes drops the given list, but indices stay in use.
    static const struct {
        uint32_t version;
        bool shared, noTypes, collect, suppress, keepsList, usesIndices;
    } cases[] = {
        {0x10008000, true, false, false, false, true, true},   {0x08602038, true, false, true, false, false, false},
        {0x10008000, true, true, false, false, false, true},   {0x10008000, false, false, true, false, false, true},
        {0x10008000, false, false, false, false, false, false}, {0x10008000, true, true, true, true, false, false},
    };
    for (const auto& c : cases) {
        JQDataOptions options(c.shared ? &list : nullptr, nullptr, c.version, c.noTypes, c.collect);
        // Set after construction, so it affects UsesTypeIndices but not whether the list was kept.
        options.suppressIndices = c.suppress;
        EXPECT_EQ(options.sharedTypes != nullptr, c.keepsList) << &c - cases;
        EXPECT_EQ(options.UsesTypeIndices(), c.usesIndices) << &c - cases;
    }
}
