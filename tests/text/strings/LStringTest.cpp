/*
 * Checks strings that store a four-byte count in front of their text, and arrays of handles to
 * such strings. Functions that may create or give up a string take the address of its handle, and
 * an empty result of theirs is a null handle. Functions that take the handle itself change the
 * string behind it. The tests also cover sources inside the target, unaligned strings and failing
 * allocations, after which the old text must still be there.
 */
#include "text/strings/LString.h"
#include "support/DebugLines.h"
#include "support/FailingMemory.h"
#include "support/Texts.h"
#include <gtest/gtest.h>

namespace {

// The comparisons may return any difference, such as -2, so only the sign is compared with the
// tables.
int32_t Sign(int32_t n) { return (n > 0) - (n < 0); }

TEST(LString, Compares)
{
    // "-" stands for a null text.
    struct { const char *a, *b; int32_t cmp, caseCmp; } cases[] = {
        {"-", "", 0, 0},  {"-", "-", 0, 0},  {"-", "a", -1, -1},       {"ab", "-", 1, 1},
        {"ab", "abc", -1, -1}, {"b", "abc", 1, 1}, {"ABC", "abc", -1, 0}, {"\xE9", "a", 1, 1},
    };
    // A null text equals an empty one. "\xE9" must sort after "a", which needs bytes compared as
    // unsigned; as a signed char it would be negative.
    for (const auto& c : cases) {
        LText a(c.a), b(c.b);
        LStrHandle left = c.a[0] == '-' ? nullptr : a.h, right = c.b[0] == '-' ? nullptr : b.h;
        const LStr *leftText = left ? *left : nullptr, *rightText = right ? *right : nullptr;
        EXPECT_EQ(Sign(LStrCmp(leftText, rightText)), c.cmp) << c.a << ' ' << c.b;
        EXPECT_EQ(Sign(LStrCaseCmp(leftText, rightText)), c.caseCmp) << c.a << ' ' << c.b;
        EXPECT_EQ(Sign(LHStrCmp(left, right)), c.cmp) << c.a << ' ' << c.b;
        EXPECT_EQ(Sign(LHStrCaseCmp(left, right)), c.caseCmp) << c.a << ' ' << c.b;
        EXPECT_EQ(LHStrEqual(left, right), c.cmp == 0);
    }
    // Where the common part is equal, the result is the difference in length: 3 - 5 = -2. A null
    // pointer counts as empty below, even with a length of 5.
    EXPECT_EQ(PtrLenStrCmp("abcde", 3, "abcde", 5), -2);
    EXPECT_EQ(PtrLenStrCmp(nullptr, 5, "", 0), 0);
    EXPECT_EQ(PStrLStrCaseCmp(PText("AB"), *LText("abcd").h), -2);
}

TEST(LString, ConvertsToCStrings)
{
    char text[8];
    LText hello("hello"), zero(std::string_view("a\0b", 3));
    int32_t length = -1;
    EXPECT_EQ(LToCStr(*hello.h, text), 5);
    EXPECT_STREQ(text, "hello");
    // The size includes the terminator, so 4 leaves room for three characters.
    EXPECT_EQ(LToCStrN(*hello.h, text, 4), 3);
    EXPECT_STREQ(text, "hel");
    // With a size of 0 nothing is looked at, and the length keeps its -1.
    EXPECT_EQ(LToCStrNCheckNul(*zero.h, text, 0, &length), kNoErr);
    EXPECT_EQ(length, -1);
    EXPECT_EQ(LToCStrNCheckNul(*zero.h, text, 2, &length), kNoErr) << "the 0 byte lies behind the part that was copied, so it is no error";
    // Now the whole text fits and its zero byte lies within the copied part. The error is
    // reported, but the length is set to 3 all the same.
    EXPECT_EQ(LToCStrNCheckNul(*zero.h, text, 8, &length), kZeroByteErr);
    EXPECT_EQ(length, 3);
    EXPECT_EQ(LToCStr(nullptr, text), 0);
    EXPECT_STREQ(text, "");
}

TEST(LString, ConvertsToPascalStringsAndReportsWhatIsCut)
{
    PText text;
    DebugLines lines;
    EXPECT_EQ(LToPStr(*LText(std::string(300, 'x')).h, text), 255);
    EXPECT_EQ(text.Str(), std::string(255, 'x'));
    // The warning gives the length before the cut, which the caller can't learn from the returned
    // 255.
    EXPECT_EQ(lines.Take(), (std::vector<DebugLine>{
        {kDWarnInternal, "LStr truncated when converting to PStr. Original LStr length=300"}}));
    EXPECT_EQ(LToPStr(nullptr, text), 0);
    EXPECT_EQ(text.Str(), "");
}

TEST(LString, IsStoredAtAnyAlignment)
{
    uint8_t bytes[16] = {};
    // Offsets 1 and 7 are odd, so the four-byte count can't be accessed as an aligned integer. The
    // expected bytes show it stored with the high byte first: 0, 0, 0, 2, then "ab".
    EXPECT_EQ(PToLStr(PText("ab"), reinterpret_cast<LStr*>(bytes + 1)), 2);
    EXPECT_EQ(CStrToLStrBuf("c", reinterpret_cast<LStr*>(bytes + 7)), 1);
    EXPECT_EQ(std::string(bytes, bytes + 12), std::string("\0\0\0\0\2ab\0\0\0\1c", 12));
    EXPECT_EQ(CStrToLStrBuf(nullptr, reinterpret_cast<LStr*>(bytes)), 0);
}

TEST(LString, IsSetFromText)
{
    LText text;
    EXPECT_EQ(LStrFromPtr(&text.h, 5, "hello"), kNoErr);
    EXPECT_EQ(text.Str(), "hello");
    EXPECT_TRUE(text.IsTight());
    // The source lies in the handle that is being resized, so it must not be lost when the text
    // shrinks or moves.
    EXPECT_EQ(SetLStrHandleText(&text.h, (*text.h)->str + 1, 3), kNoErr) << "copying a part of the string to itself failed";
    EXPECT_EQ(text.Str(), "ell");
    EXPECT_EQ(PToLHStr(PText("pascal"), &text.h), kNoErr);
    EXPECT_EQ(text.Str(), "pascal");
    // A null source empties the string whatever the length says, and the handle becomes null.
    EXPECT_EQ(LStrFromPtr(&text.h, 9, nullptr), kNoErr);
    EXPECT_EQ(text.h, nullptr);
    EXPECT_EQ(CToLHStr("c", &text.h), kNoErr);
    EXPECT_EQ(text.Str(), "c");
    EXPECT_EQ(SetLStrHandleSize(&text.h, 0), kNoErr);
    EXPECT_EQ(text.h, nullptr);
    EXPECT_EQ(LStrFromPtr(nullptr, 1, "a"), kArgErr);
    EXPECT_EQ(LStrFromPtr(&text.h, -1, "a"), kArgErr);
}

TEST(LString, Appends)
{
    LText text;
    // This function gets the handle's address, so it can start from a string without text.
    // LStrAppendLStr below gets the handle itself and needs one that exists.
    EXPECT_EQ(LStrAppendCStr(&text.h, "ab"), kNoErr);
    EXPECT_EQ(LStrAppendCStr(&text.h, nullptr), kNoErr);
    EXPECT_EQ(LStrAppendLStr(text.h, *LText("cd").h), kNoErr);
    EXPECT_EQ(LStrAppendLStr(text.h, nullptr), kNoErr);
    EXPECT_EQ(text.Str(), "abcd");
    EXPECT_TRUE(text.IsTight());

    // Spare room shows the difference: the efficient append keeps the 20 bytes although only 4 + 6
    // are used, while the next append trims the handle to fit.
    ASSERT_EQ(DSSetHandleSize(text.h, 20), kNoErr);
    EXPECT_EQ(LStrAppendLStrEfficient(text.h, *LText("ef").h), kNoErr);
    EXPECT_EQ(DSGetHandleSize(text.h), 20u);
    EXPECT_EQ(LStrAppendNulChar(text.h), kNoErr);
    EXPECT_EQ(text.Str(), std::string("abcdef\0", 7));
    EXPECT_TRUE(text.IsTight());
}

TEST(LString, AppendsItself)
{
    LText text(std::string(1000, 'x') + "y");
    for (int i = 0; i < 5; i++)
        ASSERT_EQ(LStrAppendLStr(text.h, *text.h), kNoErr);
    ASSERT_EQ((*text.h)->cnt, 32 * 1001);
    for (int i = 1; i <= 32; i++)
        EXPECT_EQ((*text.h)->str[i * 1001 - 1], 'y');
}

TEST(LString, Formats)
{
    LText text("old text");
    EXPECT_EQ(LStrPrintf(text.h, "%d-%d", 12, 345), kNoErr);
    EXPECT_EQ(text.Str(), "12-345");
    EXPECT_TRUE(text.IsTight());
    // %H inserts the text from before the call, although it is being appended to the same handle.
    EXPECT_EQ(LStrAppendPrintf(text.h, "<%H>", text.h), kNoErr);
    EXPECT_EQ(text.Str(), "12-345<12-345>");
    std::string longText(2000, 'x');
    EXPECT_EQ(LStrPrintf(text.h, "%s%s", longText.c_str(), "y"), kNoErr);
    EXPECT_EQ(text.Str(), longText + "y");
    // The handle is passed by value, so text.h can't become null here; the string stays and its
    // count drops to 0.
    EXPECT_EQ(LStrPrintf(text.h, ""), kNoErr);
    EXPECT_EQ(text.Str(), "");
    EXPECT_EQ(LStrPrintf(nullptr, "x"), kArgErr);
}

TEST(LString, ChangesCase)
{
    LText text("aBc1");
    LStrToUpper(text.h);
    EXPECT_EQ(text.Str(), "ABC1");
    LStrToLower(text.h);
    EXPECT_EQ(text.Str(), "abc1");
    LStrToLower(nullptr);
}

TEST(LStrArray, IsResizedWithItsElements)
{
    LStrArrayHandle array = nullptr;
    ASSERT_EQ(LStrArrayResize(&array, 3), kNoErr);
    // Copies of the handles are kept outside the array, so that they can still be tested after the
    // array has let go of them.
    LStrHandle elements[3] = {};
    for (int i = 0; i < 3; i++) {
        ASSERT_EQ(CToLHStr("x", &elements[i]), kNoErr);
        (*array)->elements[i] = elements[i];
    }
    // Shrinking disposes the strings that fall off the end, here elements 1 and 2. Growing again
    // must give null elements, not the old handles.
    ASSERT_EQ(LStrArrayResize(&array, 1), kNoErr);
    EXPECT_EQ((*array)->count, 1);
    EXPECT_TRUE(DSIsValidHandle(elements[0]));
    EXPECT_FALSE(DSIsValidHandle(elements[1]));
    EXPECT_FALSE(DSIsValidHandle(elements[2]));
    ASSERT_EQ(LStrArrayResize(&array, 3), kNoErr);
    EXPECT_EQ((*array)->elements[2], nullptr);
    EXPECT_EQ(LStrArrayResize(&array, -1), kArgErr);
    // The size in bytes can't be met for this count, and the array has to keep its three elements.
    EXPECT_EQ(LStrArrayResize(&array, INT32_MAX), kMemErr);
    EXPECT_EQ((*array)->count, 3);
    // A size of 0 disposes the array along with the strings left in it.
    ASSERT_EQ(LStrArrayResize(&array, 0), kNoErr);
    EXPECT_EQ(array, nullptr);
    EXPECT_FALSE(DSIsValidHandle(elements[0]));
    EXPECT_EQ(LStrArrayResize(nullptr, 0), kArgErr);
}

TEST(LString, KeepsItsTextWithoutMemory)
{
    LText text("old");
    MgErr (*changes[])(LStrHandle*) = {
        [](LStrHandle* h) { return LStrFromPtr(h, 2000, std::string(2000, 'x').c_str()); },
        [](LStrHandle* h) { return LStrAppendCStr(h, std::string(2000, 'x').c_str()); },
        [](LStrHandle* h) { return LStrAppendPrintf(*h, "%2000d", 1); },
    };
    for (auto change : changes)
        ForEachFailingAllocation([&] {
            LText copy;
            // This copy may be the allocation that fails. The round then ends without a check,
            // since there is no "old" text to compare.
            if (DSCopyHandle(&copy.h, text.h))
                return false;
            // Set in advance so that a bad_alloc thrown before the change is made counts as a
            // failed round, not as success.
            MgErr err = kMemErr;
            try {
                err = change(&copy.h);
            } catch (const std::bad_alloc&) {  // the test's own text lacked memory
            }
            if (err) {
                EXPECT_EQ(err, kMemErr);
                EXPECT_EQ(copy.Str(), "old");
            }
            return !err;
        });
}

}  // namespace
