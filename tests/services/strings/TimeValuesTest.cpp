#include "services/strings/TimeValues.h"
#include "support/DebugLines.h"
#include "support/Texts.h"
#include "text/numbers/NumericSupport.h"
#include "text/times/TimeRoutines.h"
#include "types/catalogue/BuiltInTDs.h"
#include <cmath>
#include <gtest/gtest.h>

TEST(TimeValues, AreFormattedByTheirTypeCode)
{
    TimeMgrInit();
    ATime128 noon = ATime128::FromParts(3'155'716'800, 0);
    double seconds = 3'155'716'800, none = NAN;
    uint32_t whole = 3'155'716'800;
    const LText year("%Y-%m-%d");
    const struct {
        int32_t code;
        void* datum;
        const char* text;
    } cases[] = {{kTimeStampCode, &noon, "2003-12-31"}, {fD, &seconds, "2003-12-31"}, {uL, &whole, "2003-12-31"}, {fD | 0x10, &seconds, "2003-12-31"}, {fD, &none, "NaN"}};
    for (const auto& c : cases) {
        LText text("old");
        EXPECT_EQ(FormatDateTimeString(year.h, NumType(c.code), c.datum, 1, &text.h), kNoErr);
        EXPECT_EQ(text.Str(), c.text) << c.code;
    }
    DebugLines lines;
    LText text("old");
    EXPECT_EQ(FormatDateTimeString(year.h, NumType(0x30), &seconds, 1, &text.h), kArgErr);
    EXPECT_EQ(FormatDateTimeString(year.h, cD, &seconds, 1, &text.h), kArgErr);
    EXPECT_EQ(FormatDateTimeString(year.h, fD, nullptr, 1, &text.h), kArgErr);
    EXPECT_EQ(text.Str(), "old");
    EXPECT_EQ(lines.Take().size(), 3u);
}

TEST(TimeValues, RefuseOtherData)
{
    const DebugLines lines;
    double z[2] = {1, 2};
    LStrHandle handle = nullptr;
    LText text;
    int32_t offset = 0;
    const JQDataPtr complex(GetcD(), z), string(GetStringTD(), &handle), time(GetATime128TD(), nullptr);
    EXPECT_EQ(RelTimeToText(JQSubString("%H"), complex, &text.h, 0), kNoErr);
    EXPECT_EQ(text.Str(), "1.000E+0 +2.000E+0 i");
    EXPECT_EQ(RelTimeToText(JQSubString("%H"), string, &text.h, 0), kArgErr);
    EXPECT_EQ(TextToAbsTime(JQSubString("%H"), JQSubString("12"), &offset, time, complex), kArgErr);
    EXPECT_EQ(TextToAbsTime(JQSubString("%H"), JQSubString("12"), &offset, string, JQDataPtr(GetfD(), z)), kArgErr);
    EXPECT_EQ(TextToRelTime(JQSubString("%H"), JQSubString("12"), &offset, string), kArgErr);
    EXPECT_EQ(offset, 0);
}
