/*
 * Runs one list of edits over the different kinds of storage a JQSubString can sit on: a handle, a
 * Pascal string, a plain buffer, a Pascal string inside a handle, and the inner buffer of a
 * JQLocalString. Edits go through the view, and the tests then look at the storage itself to see
 * that its length, terminator and neighbouring bytes were kept up to date. Many edits take their
 * source from the very text they change. A soak test repeats such edits at random against a
 * std::string as the model.
 */
#include "text/strings/JQSubString.h"
#include "support/DebugLines.h"
#include "support/FailingMemory.h"
#include "support/Sequences.h"
#include "support/Texts.h"
#include <cstdlib>
#include <ctime>
#include <gtest/gtest.h>
#include <random>

namespace {

// Copies by length and not up to a zero byte, so text with zero bytes and text without a
// terminator come out whole.
std::string Str(const JQSubString& s) { return std::string(s.dataPtr, s.dataPtr + s.length); }

TEST(JQSubString, ComparesAndSearches)
{
    LText none;
    JQSubString empty(none.h), abc("abc"), hello("hello world");
    EXPECT_EQ(empty.Compare(""), 0);
    EXPECT_EQ(empty.Compare("a"), -1);
    EXPECT_EQ(abc.Compare("abd"), -1);
    EXPECT_EQ(abc.Compare("ab"), 1);
    EXPECT_EQ(abc.Compare(empty), 1);
    EXPECT_EQ(abc.CaseCompare(JQSubString("ABC")), 0);

    // A negative start counts as 0. An empty pattern is found at the start offset, but not at 11,
    // the end of the text. FindFirstOf looks for any one character of the pattern and heeds case:
    // "lo" from 0 gives 2, the first 'l', where Find gives 3.
    struct { const char* pattern; int32_t start, find, noCase, firstOf; } cases[] = {
        {"lo", 0, 3, 3, 2},   {"lo", 4, -1, -1, 4}, {"WORLD", 0, -1, 6, -1}, {"", 2, 2, 2, -1},
        {"", 11, -1, -1, -1}, {"d", -5, 10, 10, 10}, {"hello world!", 0, -1, -1, 0},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(hello.Find(c.pattern, c.start), c.find) << c.pattern;
        EXPECT_EQ(hello.FindNoCase(c.pattern, c.start), c.noCase) << c.pattern;
        EXPECT_EQ(hello.FindFirstOf(c.pattern, c.start), c.firstOf) << c.pattern;
    }
}

TEST(JQSubString, ConvertsWhatFits)
{
    char text[8] = "old";
    DebugLines lines;
    // A size of 0 leaves no room even for the terminator, so the buffer must stay as it is and a
    // warning is printed. With size 4, three characters and the terminator fit.
    JQSubString("hello").ToCStr(text, 0);
    EXPECT_STREQ(text, "old");
    EXPECT_EQ(lines.Take(), (std::vector<DebugLine>{{kDWarn, "Bad Arg"}}));
    JQSubString("hello").ToCStr(text, 4);
    EXPECT_STREQ(text, "hel");

    PText pascal;
    LText longText(std::string(300, 'x'));
    LHStrToPStr(&longText.h, pascal);
    // The length byte of a Pascal string can't count beyond 255, so the rest is cut without an
    // error. The std::string below receives the full 300.
    EXPECT_EQ(pascal.Str(), std::string(255, 'x'));
    std::string s;
    EXPECT_EQ(LHStrToStdString(&longText.h, &s), kNoErr);
    EXPECT_EQ(s.size(), 300u);
}

// The same edits are made for each kind of storage.
void EditLikeAnyOther(JQSubString& s)
{
    // Starts from a known text, so the storage may hold anything before. The final text is "Jy"
    // for each kind of storage, which the callers rely on when they check the raw bytes
    // afterwards.
    ASSERT_EQ(s.Set("hello world"), kNoErr);
    EXPECT_EQ(s.Replace("J", 1, 0, 1), kNoErr);
    EXPECT_EQ(s.Replace("y!", 2, 1, 4), kNoErr);
    EXPECT_EQ(Str(s), "Jy! world");
    EXPECT_EQ(s.Insert("abcdef", 2), kNoErr);
    EXPECT_EQ(Str(s), "Jyabcdef! world");
    // A null source of length 0 deletes: the seven characters "abcdef!" go, which leaves "Jy
    // world".
    EXPECT_EQ(s.Replace(nullptr, 0, 2, 7), kNoErr);
    EXPECT_EQ(s.Replace(JQSubString("+"), -1, 0), kNoErr) << "appending by an offset of -1 failed";
    EXPECT_EQ(Str(s), "Jy world+");
    EXPECT_EQ(s.Append(s), kNoErr);
    EXPECT_EQ(Str(s), "Jy world+Jy world+");
    // The source "world" lies inside the range being replaced, so it has to survive the
    // overwriting and moving of the text.
    EXPECT_EQ(s.Replace(s.dataPtr + 3, 5, 0, 8), kNoErr) << "replacing text by a part of the same string failed";
    EXPECT_EQ(Str(s), "world+Jy world+");
    int32_t count = -1;
    // The pattern is the first byte of the text, which itself becomes part of the result. The
    // inserted "ww" must not be searched again, or the replacing would never end.
    EXPECT_EQ(s.ReplaceAll(JQSubString(s.dataPtr, 1), "ww", &count), kNoErr) << "replacing a text that is a part of the same string failed";
    EXPECT_EQ(Str(s), "wworld+Jy wworld+");
    EXPECT_EQ(count, 2);
    // An empty pattern matches nothing here, and the count is still written.
    EXPECT_EQ(s.ReplaceAll("", "x", &count), kNoErr);
    EXPECT_EQ(count, 0);
    // %h inserts the text as it was before the call, not the half-built result that already ends
    // in 42.
    EXPECT_EQ(AppendPrintf(&s, "%d%h", 42, &s), kNoErr);
    EXPECT_EQ(Str(s), "wworld+Jy wworld+42wworld+Jy wworld+");
    EXPECT_EQ(Printf(&s, "%h.", &s), kNoErr);
    // The 36 characters from before plus the full stop make 37. Printf replaces the text, yet its
    // argument is that same text.
    EXPECT_EQ(s.length, 37);
    EXPECT_EQ(s.Set(s.dataPtr + 7, 2), kNoErr);
    EXPECT_EQ(Str(s), "Jy");

    DebugLines lines;
    // Offset 1 plus length 2 reaches 3, past the two characters of "Jy". The refusal must leave
    // the text alone, as must the negative size below.
    EXPECT_EQ(s.Replace("x", 1, 1, 2), kArgErr);
    EXPECT_EQ(lines.Take(), (std::vector<DebugLine>{{kDWarn, "BadParams"},
                                                    {kDPrintf, "Bad Params:at:1\tdstLen:2\tSize:2 \n"}}));
    EXPECT_EQ(s.Resize(-1), kArgErr);
    EXPECT_EQ(Str(s), "Jy");
}

TEST(JQSubString, EditsAHandle)
{
    LText text;
    JQSubString view(&text.h);
    EditLikeAnyOther(view);
    EXPECT_EQ(text.Str(), "Jy");
    // Empty text is stored as no handle at all, so the handle is given up and the view's pointer
    // becomes null with it.
    EXPECT_EQ(view.Set(""), kNoErr);
    EXPECT_EQ(text.h, nullptr);
    EXPECT_EQ(view.dataPtr, nullptr);
}

TEST(JQSubString, EditsAPascalString)
{
    PText text("old");
    JQSubString view = JQSubString::OverPStr(text);
    EXPECT_EQ(Str(view), "old");
    EditLikeAnyOther(view);
    EXPECT_EQ(text.Str(), "Jy");
    // Byte 0 is the length and bytes 1 and 2 hold "Jy", so the terminator is at index 3.
    EXPECT_EQ(text.bytes[3], 0);
    // Of the 256 bytes, one holds the length and one the terminator, which leaves 254 for text.
    EXPECT_EQ(view.Resize(255), kArgErr);
    EXPECT_EQ(view.Resize(254), kNoErr);
    EXPECT_EQ(text.bytes[255], 0);
}

TEST(JQSubString, EditsABuffer)
{
    uint8_t buffer[100] = "old";
    JQSubString view(sizeof buffer, buffer, 3);
    EditLikeAnyOther(view);
    EXPECT_STREQ(reinterpret_cast<char*>(buffer), "Jy");
    EXPECT_EQ(view.Resize(100), kArgErr);
    EXPECT_EQ(view.Resize(99), kNoErr);
}

TEST(JQSubString, EditsAPascalStringInsideAHandle)
{
    UHandle h = DSNewHandle(9);
    // The Pascal string starts at offset 2, behind "ab". The bytes "xyz" after it belong to
    // something else and have to move along whenever its length changes.
    memcpy(*h, "ab\3oldxyz", 9);
    JQSubString view = JQSubString::OverPStrInHandle(h, 2);
    EXPECT_EQ(Str(view), "old");
    EditLikeAnyOther(view);
    EXPECT_EQ(std::string(*h, *h + DSGetHandleSize(h)), "ab\2Jyxyz");
    // The source "xyz" starts at index 5, right behind the string. Growing the text by two shifts
    // it to index 7 before or while it is copied, so its old address alone isn't enough.
    EXPECT_EQ(view.Replace(*h + 5, 3, 0, 1), kNoErr) << "replacing text by bytes behind it, which move meanwhile, failed";
    EXPECT_EQ(std::string(*h, *h + DSGetHandleSize(h)), "ab\4xyzyxyz");
    // No terminator is kept in this storage, so the limit is the 255 that fit in the length byte.
    EXPECT_EQ(view.Resize(256), kArgErr);
    DSDisposeHandle(h);
}

TEST(JQLocalString, MovesOutWhenItGrowsAndBackAgain)
{
    JQLocalString s;
    EditLikeAnyOther(s);
    // Taken while the text is short, to recognise the inner buffer again. 300 characters have to
    // lie elsewhere, and shrinking to 10 must bring the text back to this address.
    const uint8_t* inside = s.dataPtr;
    std::string longText = "0123456789" + std::string(290, 'x');
    EXPECT_EQ(s.Set(longText.c_str()), kNoErr);
    EXPECT_EQ(Str(s), longText);
    EXPECT_NE(s.dataPtr, inside);
    EXPECT_EQ(s.Resize(10), kNoErr);
    EXPECT_EQ(Str(s), "0123456789");
    EXPECT_EQ(s.dataPtr, inside);
    EXPECT_EQ(s.Append(longText.c_str()), kNoErr);
    EXPECT_EQ(Str(s), "0123456789" + longText);
}

TEST(JQSubString, AppendsToAHandleThatIsAsLargeAsItsText)
{
    LText text;
    std::string expected;
    for (int i = 0; i < 300; i++) {
        const std::string piece(i % 20, char('a' + i % 26));
        ASSERT_EQ(JQSubString(&text.h).Append(piece.data(), int32_t(piece.size())), kNoErr);
        expected += piece;
        // The handle must not keep spare room after an append. The first piece is empty, so there
        // is no text to check in that round.
        ASSERT_TRUE(expected.empty() || text.IsTight()) << i;
    }
    EXPECT_EQ(text.Str(), expected);
    JQSubString view(&text.h);
    // The existing 2850 characters plus INT32_MAX don't fit in int32_t, so the sum must be refused
    // before anything is read or changed.
    EXPECT_EQ(view.Append("x", INT32_MAX), kMemErr);
    EXPECT_EQ(Str(view), expected);
}

TEST(JQSubString, LeavesReadOnlyTextAlone)
{
    DebugLines lines;
    char text[] = "abc";
    JQSubString view(text);
    EXPECT_EQ(view.Set("x"), kArgErr);
    EXPECT_EQ(lines.Take(), std::vector<DebugLine>());
    // Replace and Append print this line, whereas Set refuses with the same error but prints
    // nothing.
    std::vector<DebugLine> refusal{{kDPrintf, "Can't Change Fixed Strings!"}};
    EXPECT_EQ(view.Replace("", 0, 0, 1), kArgErr);
    EXPECT_EQ(lines.Take(), refusal);
    EXPECT_EQ(view.Append("x"), kArgErr);
    EXPECT_EQ(lines.Take(), refusal);
    EXPECT_STREQ(text, "abc");
}

TEST(JQSubString, KeepsItsTextWithoutMemory)
{
    ForEachFailingAllocation([] {
        JQLocalString s;
        MgErr err = s.Set("short");
        // The gap of 300 bytes forces the text out of the inner buffer. As "short" is expected
        // after an error in either call, Set has to manage without an allocation.
        err = err ? err : s.Insert(nullptr, 300, 2);
        if (err) {
            EXPECT_EQ(Str(s), "short");
        }
        return !err;
    });
}

// Makes random edits of a view and of a std::string. Pieces of the text itself are also inserted.
void FollowModel(JQSubString& s, size_t limit, std::mt19937& random)
{
    auto below = [&](size_t n) { return uint32_t(random() % n); };
    std::string model = Str(s);
    for (int step = 0; step < 100; step++) {
        // Offset and count are drawn to lie within the text, so the storage limit is the only
        // reason for an edit to fail.
        uint32_t at = below(model.size() + 1), count = below(model.size() - at + 1);
        std::string other(below(40), char('a' + below(26)));
        uint32_t from = below(model.size() + 1), length = below(model.size() - from + 1);
        std::string wanted = model;
        MgErr err = kNoErr;
        switch (below(4)) {
        case 0:
            wanted.replace(at, count, other);
            err = s.Replace(other.data(), int32_t(other.size()), int32_t(at), int32_t(count));
            break;
        case 1:
            wanted.replace(at, count, model.substr(from, length));
            // The source points into the text that is being changed. The model takes its piece as
            // a copy first, which gives the result to expect.
            err = s.Replace(s.dataPtr + from, int32_t(length), int32_t(at), int32_t(count));
            break;
        case 2:
            wanted = model.substr(from, length);
            err = s.Set(s.dataPtr + from, int32_t(length));
            break;
        case 3:
            wanted += model;
            err = AppendPrintf(&s, "%h", &s);
            break;
        }
        ASSERT_EQ(err, wanted.size() <= limit ? kNoErr : kArgErr);
        // After a refusal the model keeps its old text, so the next check also proves that the
        // failed edit changed nothing.
        if (!err)
            model = wanted;
        ASSERT_EQ(Str(s), model);
        // Appending the text to itself doubles it, so unlimited storage would grow without bound
        // if it weren't emptied now and then.
        if (model.size() > 2000) {
            ASSERT_EQ(s.Set(""), kNoErr);
            model.clear();
        }
    }
}

TEST(JQSubStringSoak, FollowsStdString)
{
    RunSequences(1, [](const Sequence& sequence) {
        // The generator depends on the sequence's seed alone, so a failing sequence can be
        // repeated with the same edits.
        std::mt19937 random(sequence.Seed());
        LText text;
        JQSubString handle(&text.h);
        FollowModel(handle, SIZE_MAX, random);
        EXPECT_EQ(text.Str(), Str(handle));

        JQLocalString local;
        FollowModel(local, SIZE_MAX, random);

        PText pascal;
        JQSubString view = JQSubString::OverPStr(pascal);
        FollowModel(view, 254, random);
        EXPECT_EQ(pascal.Str(), Str(view));

        // One byte is enough for an empty Pascal string, which consists of its length byte.
        UHandle h = DSNewHClr(1);
        JQSubString inHandle = JQSubString::OverPStrInHandle(h, 0);
        FollowModel(inHandle, 255, random);
        // The handle must hold exactly the length byte and the text, however often it grew and
        // shrank.
        EXPECT_EQ(DSGetHandleSize(h), uint32_t(inHandle.length) + 1);
        DSDisposeHandle(h);
    });
}

}  // namespace
