/*
 * Exercises functions that cut, compare, step through, sort and convert strings, including what
 * comes back for null pointers and for positions outside the text. Most results go into handles
 * owned by LText objects. Several of these are used again for the next call, so a function has to
 * replace the old content.
 */
#include "services/strings/StringPieces.h"
#include "support/DebugLines.h"
#include "support/Texts.h"
#include <gtest/gtest.h>

static const uint8_t* Bytes(const char* text) { return reinterpret_cast<const uint8_t*>(text); }

TEST(StringPieces, JoinAPrefixAndALine)
{
    const std::string text = "a\r\nb\nc\r\rd";
    const std::pair<int32_t, const char*> cases[] = {{0, "x:a"}, {1, "x:b"}, {2, "x:c"}, {3, "x:"}, {4, "x:d"}, {5, "x:"}, {-1, "x:"}};
    for (const auto& [line, joined] : cases) {
        LText result("x:old");
        // The prefix lies in the very handle that takes the result: its first two bytes stay and
        // "old" goes.
        EXPECT_EQ(IndexLineConcat(2, (*result.h)->str, line, int32_t(text.size()), Bytes(text.data()), &result.h), kNoErr);
        EXPECT_EQ(result.Str(), joined) << line;
    }
}

TEST(StringPieces, TakeAKnownBeginningOff)
{
    const LText text("TRUE rest"), x("x"), t("T"), tr("TR");
    uint8_t isFirst = 7;
    SString rest;
    EXPECT_EQ(SelectStrip(9, (*text.h)->str, 4, Bytes("TRUE"), 5, Bytes("FALSE"), &isFirst, &rest, 1), kNoErr);
    EXPECT_EQ(isFirst, 1);
    EXPECT_EQ(std::string(rest.text, rest.text + rest.length), " rest");
    LText copy;
    EXPECT_EQ(SelectStrip(9, (*text.h)->str, 5, Bytes("FALSE"), 2, Bytes("TR"), &isFirst, &copy.h, 0), kNoErr);
    EXPECT_EQ(isFirst, 0);
    EXPECT_EQ(copy.Str(), "UE rest");

    // The list carries the size of an element, so other members may follow each handle. "TR" is
    // taken although "T" fits too, which leaves "UE rest" and not "RUE rest". The null handle acts
    // as an empty string that fits any text, so "?" gets index 3.
    struct { LStrHandle name; int32_t more; } elements[] = {{x.h, 0}, {tr.h, 0}, {t.h, 0}, {nullptr, 0}};
    const StringElements list = {reinterpret_cast<uint8_t*>(elements), 4, sizeof elements[0]};
    int32_t index;
    EXPECT_EQ(IndexStrip(9, (*text.h)->str, &list, &index, &copy.h, 0), kNoErr);
    EXPECT_EQ(index, 1);
    EXPECT_EQ(copy.Str(), "UE rest");
    EXPECT_EQ(IndexStrip(1, Bytes("?"), &list, &index, &copy.h, 0), kNoErr);
    EXPECT_EQ(index, 3);
    EXPECT_EQ(IndexStrip(1, Bytes("?"), nullptr, &index, &copy.h, 0), kNoErr);
    EXPECT_EQ(index, -1);
    EXPECT_EQ(copy.Str(), "?");
}

TEST(StringPieces, AreCompared)
{
    const SString ab = {Bytes("ab"), 2, 1}, abc = {Bytes("abc"), 3, 1}, b = {Bytes("b"), 1, 1};
    EXPECT_LT(SubStrCmp(&ab, &abc), 0);
    EXPECT_GT(SubStrCmp(&b, &abc), 0);
    EXPECT_EQ(SubStrCmp(&b, &b), 0);
    EXPECT_EQ(SubStrCmp(nullptr, &b), -1);
    EXPECT_EQ(SubStrCmp(&b, nullptr), 1);
}

TEST(StringPieces, AreSteppedThrough)
{
    const LText text("ab");
    LText character;
    EXPECT_EQ(GetNextCharacter(text.h, 1, &character.h), 2);
    EXPECT_EQ(character.Str(), "b");
    // At the end the offset stays where it is and the handle becomes null, not an empty string.
    EXPECT_EQ(GetNextCharacter(text.h, 2, &character.h), 2);
    EXPECT_EQ(character.h, nullptr);
    EXPECT_EQ(GetNextCharacter(nullptr, -5, &character.h), 0);
}

TEST(StringPieces, AreSortedAsFarAsTheLocaleCan)
{
    const LText a("a"), b("b");
    // Null handles sort to the front. A single real string leaves nothing to compare by locale,
    // whereas two of them give kNotSupportedErr below.
    LStrHandle list[] = {a.h, nullptr, nullptr};
    EXPECT_EQ(LocaleAwareStringArraySort(reinterpret_cast<uint8_t*>(list), 3, 4), kNoErr);
    EXPECT_TRUE(!list[0] && !list[1] && list[2] == a.h);
    LStrHandle others[] = {b.h, a.h};
    EXPECT_EQ(LocaleAwareStringArraySort(reinterpret_cast<uint8_t*>(others), 2, 4), kNotSupportedErr);
    EXPECT_EQ(LocaleAwareStringArraySort(nullptr, 2, 4), kNoErr);
}

TEST(StringPieces, AreExchangedWithOtherLanguages)
{
    const LText text("abc"), large(std::string(300, 'x'));
    UHandle block = nullptr;
    EXPECT_EQ(LStrToXStr(text.h, &block, kXStrPlain), kNoErr);
    EXPECT_STREQ(reinterpret_cast<char*>(*block), "abc");
    EXPECT_EQ(LStrToXStr(large.h, &block, kXStrPascal), kNoErr);
    // A Pascal string keeps its length in its first byte, so of 300 characters only 255 fit.
    EXPECT_EQ(**block, 255);
    LText back;
    EXPECT_EQ(XStrToLStr(block, &back.h, kXStrPascal), kNoErr);
    EXPECT_EQ(back.Str(), std::string(255, 'x'));
    DSDisposeHandle(block);
    char buffer[8] = "def";
    EXPECT_EQ(XStrToLStr(buffer, &back.h, kXStrPointer), kNoErr);
    EXPECT_EQ(back.Str(), "def");

    LText inner;
    for (const int32_t kind : {0, int32_t(kXStrPascal)}) {
        EXPECT_EQ(LStrToInnerLStrXStr(text.h, &inner.h, XStrFlag(kind)), kNoErr);
        // The first literal is split because "\x03abc" would read a, b and c as further hex
        // digits. The other needs its length, since the terminator is part of the content.
        EXPECT_EQ(inner.Str(), kind ? "\x03" "abc" : std::string("abc\0", 4));
        EXPECT_EQ(InnerLStrXStrToLStr(inner.h, &back.h, XStrFlag(kind)), kNoErr);
        EXPECT_EQ(back.Str(), "abc");
    }
    // The string has no terminator, and fewer bytes than it claims.
    const LText cut("\x09" "abc");
    EXPECT_EQ(InnerLStrXStrToLStr(cut.h, &back.h, kXStrPlain), kNoErr);
    EXPECT_EQ(back.Str(), "\x09" "abc");
    EXPECT_EQ(InnerLStrXStrToLStr(cut.h, &back.h, kXStrPascal), kNoErr);
    EXPECT_EQ(back.Str(), "abc");
    DebugLines lines;
    EXPECT_EQ(LStrToInnerLStrXStr(text.h, &inner.h, kXStrPointer), kFailureErr);
    EXPECT_EQ(lines.Take().size(), 1u);
}
