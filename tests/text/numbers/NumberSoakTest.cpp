/*
 * Feeds random doubles, random texts and random formats through the number conversions and checks
 * that values survive and nothing runs past its buffer. Each test seeds its own generator through
 * SeedOfRun with a different number and loops for as long as Rounds allows. The last two tests
 * also hold a DebugLines, which they empty in each round so that reports about odd input do not
 * pile up.
 */
#include "support/DebugLines.h"
#include "support/Sequences.h"
#include "text/numbers/KCode.h"
#include "text/numbers/NumToText.h"
#include "text/strings/StringFmtPrint.h"
#include "text/numbers/TextToNum.h"
#include <bit>
#include <cmath>
#include <gtest/gtest.h>
#include <random>

TEST(NumberSoak, EveryDoubleSurvivesTheWayToTextAndBack)
{
    std::mt19937_64 random(SeedOfRun(1));
    for (Rounds rounds(3000); rounds.GoOn();) {
        // Any 64-bit pattern can come up, so infinities, NaNs and denormals are tried as well as
        // ordinary numbers.
        double x = std::bit_cast<double>(random()), back = 0;
        char text[256];
        int32_t length = NumToText(&x, fD, ScientificKCode(16), text, sizeof text);
        ASSERT_EQ(TextToNum(text, length, fD, &back, 0), 1) << text;
        // A NaN is unequal even to itself and needs its own clause. The comparison lets -0 pass
        // for 0 and ignores the payload of a NaN.
        ASSERT_TRUE(back == x || (std::isnan(x) && std::isnan(back))) << text;
    }
}

// Each text is in a block of exactly its length, so that the sanitizer notices a read beyond the end.
TEST(NumberSoak, NoTextLeadsReadersOutOfIt)
{
    static const char kWords[][4] = {"0", "1", "25", "9", ".", ",", "+", "-", "e", "E", "i", "inf", "nan", "arg", " ", "k", "da", "m", "F"};
    std::mt19937 random(SeedOfRun(2));
    DebugLines lines;
    for (Rounds rounds(3000); rounds.GoOn();) {
        std::string text;
        for (uint32_t words = random() % 9; words; words--)
            text += kWords[random() % std::size(kWords)];
        std::vector<char> exact(text.begin(), text.end());
        int32_t length = int32_t(exact.size()), type = 1 + int32_t(random() % 14);
        double value[2];
        TextToNum(exact.data(), length, NumType(type), value, int16_t(random()));
        const uint8_t* cursor = reinterpret_cast<const uint8_t*>(exact.data());
        const uint8_t* start = cursor;
        RTSciStrToNum(&cursor, length, 0, type | kAllowSIPrefix, value);
        // The cursor may stop early, but it must not move beyond the text.
        ASSERT_LE(cursor - start, length) << text;
        lines.Take();
    }
}

TEST(NumberSoak, NoFormatLeavesItsBuffer)
{
    static const char kWords[][6] = {"%",    "d",  "f",   "e",    "x",  "-",   "0",    "5", "12",  ".",   "2$",
                                     "1$",   "ll", "I",   "{",    ";",  ",;",  "\\",   "4", "B",   "abc", "%%"};
    std::mt19937 random(SeedOfRun(3));
    DebugLines lines;
    const double x = 1234.5;
    for (Rounds rounds(3000); rounds.GoOn();) {
        std::string format;
        for (uint32_t words = 1 + random() % 12; words; words--)
            format += kWords[random() % std::size(kWords)];
        int32_t size = 1 + int32_t(random() % 40);
        // The buffer has exactly the size that SNPrintf is told, so one byte too many is already
        // outside the vector.
        std::vector<char> exact(static_cast<size_t>(size));
        int32_t length = SNPrintf(exact.data(), size, format.c_str(), x, x, x, x, x, x, x, x, x, x, x, x);
        ASSERT_LE(length, size) << format;
        lines.Take();
    }
}
