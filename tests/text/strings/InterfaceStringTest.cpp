/*
 * Checks reference-counted strings, strings laid over a caller's buffer, conversion between
 * one-byte and two-byte text, comparison without case, and a counter shared by two threads.
 * CFQStrBase strings manage their own text, while CFQCStr works in memory it is given and refuses
 * sizes that don't fit there. The conversions write into a string passed by the caller and return
 * its new length, or -1 if the target is too small.
 */
#include "core/threads/CFQMutex.h"
#include "text/strings/InterfaceString.h"
#include "text/SystemLocale.h"
#include <gtest/gtest.h>
#include <thread>

using NarrowString = CFQStrBase<char>;
using WideString = CFQStrBase<char16_t>;

TEST(InterfaceString, AnswersItsInterfacesAndCountsReferences)
{
    auto* s = new NarrowString("abc", 3);
    _GUID swapped = IID_IUnknown;
    std::swap(swapped.data4[0], swapped.data4[1]);
    uint32_t references = 1;
    // Each round adds two references, one by QueryInterface and one by AddRef, so the count goes
    // from 1 to 7. An identifier with the first two bytes of data4 exchanged has to be accepted
    // like IID_IUnknown.
    for (const _GUID& id : {IID_IUnknown, swapped, IID_IFQStr}) {
        void* found = nullptr;
        EXPECT_EQ(s->QueryInterface(id, &found), 0);
        EXPECT_EQ(found, s);
        EXPECT_EQ(s->AddRef(), references += 2);
    }
    // A non-null start value shows that a refused request clears the pointer. It must not add a
    // reference either, or the countdown below would not match.
    void* found = s;
    EXPECT_EQ(s->QueryInterface(IID_IFQWStr, &found), kNoInterfaceResult);
    EXPECT_EQ(found, nullptr);
    while (--references)
        EXPECT_EQ(s->Release(), references);
    EXPECT_EQ(s->Release(), 0u);
}

TEST(InterfaceString, ResizesItsText)
{
    NarrowString s("abc", 3);
    EXPECT_EQ(s.SetSize(5, true), 0);
    // Six characters are compared to include the terminator behind the two zeros that were added.
    EXPECT_EQ(std::string(s.GetReadPtr(), 6), std::string("abc\0\0\0", 6));
    EXPECT_EQ(s.SetSize(-1, true), kNoMemoryResult);
    EXPECT_EQ(s.GetSize(), 5);
    EXPECT_EQ(s.SetSize(0, true), 0);
    EXPECT_STREQ(s.GetReadPtr(), "");
}

TEST(InterfaceString, OverABufferStaysInIt)
{
    char buffer[5] = "ab";
    CFQCStr s(buffer, 2, sizeof buffer);
    // The terminator needs one of the five bytes, so 4 is the largest size that fits.
    for (const int32_t bad : {5, -1, INT32_MIN})
        EXPECT_EQ(s.SetSize(bad, true), kFailedResult);
    EXPECT_EQ(s.GetSize(), 2);
    EXPECT_EQ(s.SetSize(4, true), 0);
    EXPECT_EQ(buffer[4], 0);
    // Over a buffer, QueryInterface fails without touching the pointer, unlike the refusal by a
    // NarrowString, which sets it to null.
    void* untouched = buffer;
    EXPECT_EQ(s.QueryInterface(IID_IFQStr, &untouched), kFailedResult);
    EXPECT_EQ(untouched, buffer);

    CFQCStr constant("text");
    EXPECT_EQ(constant.GetSize(), 4);
    EXPECT_EQ(constant.SetSize(0, true), kFailedResult);
}

TEST(InterfaceString, ConvertsBetweenNarrowAndWide)
{
    const std::u16string wide = u"A\u00E9\u20AC\u263A";
    NarrowString narrow;
    EXPECT_EQ(Latin1WideToAnsi(WideString(wide.data(), 4), &narrow), 4);
    EXPECT_STREQ(narrow.GetReadPtr(), "A\xE9??");
    EXPECT_EQ(SystemWideToAnsi(WideString(wide.data(), 4), &narrow), 4);
    EXPECT_STREQ(narrow.GetReadPtr(), "A\xE9\x80?");  // the system's code page has the euro sign

    WideString back;
    // The byte 0x80 tells the two conversions apart: Latin-1 maps it to U+0080, the system's code
    // page to U+20AC.
    EXPECT_EQ(Latin1AnsiToWide(narrow, &back), 4);
    EXPECT_EQ(std::u16string(back.GetReadPtr()), u"A\u00E9\u0080?");
    EXPECT_EQ(SystemAnsiToWide(narrow, &back), 4);
    EXPECT_EQ(std::u16string(back.GetReadPtr()), u"A\u00E9\u20AC?");

    EXPECT_EQ(SystemAnsiToWide(NarrowString(), &back), 0);
    EXPECT_EQ(back.GetSize(), 0);
    // Four bytes hold three characters and the terminator, one character too few for the text.
    char room[4];
    CFQCStr tooSmall(room, 0, sizeof room);
    EXPECT_EQ(Latin1WideToAnsi(WideString(wide.data(), 4), &tooSmall), -1);
    EXPECT_EQ(SystemWideToAnsi(WideString(wide.data(), 4), &tooSmall), -1);

    NarrowString* made = CFQStrBaseFromWide(wide.data(), 2);
    EXPECT_STREQ(made->GetReadPtr(), "A\xE9");
    EXPECT_EQ(made->Release(), 0u);
}

TEST(InterfaceString, ComparesWithoutRegardToCase)
{
    const struct {
        std::string text;
        size_t position, count;
        std::string other;
        int32_t result;
    } cases[] = {
        {"WORD", 0, 4, "word", 0}, {"a WORD", 2, 99, "word", 0}, {"zz", 0, 2, "abc", -1}, {"abc", 0, 3, "zz", 1},
        {"abc", 0, 3, "ABD", -1},  {"abd", 0, 3, "ABC", 1},      {"abc", 3, 9, "x", 0},
    };
    // A count beyond the end is cut to the rest of the text. "zz" sorts before "abc" because the
    // shorter text is less, whatever its letters. An empty part at the end of the text gives 0
    // even against "x".
    for (const auto& c : cases) {
        const std::u16string text(c.text.begin(), c.text.end()), other(c.other.begin(), c.other.end());
        EXPECT_EQ(CharTraitsCompareNoCase(c.text.data(), c.position, c.count, c.text.size(), c.other.data(),
                                          c.other.size()), c.result) << c.text << c.other;
        EXPECT_EQ(CharTraitsCompareNoCase(text.data(), c.position, c.count, text.size(), other.data(), other.size()),
                  c.result) << c.text << c.other;
    }
    EXPECT_THROW(CharTraitsCompareNoCase("abc", 4, 1, 3, "", 0), std::out_of_range);
}

TEST(CFQMutex, KeepsCountsRightBetweenTasks)
{
    uint32_t count = 0;
    const auto work = [&] {
        for (int i = 0; i < 2000; ++i) {
            InterlockedIncrementLocked(&count);
            InterlockedIncrementLocked(&count);
            InterlockedDecrementLocked(&count);
        }
    };
    // Each thread adds a net 1 per round, so 2 * 2000 is left if no update is lost. The count is
    // read only after join, when the other thread has finished writing.
    std::thread other(work);
    work();
    other.join();
    EXPECT_EQ(count, 4000u);
}
