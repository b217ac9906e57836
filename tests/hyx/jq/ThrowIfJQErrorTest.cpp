/*
 * Checks the exception made from an error code and the copies between LStr handles and the string
 * classes. A routine set through SetErrorTextProc supplies the message, and a general sentence
 * takes its place for unknown codes. The string test passes one handle through several writes and
 * reads it back after each.
 */
#include "core/memory/MemoryManager.h"
#include "hyx/jq/LStrText.h"
#include "hyx/jq/ThrowIfJQError.h"
#include <gtest/gtest.h>

using namespace fq::hyx;
using namespace fq::hyx::jq;

static int32_t KnownText(MgErr err, LStrHandle* text)
{
    // Code 8 is known but gets no text, so its message ends after the colon.
    if (err == 7)
        StringToLStr("File not found.", text);
    return err == 7 || err == 8;
}

TEST(ThrowIfJQError, CarriesTheCodeAndItsText)
{
    struct Case { MgErr err; const char* message; };
    // Zero is no error; a throw here would end the test.
    ThrowIfJQError(0);
    SetErrorTextProc(KnownText);
    for (auto [err, message] : {Case{7, "Error Code: 7 (00000007): File not found."}, Case{8, "Error Code: 8 (00000008): "},
                                Case{-1, "Error Code: -1 (ffffffff): Unknown error code or error text unavailable."}}) {
        try {
            ThrowIfJQError(err);
            ADD_FAILURE();
        } catch (const JQErrorException& caught) {
            EXPECT_STREQ(caught.what(), message);
            EXPECT_EQ(caught.getErrorCode(), err);
        }
    }
    // The routine stays set beyond the test unless it is removed. Without it, even code 7 has no
    // text.
    SetErrorTextProc(nullptr);
    EXPECT_EQ(GetJQErrorText(7).view(), "Unknown error code or error text unavailable.");
}

TEST(LStrText, CopiesBothWays)
{
    LStrHandle text = nullptr;
    EXPECT_TRUE(LStrToString(text).empty());
    EXPECT_TRUE(WideStringFromLStr(text).empty());
    StringToLStr("caf\xE9", &text);
    EXPECT_EQ((*text)->cnt, 4);
    EXPECT_EQ(LStrToString(text).view(), "caf\xE9");
    EXPECT_EQ(WideStringFromLStr(text).view(), u"caf\u00E9");
    WideStringToLStr(u"\u00E9", &text);
    EXPECT_EQ(LStrToString(text).view(), "\xE9");
    StringToLStr("", &text);
    ASSERT_TRUE(text);
    EXPECT_EQ((*text)->cnt, 0);
    // An empty text still has a handle, with the header and no characters.
    EXPECT_EQ(DSGetHandleSize(text), kLStrHeader);
    DSDisposeHandle(text);
}
