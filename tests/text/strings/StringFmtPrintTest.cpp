/*
 * Compares the output of the printf family with fixed texts. Most cases go through Print, which
 * formats the same arguments into a buffer and into null and expects one length from both. Later
 * tests cover arguments taken by position, debug reports, cut-off output, and targets that grow.
 * The path text procedure is global, so the test that sets it also resets it.
 */
#include "core/memory/MemoryManager.h"
#include "support/DebugLines.h"
#include "text/strings/LString.h"
#include "text/strings/StringFmtPrint.h"
#include <gtest/gtest.h>
#include <limits>

// SPrintf isn't told the size of the buffer, so a result may have at most 511 characters. Each
// format runs twice, which also doubles the debug lines it causes.
template <class... Args> static std::string Print(const char* format, Args... args)
{
    char text[512];
    int32_t length = SPrintf(text, format, args...);
    EXPECT_EQ(SPrintf(nullptr, format, args...), length) << format;
    EXPECT_EQ(text[length], 0);
    return {text, size_t(length)};
}

TEST(StringFmtPrint, PrintsIntegers)
{
    EXPECT_EQ(Print("%d %i %u", -42, 7, -1), "-42 7 4294967295");
    EXPECT_EQ(Print("%x %o %b", -1, 8, 5), "FFFFFFFF 10 101");
    EXPECT_EQ(Print("%lld %llx %llu", INT64_MIN, int64_t(-2), int64_t(-1)),
              "-9223372036854775808 FFFFFFFFFFFFFFFE 18446744073709551615");
    EXPECT_EQ(Print("%ld %Id|%5d|%-5d|%05d", 1, 2, -42, -42, -42), "1 2|  -42|-42  |-0042");
    EXPECT_EQ(Print("%a %-3d.", 0x1234, 12345), "0x00001234 12345.");
    EXPECT_EQ(Print("%.1d", 123), "123");
}

TEST(StringFmtPrint, PrintsRealNumbers)
{
    // -0.125 lies halfway between two results and goes to the even digit, -0.12, as 2.25 gives 2.2
    // below.
    EXPECT_EQ(Print("%f %.2f %F", 1.5, -0.125, 1e17), "1.500000 -0.12 100000000000000000.000000");
    EXPECT_EQ(Print("%f %f", 1e20, 1e-20), "1.000000E+20 1.000000E-20");
    EXPECT_EQ(Print("%e %E %g %.3G %12e", 1.5, 1.5, 0.0, 1234.5, 2.0),
              "1.500000E+0 1.500000E+0 0.000000E+0 1.234E+3  2.000000E+0");
    // Of the 40 places asked for, 16 are printed, which makes 17 significant digits.
    EXPECT_EQ(Print("%.40e", 1.0 / 3), "3.3333333333333331E-1");
    EXPECT_EQ(Print("%8.3f|%-8.1f|%08.2f", 3.14159, 2.25, -1.5), "   3.142|2.2     |-0001.50");
    EXPECT_EQ(Print("%5.1f", 123456.0), "1.2E+5");  // too wide for fixed notation
    EXPECT_EQ(Print("%8.2f|%.2f|%1.1f|%8.2f", 1.2e-12, 5e-19, 0.0, -1e-300), "    0.00|0.00|0.0|   -0.00");
    const double infinity = std::numeric_limits<double>::infinity();
    EXPECT_EQ(Print("%f %e %5f", infinity, -infinity, std::numeric_limits<double>::quiet_NaN()), "Inf -Inf   NaN");
}

TEST(StringFmtPrint, PrintsValuesOfATypeThatTheFormatNames)
{
    int8_t small = -1;
    uint64_t large = UINT64_MAX;
    float single = 0.5f;
    double complex[] = {1, -2};
    // A type in braces makes the argument a pointer to a value of that type, whose size counts: -1
    // in one byte is FF or 255.
    EXPECT_EQ(Print("%{iB}d %{iB}x %{uB}u", &small, &small, &small), "-1 FF 255");
    EXPECT_EQ(Print("%{uQ}u %{fS}f %{cD}.1e", &large, &single, complex), "18446744073709551615 0.500000 ");
    EXPECT_EQ(Print("%.1{cD}e %.0{iB}f", complex, &small), "1.0E+0 -2.0E+0 i -1");
    // The star takes the type from an argument before the pointer. Type 2 reads FF FE as -2, so
    // the high byte comes first.
    EXPECT_EQ(Print("%{*}d %{iL}d", 2, "\xFF\xFE", nullptr), "-2 0");
}

TEST(StringFmtPrint, PrintsTexts)
{
    const uint8_t pascal[] = "\3abc";
    // The count takes four bytes, high byte first, and starts behind the x.
    const uint8_t counted[] = "x\0\0\0\2de";  // the length is at an odd address
    struct { const char* text; int32_t length; } view{"fghi", 3};
    LStrHandle h = nullptr;
    ASSERT_EQ(CToLHStr("long", &h), kNoErr);
    EXPECT_EQ(Print("%s %p %P %lp %Ip %h %H", "c", pascal, counted + 1, pascal, counted + 1, &view, h),
              "c abc de abc de fgh long");
    DSDisposeHandle(h);
    const int32_t negative = -5;
    EXPECT_EQ(Print("<%3P>", &negative), "<   >");
    EXPECT_EQ(Print("<%s%H%p%q>", nullptr, nullptr, nullptr, nullptr), "<>");
    EXPECT_EQ(Print("<%-3H|%2H>", nullptr, nullptr), "<   |  >");
    EXPECT_EQ(Print("%5s|%-5s|%05s", "ab", "ab", "ab"), "   ab|ab   |000ab");
    // Precision limits the padding too: %5.3s pads abc to five characters and then keeps the first
    // three, two spaces and a.
    EXPECT_EQ(Print("%.2s|%.0s|%5.3s|%-6.3s|", "abcdef", "abc", "abcdef", "a"), "ab||  a|a  |");
    // The number says how many bytes of the argument to print, highest first. Without one the low
    // byte counts, so 0x141 gives A.
    EXPECT_EQ(Print("%c%2c%4c", 0x141, 0x4142, 0x54455854), "AABTEXT");
}

TEST(StringFmtPrint, PrintsRecordsAndPaths)
{
    const int16_t point[] = {3, 7}, rect[] = {1, 2, -3, 4};
    EXPECT_EQ(Print("%q %Q %r %9R", point, point, rect, rect), "(7,3) hv(7,3) (1, 2, -3, 4) tlbr(1, 2, -3, 4)");
    // The pointer 16 is only compared, not read through. Null must be printed without a call, or
    // the comparison would fail.
    SetPathTextProc([](const PathRef* path, char* to, int32_t size) {
        EXPECT_EQ(path, reinterpret_cast<const PathRef*>(16));
        return SNPrintf(to, size, "/c/x");
    });
    EXPECT_EQ(Print("%z %z", nullptr, 16), "NULL /c/x");
    SetPathTextProc(nullptr);
}

TEST(StringFmtPrint, ReadsEscapesAndSeparators)
{
    // The format has escapes of its own. Hexadecimal ones take one or two digits: \41 is A, but
    // \4G is the character 4 and then G.
    EXPECT_EQ(Print("a\\tb\\s\\41\\4G\\\\\\q"), std::string("a\tb A\4G\\q"));
    EXPECT_EQ(Print("50%"), "50%");
    EXPECT_EQ(Print("%% %-"), "% -");
    // A separator code holds until the next one: comma, back to the point, then comma again as 2C.
    EXPECT_EQ(Print("%,;%.2f %;%.1f%\\2C;%.1f", 3.25, 0.5, 0.5), "3,25 0.50,5");
    uint8_t separator = 0;
    for (const char* none : {"x;", "%;", "[;", ",", ""}) {
        const uint8_t* cursor = reinterpret_cast<const uint8_t*>(none);
        EXPECT_EQ(ParseDecimalSeparatorCode(&cursor, cursor + StrLen(none), &separator), 0) << none;
    }
}

TEST(StringFmtPrint, TakesArgumentsByPosition)
{
    EXPECT_EQ(Print("%2$s %1$s", "a", "b"), "b a");
    // The third argument is printed first, so the sizes of the two before it must be gathered from
    // later conversions.
    EXPECT_EQ(Print("%3$lld|%1$-4d|%2$.1f|%1$04d", 5, 0.5, int64_t(1) << 40), "1099511627776|5   |0.5|0005");
    char text[8] = {};
    EXPECT_EQ(SNPrintf(text, 4, "%2$s %1$s", "abc", "de"), 4);  // the end cuts off the first argument
    EXPECT_STREQ(text, "de ");
}

TEST(StringFmtPrint, ReportsWhatIsNoConversionAndEndsThere)
{
    const DebugLine unknown{kDWarn, "Unknown Conversion"};
    DebugLines lines;
    for (const char* format : {"ab%5", "ab%y", "ab%{iZ}d", "ab%d%", "ab%11$d", "ab%1${*}d"}) {
        std::string text = Print(format, 1);
        bool isFine = !strcmp(format, "ab%d%");
        EXPECT_EQ(text, isFine ? "ab1%" : "ab") << format;
        EXPECT_EQ(lines.Take(), isFine ? std::vector<DebugLine>{} : std::vector<DebugLine>(2, unknown)) << format;
    }
    auto reports = [&](const char* format) {
        SPrintf(nullptr, format, 1, 2, 3);
        return lines.Take();
    };
    using Lines = std::vector<DebugLine>;
    EXPECT_EQ(reports("%1$d %d"), (Lines{{kDPrintf, "Can't mix ANSI and %n$ specifiers"}, unknown}));
    EXPECT_EQ(reports("%d %1$d"), (Lines{unknown}));
    EXPECT_EQ(reports("%1$d %3$d"), (Lines{{kDPrintf, "Not all parameters between 1 and 2 specified"}}));
    EXPECT_EQ(reports("%2$d %2$s"), (Lines{{kDPrintf, "Parameter 1 type info [-2] redefined (was [-1])"}, unknown}));
}

TEST(StringFmtPrint, NeverWritesBehindTheBuffer)
{
    char text[8];
    for (int32_t size = 0; size <= 7; size++) {
        memset(text, '#', sizeof text);
        int32_t length = SNPrintf(text, size, "a%4db", 12);
        // Cut output returns the size given, not the full length: size 4 stores a, two spaces and
        // the zero, and returns 4.
        EXPECT_EQ(length, size < 6 ? size : 6);
        EXPECT_EQ(std::string(text, 8), (size ? std::string("a  12b").substr(0, size_t(size - 1)) + '\0' : "") +
                                            std::string(size_t(8 - (size < 7 ? size : 7)), '#'));
    }
    EXPECT_EQ(SNPrintf(nullptr, 2, "abcdef"), 6);
    // The widths add up to more than an int32_t holds, so the length stops at its maximum.
    EXPECT_EQ(SPrintf(nullptr, "%2000000000d%2000000000d%99999999999999s", 1, 1, "x"), INT32_MAX);
}

TEST(StringFmtPrint, PrintsIntoHandlesAndStrings)
{
    char** h = HPrintf(nullptr, "%d", 5);
    EXPECT_STREQ(*h, "5");
    EXPECT_EQ(HPrintf(h, "<%s>", std::string(600, 'x').c_str()), h);
    EXPECT_EQ(*h, '<' + std::string(600, 'x') + '>');
    EXPECT_EQ(DSGetHandleSize(h), 603u);
    DSDisposeHandle(h);
    std::string s = "a";
    // The argument points into the target, so the text must be formatted before s changes.
    EXPECT_EQ(StdAppendPrintf(&s, "%s-%d", s.c_str(), 2), kNoErr);
    EXPECT_EQ(s, "aa-2");
}
