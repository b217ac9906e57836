#include "support/DebugLines.h"
#include "text/strings/CString.h"
#include "text/numbers/KCode.h"
#include "text/numbers/NumToText.h"
#include "text/numbers/NumericSupport.h"
#include <gtest/gtest.h>
#include <limits>

template <class T> static std::string Text(T value, NumType type, int32_t kCode, int32_t* exponent = nullptr)
{
    char text[256];
    int16_t code = int16_t(kCode);
    int32_t length = NumToTextEx(&value, type, &code, text, sizeof text, '.', exponent);
    EXPECT_EQ(StrLen(text), length);
    return text;
}

struct Complex { double real, imaginary; };
struct ComplexSingle { float real, imaginary; };
constexpr double kDInfinity = std::numeric_limits<double>::infinity();

TEST(NumToText, ShowsIntegers)
{
    EXPECT_EQ(Text(int8_t(-1), iB, 64), "-1");
    EXPECT_EQ(Text(int8_t(-1), iB, 65), "255");
    EXPECT_EQ(Text(int8_t(-1), iB, 66), "FF");
    EXPECT_EQ(Text(int16_t(-1), iW, 68), "1111111111111111");
    EXPECT_EQ(Text(uint16_t(65535), uW, 64), "65535");
    EXPECT_EQ(Text(INT64_MIN, iQ, 64), "-9223372036854775808");
    EXPECT_EQ(Text(int64_t(-1), iQ, 67), "1777777777777777777777");
    EXPECT_EQ(Text(2.5, fD, 64), "2");
    EXPECT_EQ(Text(-3.5, fD, 64), "-4");
    EXPECT_EQ(Text(-1.0, fD, 65), "0");
    EXPECT_EQ(Text(-1.0, fD, 66), "FFFFFFFFFFFFFFFF");
    EXPECT_EQ(Text(1.8e19, fD, 66), "F9CCD8A1C5080000");
    EXPECT_EQ(Text(Complex{7, 8}, cD, 64), "7");
}

TEST(NumToText, ShowsRealNumbers)
{
    EXPECT_EQ(Text(3.14159, fD, -2), "3.14");
    EXPECT_EQ(Text(-0.0, fD, -2), "-0.00");
    EXPECT_EQ(Text(0.1f, fS, -9), "0.100000001");
    EXPECT_EQ(Text(1500.0, fX, 3), "1.50E+3");
    EXPECT_EQ(Text(1e-300, fD, 1), "1E-300");
    EXPECT_EQ(Text(int32_t(25), iL, 2), "2.5E+1");
    EXPECT_EQ(Text(int32_t(-7), iL, -1), "-7.0");
    EXPECT_EQ(Text(1e300, fD, -6), "1.000000E+300");
    EXPECT_EQ(Text(0x1p100, fD, 0), "1267650600228229401496703205376");
    for (int32_t kCode : {-3, 4, 103, 134}) {
        EXPECT_EQ(Text(kDInfinity, fD, kCode), "Inf");
        EXPECT_EQ(Text(-float(kDInfinity), fS, kCode), "-Inf");
        EXPECT_EQ(Text(std::numeric_limits<double>::quiet_NaN(), fD, kCode), "NaN");
    }
}

TEST(NumToText, ShowsLongIntegersExactly)
{
    EXPECT_EQ(Text(int64_t(123456789012345678), iQ, 4), "1.235E+17");
    EXPECT_EQ(Text(int64_t(-9007199254740993), iQ, -2), "-9007199254740993.00");
    EXPECT_EQ(Text(uint64_t(99950), uQ, 3), "1.00E+5");
    EXPECT_EQ(Text(int64_t(-7), iQ, 3), "-7.00E+0");
    EXPECT_EQ(Text(int64_t(95), iQ, 1), "1E+2");
}

TEST(NumToText, ShowsPowersOfAThousand)
{
    struct { double value; const char *engineering, *si; } cases[] = {  // both with 2 digits
        {1500, "1.50E+3", "1.50k"},      {15000, "15.00E+3", "15.00k"},   {0.047, "47.00E-3", "47.00m"},
        {150000, "150.00E+3", "150.00k"}, {999.996, "1.00E+3", "1.00k"},   {99.9996, "100.00E+0", "100.00"},
        {99.996, "100.00E+0", "100.00"},  {-9.996, "-10.00E+0", "-10.00"}, {1e30, "1.00E+30", "1.00E+30"},
        {0, "0.00E+0", "0.00"},           {2.5e-24, "2.50E-24", "2.50y"},  {0.25, "250.00E-3", "250.00m"},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(Text(c.value, fD, 133), c.engineering);
        EXPECT_EQ(Text(c.value, fD, 102), c.si);
    }
    EXPECT_EQ(Text(int64_t(1234567), iQ, 131), "1E+6");
    EXPECT_EQ(Text(12.0f, fS, 100), "12");
}

TEST(NumToText, SharesAnExponent)
{
    int32_t exponent = 0;
    EXPECT_EQ(Text(15000.0, fD, 102, &exponent), "15.00");
    EXPECT_EQ(exponent, 3);
    EXPECT_EQ(Text(1.5, fD, 133, &exponent), "1.50");  // 1.5 thousands
    EXPECT_EQ(exponent, 3);
    exponent = kNoSIPrefix;
    EXPECT_EQ(Text(15000.0, fD, 102, &exponent), "15.00E+3");
    EXPECT_EQ(exponent, kNoSIPrefix);
    exponent = 0;
    EXPECT_EQ(Text(Complex{1000, -2000}, cD, 101, &exponent), "1.0 -2.0 i");
    EXPECT_EQ(exponent, 3);
    exponent = 0;
    EXPECT_EQ(Text(Complex{1000, 2}, cD, 101, &exponent), "1.0k +2.0 i");
    EXPECT_EQ(exponent, 0);
}

TEST(NumToText, ShowsComplexNumbers)
{
    EXPECT_EQ(Text(Complex{1, -2}, cD, 2), "1.0E+0 -2.0E+0 i");
    EXPECT_EQ(Text(ComplexSingle{0.5f, 2}, cS, -1), "0.5 +2.0 i");
    EXPECT_EQ(Text(Complex{3, 4}, cX, -102), "5.00 arg 0.93");
    EXPECT_EQ(Text(Complex{1e200, 1e200}, cD, -98), "1.4E+200 arg 7.9E-1");
    EXPECT_EQ(Text(Complex{1, 2}, cD, 203), "1.000 +2.000 i");
    EXPECT_EQ(Text(Complex{0x1p500, 1}, cD, 0).size(), 151u + 5);  // one part may need more than half of the room
    EXPECT_EQ(Text(Complex{1e150, -1e150}, cD, -2), "1.00E+150 -1.00E+150 i");  // with too little room, exponents are used
    EXPECT_EQ(Text(Complex{-1.7e308, kDInfinity}, cD, -2), "-1.70E+308 +Inf i");
}

TEST(NumToText, ReportsWhatItCannotShow)
{
    DebugLines lines;
    using Lines = std::vector<DebugLine>;
    EXPECT_EQ(Text(1.5, fD, 300), "2");
    EXPECT_EQ(lines.Take(), (Lines{{kDWarnInternal, "Bad k_code: 300"}}));
    EXPECT_EQ(Text(1.5, fD, -100), "1.50");
    EXPECT_EQ(lines.Take(), (Lines{{kDWarn, "Bad KCode:-100 in NumToTextExtT"}}));
    EXPECT_EQ(Text(1.5, NumType(15), 66), "");
    EXPECT_EQ(lines.Take(), (Lines{{kDWarn, "Complex number can't be shown in bin/hex/oct"}}));
    EXPECT_EQ(Text(1.5, NumType(0), 64), "");
    EXPECT_EQ(lines.Take(), (Lines{{kDAbort, "unsupported type in NumToText"}}));
    EXPECT_EQ(Text(1.5, fD, 203), "");  // the format is one for times, which is no error
    EXPECT_EQ(lines.Take(), Lines{});
}

TEST(NumToText, CutsWhatDoesNotFit)
{
    DebugLines lines;
    const double x = 1234.5;
    char text[] = "########";
    EXPECT_EQ(NumToText(&x, fD, -63, text, 6), 5);
    EXPECT_EQ(std::string(text, 8), std::string("1.234\0##", 8));
    EXPECT_EQ(lines.Take(), (std::vector<DebugLine>{{kDWarn, "buffer overflow"}}));
    EXPECT_EQ(NumToText(&x, fD, -63, nullptr, 0), 0);
}

TEST(NumToText, TakesNullForZero)
{
    char text[16];
    int16_t fixed = -2;
    NumToTextEx(nullptr, fD, &fixed, text, sizeof text, ',');
    EXPECT_STREQ(text, "0");
    NumToTextEx(nullptr, cD, &fixed, text, sizeof text, ',');
    EXPECT_STREQ(text, "0 + 0i");
    NumToText(nullptr, cD, 66, text, sizeof text);
    EXPECT_STREQ(text, "0");
}

TEST(NumToText, PrintsPlainIntegers)
{
    char text[16];
    int64_t large = -5'000'000'000;
    EXPECT_EQ(MakeIntStr(&large, text, sizeof text, 10, 1, iQ), 11);
    EXPECT_STREQ(text, "-5000000000");
    int32_t word = -1;
    EXPECT_EQ(IntToStr(&word, text, sizeof text, 16, 1, iB), 8);
    EXPECT_EQ(Int32ToDecStr(INT32_MIN, text, sizeof text), 11);
    EXPECT_EQ(UInt32ToDecStr(UINT32_MAX, text, sizeof text), 10);
    EXPECT_STREQ(text, "4294967295");
}
