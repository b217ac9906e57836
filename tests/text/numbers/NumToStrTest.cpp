#include "text/numbers/NumToStr.h"
#include "support/DebugLines.h"
#include <gtest/gtest.h>

namespace {

// A number, which is written by the function for its own type.
struct Number {
    enum { kI32, kU32, kI64, kU64 } type;
    uint64_t bits;
    int32_t ToStr(char* to, int32_t size, int32_t base, int32_t* ok) const
    {
        switch (type) {
        case kI32: return NumToStrI32(int32_t(bits), to, size, base, ok);
        case kU32: return NumToStrU32(uint32_t(bits), to, size, base, ok);
        case kI64: return NumToStrI64(int64_t(bits), to, size, base, ok);
        default: return NumToStrU64(bits, to, size, base, ok);
        }
    }
};

std::string Incomplete(const char* base)
{
    return std::string("Incomplete conversion in NumToStr: buffer provided was not large enough "
                       "to represent the number in base ") + base + ".";
}

TEST(NumToStr, WritesWhatFitsAndTellsOfTheRest)
{
    const std::string noSign = "Unable to include sign in NumToStr: buffer too small.";
    const std::string noRoom = "NumToStr requires at least 2 bytes in the input buffer.";
    struct { Number number; int32_t base, size; const char* expected; std::vector<std::string> reports; } cases[] = {
        {{Number::kU32, 255}, 16, 3, "FF", {}},
        {{Number::kU32, 255}, 16, 2, "F", {Incomplete("16")}},
        {{Number::kU32, 0}, 10, 80, "0", {}},
        {{Number::kU32, 0xFFFFFFFF}, 2, 80, "11111111111111111111111111111111", {}},
        {{Number::kI32, uint64_t(-5)}, 10, 80, "-5", {}},
        {{Number::kI32, uint64_t(-1)}, 16, 80, "FFFFFFFF", {}},
        {{Number::kI32, 0x80000000}, 10, 12, "-2147483648", {}},
        {{Number::kI32, 0x80000000}, 10, 11, "2147483648", {noSign}},
        {{Number::kI32, uint64_t(-123)}, 10, 3, "23", {Incomplete("10"), noSign}},
        {{Number::kI64, 0x8000000000000000}, 10, 80, "-9223372036854775808", {}},
        {{Number::kU64, 0xFFFFFFFFFFFFFFFF}, 10, 80, "18446744073709551615", {}},
        {{Number::kU64, 0xFFFFFFFFFFFFFFFF}, 8, 80, "1777777777777777777777", {}},
        {{Number::kU64, 0x1234567890ABCDEF}, 16, 80, "1234567890ABCDEF", {}},
        {{Number::kU32, 1}, 7, 80, "", {Incomplete("7")}},
        {{Number::kU32, 1}, 10, 1, "", {noRoom}},
    };
    for (const auto& c : cases) {
        char text[80] = "old";
        DebugLines lines;
        EXPECT_EQ(c.number.ToStr(text, c.size, c.base, nullptr), int32_t(strlen(c.expected)));
        EXPECT_STREQ(text, c.expected);
        std::vector<DebugLine> reports;
        for (const std::string& report : c.reports)
            reports.push_back({kDWarnInternal, report});
        EXPECT_EQ(lines.Take(), reports);

        int32_t ok = -1;
        (void)c.number.ToStr(text, c.size, c.base, &ok);
        EXPECT_EQ(ok, c.reports.empty());
        EXPECT_TRUE(lines.Take().empty()) << "an error that the caller receives was also written to the log";
    }
}

}  // namespace
