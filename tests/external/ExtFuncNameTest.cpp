/*
 * Checks how wildcards in routine names become this platform's endings, and how names split into
 * library, function and convention.
 */
#include "external/ExtFuncName.h"
#include <gtest/gtest.h>

TEST(ExtFuncName, WildcardsBecomeThisPlatforms)
{
    // One star becomes 32, two become nothing, and a star as file ending becomes out.
    const std::pair<const char*, const char*> names[] = {
        {"lib*.*", "lib32.out"}, {"lib**.*", "lib.out"}, {"my.lib", "my.lib"}, {"a.*:fn:C", "a.out:fn:E"}, {".*", ".32"}, {"", ""},
    };
    for (const auto& [name, expected] : names)
        EXPECT_EQ(ReplaceWildcard(name), expected);
}

TEST(ExtFuncName, HasThreeParts)
{
    ExtFuncName parts;
    ASSERT_TRUE(ParseExtFuncName("lib:fn:F", &parts));
    EXPECT_EQ(parts.library + " " + parts.function, "lib fn");
    EXPECT_TRUE(parts.secondConvention && parts.hasWildcards);
    EXPECT_EQ(MakeExtFuncName({"m.*", "f", false, true}), "m.*:f:E");
    for (const char* bad : {"", "lib", "lib:C", "lib:fn"})
        EXPECT_FALSE(ParseExtFuncName(bad, &parts)) << bad;
}
