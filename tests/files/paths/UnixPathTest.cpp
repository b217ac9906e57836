/*
 * Checks which paths UnixPath turns into a name for system calls, and that a refused path leaves
 * an error code and an empty text.
 */
#include "files/paths/UnixPath.h"
#include "files/paths/PathTesting.h"
#include "support/DebugLines.h"
#include <gtest/gtest.h>

TEST(UnixPath, IsWhatTheSystemKnowsAPathBy)
{
    // Append takes its text as one name, so these paths get a slash and a zero byte inside a name,
    // which a system path can't express.
    PathRef slash = Unix("/c"), zero = Unix("/c");
    slash.Append("a/b");
    zero.Append(std::string("a\0b", 3));
    // With "/c/" in front this makes 1022 characters, which is still accepted; one more is
    // refused.
    const std::string name(1019, 'n');
    const struct {
        PathRef path;
        MgErr err;
        std::string text;
    } cases[] = {
        {Unix("/"), kNoErr, "/"},           {Unix("/C/a b"), kNoErr, "/c/a b"},     {Unix("/Data/D"), kNoErr, "/Data/D"},
        {Unix("a"), kArgErr, ""},           {PathRef(), kArgErr, ""},               {slash, kArgErr, ""},
        {zero, kArgErr, ""},                {UNC("\\\\host\\a"), kArgErr, ""},      {Unix("/c/" + name), kNoErr, "/c/" + name},
        {Unix("/c/" + name + "n"), kArgErr, ""},
    };
    DebugLines lines;
    for (const auto& c : cases) {
        const UnixPath path(&c.path);
        EXPECT_EQ(path.Error(), c.err) << c.text;
        EXPECT_EQ(std::string(path), c.text);
    }
    EXPECT_EQ(UnixPath(nullptr).Error(), kArgErr);
    EXPECT_EQ(lines.Take().size(), 1u) << "a path that is too long must be reported once";
}
