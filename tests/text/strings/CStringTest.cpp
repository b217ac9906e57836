/*
 * Checks comparing, copying and changing the case of C strings. The comparisons are tested for
 * their exact results and not just the sign, and these differ between the functions when one
 * string ends early.
 */
#include "text/strings/CString.h"
#include <gtest/gtest.h>
#include <string>

namespace {

TEST(CString, Compares)
{
    // Bytes count as unsigned: 0xFF against 'a' gives 158, where signed ones would give -98. For a
    // longer first string StrCmp gives 1 but StrCaseCmp the extra letter. Ignoring case, "ABC" and
    // "abd" differ by 'c' - 'd' = -1.
    struct { const char *a, *b; int32_t cmp, caseCmp; } cases[] = {
        {"abc", "abc", 0, 0},
        {"abc", "ab", 1, 'c'},
        {"ab", "abc", -'c', -'c'},
        {"", "", 0, 0},
        {"", "a", -'a', -'a'},
        {"ABC", "abd", 'A' - 'a', -1},
        {"aBC", "Abc", 'a' - 'A', 0},
        {"\xFF", "a", 0xFF - 'a', 0xFF - 'a'},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(StrCmp(c.a, c.b), c.cmp) << c.a << ' ' << c.b;
        EXPECT_EQ(StrCaseCmp(c.a, c.b), c.caseCmp) << c.a << ' ' << c.b;
        EXPECT_EQ(StrEqual(c.a, c.b), c.cmp == 0);
    }
}

TEST(CString, ComparesTheFirstCharacters)
{
    // The count is only a limit, so 5 is fine for shorter strings. Where the first string ends
    // early the result is the other's letter as it stands, -'B' and not -'b', even when case is
    // ignored.
    struct { const char *a, *b; int32_t count, cmp, caseCmp; } cases[] = {
        {"abcd", "abce", 3, 0, 0},
        {"abcd", "abce", 4, -1, -1},
        {"AbC", "aBc", 3, 'A' - 'a', 0},
        {"ab", "a", 5, 1, 1},
        {"a", "aB", 5, -'B', -'B'},
        {"a", "b", 0, 0, 0},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(StrNCmp(c.a, c.b, c.count), c.cmp) << c.a << ' ' << c.b;
        EXPECT_EQ(StrNCaseCmp(c.a, c.b, c.count), c.caseCmp) << c.a << ' ' << c.b;
    }
}

TEST(CString, Copies)
{
    char text[8] = "ab";
    EXPECT_EQ(StrCat(text, "cd"), 4);
    EXPECT_STREQ(text, "abcd");

    // Two letters are copied and the rest of the 4 bytes is filled with zeros, which wipes out the
    // old "cd".
    StrNCpy(text, "xy", 4);
    EXPECT_EQ(std::string(text, 5), std::string("xy\0\0\0", 5));
    StrNCpy(text, "12345", 3);
    EXPECT_EQ(std::string(text, 4), std::string("123\0", 4));
    // A count of 0 writes nothing at all, not even a terminating zero.
    StrNCpy(text, "z", 0);
    EXPECT_EQ(text[0], '1');
}

TEST(CString, ChangesTheCaseOfCountedBytes)
{
    char text[] = "aB\0cD";
    // The count alone sets the end: the zero in the middle doesn't stop the change, and the 'c'
    // behind it becomes 'C'. A negative count changes nothing.
    StrToUpper(text, 4);
    EXPECT_EQ(std::string(text, 5), std::string("AB\0CD", 5));
    StrToLower(text, -1);
    StrToLower(text, 1);
    EXPECT_EQ(text[0], 'a');
    EXPECT_EQ(text[1], 'B');
}

}  // namespace
