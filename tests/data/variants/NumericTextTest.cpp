/*
 * Checks the conversion of numeric data to text and back, mostly with fixed-point types whose
 * words are easy to work out by hand. Fixed builds such a type, Text writes a value into a local
 * buffer, and TDFromText reads text back into a word. The cases cover formats, rounding, range and
 * the decimal point. A StartedTypes object has to live while types are in use, so every test has
 * one.
 */
#include "data/variants/NumericText.h"
#include "support/DebugLines.h"
#include "text/numbers/KCode.h"
#include "types/core/StartedTypes.h"
#include "types/kinds/numbers/TDBasicNumeric.h"
#include "types/kinds/numbers/TDFixedPoint.h"

namespace {
TDRFixedPoint Fixed(bool isSigned, int32_t wordLength, int32_t integerWordLength)
{
    TDWFixedPoint td;
    td.SetEncoding(isSigned, wordLength, integerWordLength, kFXPInvalidPartLength);
    return TDRFixedPoint(td);
}

std::string Text(const TDRNumeric& td, const void* value, int16_t kCode, uint8_t decimalPoint = '.')
{
    char text[64];
    // TDToText returns the length, which sets the end of the string; a length of 0 gives an empty
    // string.
    return std::string(text, size_t(TDToText(td, value, kCode, text, sizeof text, decimalPoint)));
}
}  // namespace

struct FixedTextCase {
    const char* name;
    int16_t kCode;
    const char* text;
    // False where the text drops the fraction: "-10" can't give back the word of -10.5.
    bool isRead = true;
};
class FixedPointText : public testing::TestWithParam<FixedTextCase> {
    StartedTypes m_types;
};

// The value is -10.5 in a word of 16 bits, 8 of them before the point.
TEST_P(FixedPointText, GoesOutAndComesBack)
{
    const FixedTextCase& c = GetParam();
    const TDRFixedPoint td = Fixed(true, 16, 8);
    // The 16 bits are F580, that is -2688, and -2688 / 2^8 = -10.5. The upper 48 bits repeat the
    // sign, and the word read back has to have them, too.
    const uint64_t word = 0xFFFFFFFFFFFFF580;
    const std::string text = Text(td, &word, c.kCode, ',');
    EXPECT_EQ(text, c.text);
    uint64_t read = 0;
    if (c.isRead) {
        EXPECT_TRUE(TDFromText(td, reinterpret_cast<const uint8_t*>(text.data()), int32_t(text.size()), &read, c.kCode, ','));
        EXPECT_EQ(read, word);
    }
}

// Hex and Binary show the bits of the word: 11110101 is -11 as a signed byte, and .1 adds a half,
// which makes -10.5.
INSTANTIATE_TEST_SUITE_P(Formats, FixedPointText, testing::Values(
    FixedTextCase{"Whole", kDecimalKCode, "-10", false},
    FixedTextCase{"Fixed", FixedKCode(2), "-10,50"},
    FixedTextCase{"Scientific", ScientificKCode(3), "-1,05E+1"},
    FixedTextCase{"Engineering", kEngineeringClass + 3, "-10,5E+0"},
    FixedTextCase{"Prefix", kSIPrefixClass + 3, "-10,5E+0"},
    FixedTextCase{"Hex", kHexKCode, "F580x2^-8"},
    FixedTextCase{"Binary", kBinaryKCode, "11110101.10000000"}),
    [](const auto& info) { return info.param.name; });

// The value of the last bit may also be a half, or 16.
TEST(NumericText, IsReadAsTheNearestValue)
{
    const StartedTypes types;
    static constexpr struct {
        // The word counts units of 2^(integerWordLength - wordLength). With 48 and 16, 0.1 * 2^32
        // = 429496729.6 becomes 429496730. With 16 and 20 a unit is 16, so 23.9 / 16 = 1.49 gives
        // 1 and 24 / 16 = 1.5 gives 2.
        int32_t wordLength, integerWordLength;
        std::string_view text;
        int64_t word;
    } cases[] = {
        {48, 16, "0.1", 429496730},     {48, 16, "-0.1", -429496730}, {48, 16, "122.8", 527421983949}, {48, 16, "1E-3", 4294967},
        {48, 16, "0.0000000002", 1},    {48, 16, "2.5m", 10737418},   {17, 16, "0.26", 1},             {17, 16, "1.2", 2},
        {16, 20, "23.9", 1},            {16, 20, "24", 2},            {16, 20, "0.1", 0},
    };
    for (const auto& c : cases) {
        int64_t word = 0;
        EXPECT_TRUE(TDFromText(Fixed(true, c.wordLength, c.integerWordLength), reinterpret_cast<const uint8_t*>(c.text.data()),
                               int32_t(c.text.size()), &word, FixedKCode(0), '.'));
        EXPECT_EQ(word, c.word) << c.text;
    }
}

TEST(NumericText, KeepsToTheRangeAndTellsTheEnd)
{
    const StartedTypes types;
    const uint8_t text[] = "300x";
    uint64_t word = 0;
    const uint8_t* end = nullptr;
    // 300 doesn't fit in 8 unsigned bits: the call fails but still stores the nearest limit, 255,
    // and sets end to the "x" behind the digits.
    EXPECT_FALSE(TDFromText(Fixed(false, 8, 8), text, 4, &word, FixedKCode(0), '.', &end));
    EXPECT_EQ(word, 255u);
    EXPECT_EQ(end, text + 3);
}

TEST(NumericText, OfPlainNumbersIsTheirBaseTypes)
{
    const StartedTypes types;
    // An enum is written as its number, "1", and not as its item "b".
    const TDRUInt8 items(TDREnum(TDWEnum() << "a" << "b"), nullptr);
    const uint8_t item = 1;
    EXPECT_EQ(Text(items, &item, kDecimalKCode), "1");
    double number = 0;
    EXPECT_TRUE(TDFromText(TDRNumeric(GetfD()), reinterpret_cast<const uint8_t*>("2,5"), 3, &number, FixedKCode(1), ','));
    EXPECT_EQ(number, 2.5);
}

TEST(NumericText, OfFixedPointHasNoTimes)
{
    const StartedTypes types;
    DebugLines lines;
    const uint64_t word = 1;
    EXPECT_EQ(Text(Fixed(true, 16, 8), &word, kRelTimeClass), "");
    EXPECT_EQ(lines.Take(), (std::vector<DebugLine>{{kDWarnInternal, "Unsupported format200"}}));
}
