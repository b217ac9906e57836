/*
 * Checks that a CFQLStr keeps its own copy of a text and how its size follows negative, zero and
 * null input.
 */
#include "types/core/CFQLStr.h"
#include "core/memory/MemoryManager.h"
#include "text/strings/StringUtils.h"
#include <gtest/gtest.h>

TEST(CFQLStr, OwnsACopyOfItsText)
{
    const LStrHandle source = NewLStrFromStdString("text");
    CFQLStr string(source);
    string.GetWritePtr()[0] = 'n';
    EXPECT_EQ(std::string(string.GetReadPtr(), size_t(string.GetSize())), "next");
    EXPECT_EQ(StdStringFromLStr(source), "text");

    // A refused size leaves the old text in place, so the size is still 4.
    EXPECT_EQ(string.SetSize(-1, true), kArgErr);
    EXPECT_EQ(string.GetSize(), 4);
    EXPECT_EQ(string.SetSize(0, true), kNoErr);
    EXPECT_EQ(string.GetReadPtr(), nullptr);
    EXPECT_EQ(string.SetSize(3, true), kNoErr);
    EXPECT_EQ(string.GetSize(), 3);

    EXPECT_EQ(string.SetFromLStr(source), kNoErr);
    EXPECT_EQ(string.GetSize(), 4);
    EXPECT_EQ(string.SetFromLStr(nullptr), kNoErr);
    EXPECT_EQ(string.GetSize(), 0);
    EXPECT_EQ(string.GetReadPtr(), nullptr);
    // The string only copied the source, so the handle still belongs to the test.
    DSDisposeHandle(source);
}
