#include "core/memory/MemoryManager.h"
#include "support/DebugLines.h"
#include "text/strings/FormatParser.h"
#include "text/numbers/KCode.h"
#include "text/numbers/NumericSupport.h"
#include <gtest/gtest.h>

static std::string FormatOf(int16_t kCode)
{
    LStrHandle format = nullptr;
    EXPECT_EQ(KCodeToFormat(&kCode, &format), kNoErr);
    std::string text(reinterpret_cast<char*>((*format)->str), size_t((*format)->cnt));
    DSDisposeHandle(format);
    return text;
}

static int16_t KCodeOf(const char* text)
{
    LStrHandle format = nullptr;
    EXPECT_EQ(CToLHStr(text, &format), kNoErr);
    int16_t kCode;
    (void)FormatStringToKCodeDefault(&kCode, format);
    DSDisposeHandle(format);
    return kCode;
}

TEST(KCode, BecomesAFormat)
{
    const struct { int16_t kCode; const char* format; } cases[] = {
        {0, "%.0f"}, {-3, "%.3f"}, {4, "%.3e"}, {64, "%.0d"}, {66, "%.0x"}, {103, "%.3p"}, {140, "%^.9e"},
        {203, "%<%H:%M:%S%3u>t"}, {528, "%<%I:%M %p>T"}, {12800, "%<>T"}, {-98, "%.2f"}, {-103, "%.3f"},
        {4339, "%<%H:%M:%S%3u\n%Y/%m/%d>T"}, {512 + 0x3090, "%<%X\n%x>T"}, {512 + 0x380, "%<%d/%m/%y>T"},
    };
    for (const auto& c : cases)
        EXPECT_EQ(FormatOf(c.kCode), c.format) << c.kCode;
}

TEST(KCode, ComesFromAFormat)
{
    const struct { const char* format; int16_t kCode; } cases[] = {
        {"%.2f", -2}, {"%f", -6}, {"%.99f", -63}, {"%5.3e", 4}, {"%^.3e", 134}, {"%.20p", 120}, {"%.40p", 130},
        {"a %d", 64}, {"%u", 65}, {"%x", 66}, {"%o", 67}, {"%b", 68}, {"%.3t", 203}, {"%.150t", 299},
        {"%.3T", 512 + 0x3003}, {"%<%H:%M:%S%3u %Y>T", 512 + 0xAF3}, {"%<%x %X>T", 512 + 0x3090},
        {"%.2147483647p", 130}, {"%;", kDefaultKCode},
    };
    for (const auto& c : cases)
        EXPECT_EQ(KCodeOf(c.format), c.kCode) << c.format;
}

TEST(KCode, ReportsWhatIsNoFormat)
{
    DebugLines lines;
    using Lines = std::vector<DebugLine>;
    EXPECT_EQ(KCodeOf("%s"), kDefaultKCode);
    EXPECT_EQ(lines.Take(), (Lines{{kDWarnInternal, "What is default precision?"}, {kDWarn, "unknown percentChar: [s]"}}));
    EXPECT_EQ(KCodeOf("none"), kDefaultKCode);
    EXPECT_EQ(lines.Take(), (Lines{{kDPrintf, "FormatInfo called with bad KCode: none"}}));
    for (int16_t bad : {-64, 69, 163, 300, 511, 16896}) {
        EXPECT_EQ(KCodeClass(bad), kFixedClass);
        EXPECT_EQ(lines.Take(), (Lines{{kDWarnInternal, "Bad k_code: " + std::to_string(bad)}}));
    }
}

TEST(KCode, ComesFromADisplayFormat)
{
    FormatSpec spec;
    spec.conversion = 'e';
    spec.engineering = true;
    int16_t kCode;
    DisplayFormatToKCode(&kCode, &spec);
    EXPECT_EQ(kCode, 137);
}

TEST(KCode, ReadsIntegers)
{
    const struct { int16_t kCode; const char* text; NumType type; int64_t value; int32_t isWhole; } cases[] = {
        {66, "ff", iL, 255, 1}, {66, "ff zz", iL, 255, 0}, {67, " 17  ", iL, 15, 1}, {68, "101", iQ, 5, 1},
        {64, "-5", iQ, -5, 1}, {0, "-5", iW, -5, 1}, {65, "-5", iL, 99, 0}, {64, "x", iL, 99, 0},
    };
    for (const auto& c : cases) {
        int64_t value = 0, start = 99;
        ConvertNum(iQ, &start, c.type, &value);
        EXPECT_EQ(StringToNumByKCode(&c.kCode, c.text, StrLen(c.text), c.type, &value), c.isWhole) << c.text;
        ConvertNum(c.type, &value, iQ, &value);
        EXPECT_EQ(value, c.value) << c.text;
    }
    const struct { int16_t kCode; const char* text; double value; } floats[] = {
        {65, "3000000000", 3e9}, {66, "4563918244F40000", 5e18}, {64, "-3000000000", -3e9}, {65, "18446744073709551615", 0x1p64}};
    for (const auto& c : floats) {
        double value = 0;
        EXPECT_EQ(StringToNumByKCode(&c.kCode, c.text, StrLen(c.text), fD, &value), 1);
        EXPECT_EQ(value, c.value) << c.text;
    }
}

TEST(SetFormatKCode, KeepsThePositionInTheGroup)
{
    struct { int16_t code; int32_t group; int16_t expected; const char* report; } cases[] = {
        {205, 100, 105, nullptr}, {120, 200, 220, nullptr}, {299, 100, 130, nullptr}, {160, 100, 129, nullptr},
        {-3, 1, 4, nullptr},      {4, 0, -3, nullptr},      {299, 0, 0, nullptr},     {-98, 131, 133, nullptr},
        {-35, -100, -65, nullptr}, {-36, -100, -100, nullptr}, {528 + 3, 100, 103, nullptr}, {66, 0, 0, nullptr},
        {-3, 66, 66, nullptr},    {-3, 600, 600, nullptr},
        {80, 100, 100, "Bad k_code: 80"},
        {-3, 7, 0, "Wrong output k-code in SetFormat function:7"},
    };
    for (const auto& c : cases) {
        DebugLines lines;
        int16_t code = c.code;
        SetFormatKCode(&code, c.group);
        EXPECT_EQ(code, c.expected) << c.code << " to " << c.group;
        std::vector<DebugLine> reports;
        if (c.report)
            reports.push_back({kDWarnInternal, c.report});
        EXPECT_EQ(lines.Take(), reports);
    }
}
