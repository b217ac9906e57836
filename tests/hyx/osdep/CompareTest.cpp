/*
 * Checks the comparisons of zero-ended texts and of ranges down to the exact difference they
 * return, as well as the change to lower case.
 */
#include "hyx/StringBase.h"
#include "hyx/osdep/Compare.h"
#include <gtest/gtest.h>

using namespace fq::hyx;
using namespace fq::hyx::osdep;

TEST(Compare, GivesTheFirstDifference)
{
    struct Case { const char *a, *b; int32_t ofTexts, ofRanges; };
    // If one text ends first, the text form subtracts with its terminator, 0 - 'c', while the
    // range form gives the difference in length, 2 - 4 = -2. Against 0xFF, which is no letter, 'B'
    // keeps its case, and bytes count as unsigned: 255 - 66 = 189.
    for (auto [a, b, ofTexts, ofRanges] : {
            Case{"", "", 0, 0}, Case{"Hello", "hELLO", 0, 0}, Case{"abc", "ABD", -1, -1}, Case{"b", "ABCD", 1, 1},
            Case{"ab", "abcd", -'c', -2}, Case{"ABx", "ab", 'x', 1}, Case{"a\xFF", "aB", 0xFF - 'B', 0xFF - 'B'}}) {
        EXPECT_EQ(CompareNoCase(a, b), ofTexts) << a << " " << b;
        EXPECT_EQ(CompareRangeNoCase(a, a + strlen(a), b, b + strlen(b)), ofRanges) << a << " " << b;
    }
    const char16_t greek[] = u"\u03B1", capital[] = u"\u0391";  // the comparison knows no case for Greek letters
    EXPECT_EQ(CompareNoCase(greek, capital), 0x20);
    EXPECT_EQ(CompareRangeNoCase(greek, greek + 1, capital, capital + 1), 0x20);
    EXPECT_EQ(CompareNoCase(u"wide", u"WIDE"), 0);
    EXPECT_EQ(CompareWide(u"ab", u"aB"), 'b' - 'B');
    EXPECT_EQ(CompareWide(u"ab", u"ab"), 0);

    WString text(u"AbC \u0391");
    ToLower(text);
    EXPECT_EQ(text.view(), u"abc \u0391");
}
