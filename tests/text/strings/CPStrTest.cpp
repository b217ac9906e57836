/*
 * Checks lists of strings kept in a single handle: a 4-byte count, high byte first, then each
 * string behind its length byte with no gaps. Tests change a list and compare all bytes of the
 * handle, which covers the count, the order and the handle's size together. An index outside the
 * list means its nearest end.
 */
#include "text/strings/CPStr.h"
#include "support/DebugLines.h"
#include "support/FailingMemory.h"
#include "support/Texts.h"
#include <gtest/gtest.h>

namespace {

using Texts = std::vector<std::string>;

// Starts as 4 zero bytes, which is a valid empty list, and disposes of the handle at the end. The
// strings are added with the largest index, so each goes behind the last.
struct List {
    CPStrHandle h = reinterpret_cast<CPStrHandle>(DSNewHClr(4));
    List(const Texts& texts = {})
    {
        for (const std::string& text : texts)
            EXPECT_EQ(CPStrInsert(h, PText(text), INT32_MAX), kNoErr);
    }
    ~List() { DSDisposeHandle(h); }
    // Returns the contents of the handle.
    std::string Bytes() const { return std::string(reinterpret_cast<char*>(*h), DSGetHandleSize(h)); }
};

std::string Bytes(const char* text, size_t size) { return std::string(text, size); }
// The size is taken from the literal, because the zero bytes inside would end an ordinary C
// string; 1 is subtracted for the terminating zero.
#define BYTES(text) Bytes(text, sizeof text - 1)

TEST(CPStr, InsertsPacked)
{
    List list;
    EXPECT_EQ(CPStrInsert(list.h, PText("bb"), 7), kNoErr);
    EXPECT_EQ(CPStrInsert(list.h, PText("c"), 99), kNoErr);
    EXPECT_EQ(CPStrInsert(list.h, PText(""), -5), kNoErr);
    EXPECT_EQ(list.Bytes(), BYTES("\0\0\0\3" "\0" "\2bb" "\1c"));
    EXPECT_EQ(CPStrSize(*list.h), 10);

    // The source lies inside the handle that has to grow, so it may move or be overwritten while
    // the list is changed.
    EXPECT_EQ(CPStrInsert(list.h, CPStrIndex(list.h, 1), 0), kNoErr) << "inserting a string of the list into the same list failed";
    EXPECT_EQ(list.Bytes(), BYTES("\0\0\0\4" "\2bb" "\0" "\2bb" "\1c"));
}

TEST(CPStr, KeepsRoomWhenAsked)
{
    List list;
    ASSERT_EQ(DSSetHandleSize(list.h, 10), kNoErr);
    // The list needs 4 + 3 = 7 of the 10 bytes and the rest is kept. With "cdef" it needs 12, and
    // the handle grows to exactly that.
    EXPECT_EQ(CPStrInsertEfficient(list.h, PText("ab"), 0, 0), kNoErr);
    EXPECT_EQ(DSGetHandleSize(list.h), 10u);
    EXPECT_EQ(CPStrInsertEfficient(list.h, PText("cdef"), 0, 0), kNoErr);
    EXPECT_EQ(list.Bytes(), BYTES("\0\0\0\2" "\4cdef" "\2ab"));
}

TEST(CPStr, ReplacesAndRemoves)
{
    List list({"abc", "d", "ef"});
    EXPECT_EQ(CPStrReplace(list.h, PText("0123456789"), 0), kNoErr);
    // The length byte 10 is written in octal and as a literal of its own; directly before the
    // digits, "\12" and "0" would be read as "\120".
    EXPECT_EQ(list.Bytes(), BYTES("\0\0\0\3" "\12" "0123456789" "\1d" "\2ef"));
    EXPECT_EQ(CPStrReplace(list.h, PText(""), -1), kNoErr);
    EXPECT_EQ(list.Bytes(), BYTES("\0\0\0\3" "\0" "\1d" "\2ef"));
    EXPECT_EQ(CPStrRemove(list.h, 1), kNoErr);
    // Index 9 removes the last string, "ef", just as -1 replaced the first one above.
    EXPECT_EQ(CPStrRemove(list.h, 9), kNoErr);
    EXPECT_EQ(list.Bytes(), BYTES("\0\0\0\1" "\0"));
    EXPECT_EQ(CPStrClear(list.h), kNoErr);
    EXPECT_EQ(list.Bytes(), BYTES("\0\0\0\0"));
}

TEST(CPStr, RefusesToTouchAnEmptyList)
{
    List list;
    // An empty list has no nearest string, so these calls fail, while asking for a string gives an
    // empty one instead of null.
    EXPECT_EQ(CPStrRemove(list.h, 0), kArgErr);
    EXPECT_EQ(CPStrReplace(list.h, PText("a"), 0), kArgErr);
    EXPECT_EQ(CPStrIndex(list.h, 0)[0], 0);
    EXPECT_EQ(list.Bytes(), BYTES("\0\0\0\0"));
}

TEST(CPStr, Compares)
{
    // Strings are compared before counts: "c" against "b" decides although the first list is
    // shorter. The count matters only when one list begins with the whole other one.
    struct { Texts a, b; int32_t cmp; } cases[] = {
        {{"a", "b"}, {"a", "b"}, 0}, {{"a", "b"}, {"a", "b", "c"}, -1}, {{"a", "c"}, {"a", "b", "c"}, 1}, {{}, {}, 0}};
    for (const auto& c : cases) {
        List a(c.a), b(c.b);
        EXPECT_EQ(CPStrCmp(*a.h, *b.h), c.cmp);
        EXPECT_EQ(CPStrEqual(*a.h, *b.h), c.cmp == 0);
    }
}

TEST(CPStr, Searches)
{
    List list({"a", "bc", "bc"});
    auto match = [](const void* key, ConstPStr p) { return PStrCmp(static_cast<ConstPStr>(key), p); };
    // Of two equal strings the first is found. The function gets the key first and returns 0 for a
    // match.
    EXPECT_EQ(CPStrSearch(list.h, PText("bc").bytes, match), 1);
    EXPECT_EQ(CPStrSearch(list.h, PText("x").bytes, match), -1);
}

TEST(CPStr, ReportsMissingArguments)
{
    DebugLines lines;
    CPStrHandle none = nullptr;
    EXPECT_EQ(CPStrInsert(none, PText("a"), 0), kFailureErr);
    EXPECT_EQ(lines.Take(), (std::vector<DebugLine>{{kDWarn, "Bad inputs to CPStrInsertEfficient"}}));
    EXPECT_EQ(CPStrClear(none), kArgErr);
    EXPECT_EQ(CPStrRemove(none, 0), kArgErr);
    ASSERT_EQ(lines.Take().size(), 1u);
}

TEST(CPStr, StaysAsItWasWithoutMemory)
{
    ForEachFailingAllocation([] {
        List list;
        // The allocation that failed was the list's own, so there is nothing to insert into yet
        // and the run counts as unsuccessful.
        if (!list.h)
            return false;
        MgErr err = CPStrInsert(list.h, PText("abc"), 0);
        EXPECT_EQ((*list.h)->count, err ? 0 : 1);
        return !err;
    });
}

}  // namespace
