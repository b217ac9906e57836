/*
 * Loads a flat list of error codes and texts, and checks that damaged data are refused and leave
 * the earlier texts in place.
 */
#include "host/notices/HostErrorTexts.h"
#include "diagnostics/errors/ErrorTexts.h"
#include "support/DebugLines.h"
#include "support/Texts.h"
#include "types/kinds/TestDatum.h"

static std::string TextOf(int32_t code)
{
    LText text;
    return GGetOneErrorCode(code, &text.h) ? text.Str() : "none";
}

TEST(HostErrorTexts, AreKeptOnlyWhole)
{
    AlignedTypes types;
    DebugLines lines;
    ASSERT_EQ(GetJQErrorsService()->Init(), kNoErr);
    // The count 2, then code, length and characters of each: 5000 (0x1388) and -1, 4 + 13 + 11 =
    // 28 bytes.
    constexpr std::string_view kCodes("\0\0\0\2" "\0\0\x13\x88" "\0\0\0\5leaks" "\xFF\xFF\xFF\xFF" "\0\0\0\3hot", 28);
    EXPECT_EQ(LoadErrorCodesFromData(LText(kCodes).h), kNoErr);
    EXPECT_EQ(TextOf(5000), "leaks");
    EXPECT_EQ(TextOf(-1), "hot");
    // 0x7F makes the count far too large; below, 26 bytes end within "hot".
    EXPECT_EQ(LoadErrorCodesFromData(LText("\x7F" + std::string(kCodes.substr(1))).h), kFlattenedDataErr);
    EXPECT_EQ(LoadErrorCodesFromData(LText(kCodes.substr(0, 26)).h), kFlattenedDataErr);
    EXPECT_EQ(TextOf(5000), "leaks");
    EXPECT_EQ(LoadErrorCodesFromData(nullptr), kArgErr);
    GetJQErrorsService()->Uninit();
}
