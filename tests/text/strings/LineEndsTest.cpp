/*
 * Converts carriage returns, alone or paired with a line feed, to single line feeds inside a
 * handle, for one-byte and two-byte characters, starting at a byte offset.
 */
#include "text/strings/LineEnds.h"
#include "support/DebugLines.h"
#include "support/Texts.h"
#include <gtest/gtest.h>

namespace {

TEST(LineEnds, BecomeLineFeeds)
{
    struct { const char *text, *expected; } cases[] = {
        {"a\r\nb\rc\n", "a\nb\nc\n"}, {"\n\r\r\n", "\n\n"}, {"\r\r", "\n\n"}, {"\n\n", "\n\n"}, {"a\r", "a\n"},
        {"\r\n\r", "\n\n"}, {"", ""}, {"ab", "ab"}};
    for (const auto& c : cases)
        for (bool wide : {false, true}) {
            // The text starts after the first four bytes, which look like line ends but have to stay.
            std::string text = "\r\n\r\n", expected = text;
            // A wide character is two bytes with the zero high byte first. A pair counts as one
            // line end in either order, so "\n\r\r\n" becomes two line feeds.
            for (const char* p = c.text; *p; p++)
                text += wide ? std::string("\0", 1) + *p : std::string(1, *p);
            for (const char* p = c.expected; *p; p++)
                expected += wide ? std::string("\0", 1) + *p : std::string(1, *p);
            UHandle h = DSNewHandle(uint32_t(text.size()));
            MoveBlock(text.data(), *h, uint32_t(text.size()));
            EXPECT_EQ(StrHConvertToNative(h, 4, wide), kNoErr);
            EXPECT_EQ(std::string(*h, *h + DSGetHandleSize(h)), expected);
            // An offset past the end is an error.
            EXPECT_EQ(StrHConvertFromNative(h, 1000, wide), kArgErr);
            DSDisposeHandle(h);
        }
}

TEST(LineEnds, ReportANullHandle)
{
    DebugLines lines;
    // A null handle only causes a warning; the result is still kNoErr.
    EXPECT_EQ(StrHConvertFromNative(nullptr, 0, 0), kNoErr);
    EXPECT_EQ(lines.Take(), (std::vector<DebugLine>{{kDWarn, "NULL handle in StrHConvertFromNative"}}));
}

}  // namespace
