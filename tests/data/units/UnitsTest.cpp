/*
 * Tests reading unit strings into conversion factors, matching them with the units of a number
 * type, writing a type's units as text, and changing the prefix in a string. Types are built from
 * pairs of a base unit's index and its exponent. Most checks are rows of tables, where error
 * numbers tell the failures apart and the cursor shows how far reading got.
 */
#include "data/units/Units.h"
#include <gtest/gtest.h>
#include <initializer_list>

static TDR NumberWith(std::initializer_list<std::pair<int32_t, int32_t>> exponents)
{
    TDWUnits units;
    for (const auto& unit : exponents)
        units << unit;
    TDWFloat64 type;
    type.SetUnits(TDRUnits(units));
    return TDRFloat64(type);
}

// These are the indices used in the exponent pairs, so their order matters.
enum { kRad, kSr, kS, kM, kKg, kA, kK };

TEST(Units, ParseStringsOfUnits)
{
    const struct {
        const char* text;
        int32_t err;
        // The offset is added before the factor applies: 32 degF gives (32 + 459.67) * 5 / 9 =
        // 273.15 K.
        double offset, factor;
        // The power of ten in the first unit's prefix, or 100 where there is none to tell, as for
        // an empty text or a first unit with an exponent.
        int32_t prefix;
        const char* rest = "";
    } cases[] = {
        {"", 0, 0, 1, 100},
        {" - ", 0, 0, 1, 100},
        {"km/h", 0, 0, 1000. / 3600, 3},
        {"degF", 0, 459.67, 5. / 9, 0},
        {"m-in", 0, 0, 0.0254e-3, -3},
        {"min", 0, 0, 60, 0},
        {"dam", 0, 0, 10, 1},
        {"mg", 0, 0, 1e-6, -3},
        {"s/mm^2", 0, 0, 1e6, 0},
        {"1/s", 5, 0, 1, 100, "1/s"},
        {"m^-2 kg", 0, 0, 1, 100},
        {"mkg", 5, 0, 1, 100, "mkg"},
        {"kkg", 5, 0, 1, 100, "kkg"},
        {"degC^2", 1, 0, 1, 100},
        {"* 2 m", 7, 0, 1, 100, "* 2 m"},
        {"2 m", 5, 0, 1, 100, "2 m"},
        {"m/2", 7, 0, 1, 0, "/2"},
        {"m^", 4, 0, 1, 100},
        {"m^99999999999", 4, 0, 1, 100},
        {"$0", 6, 0, 1, 100, "$0"},
        {"$12", 6, 0, 1, 100, "$12"},
        {"m//s", 5, 0, 1, 0, "/s"},
        {"m/", 3, 0, 1, 0},
        {"J/pint", 0, 0, 1 / 4.731764750e-4, 0},
    };
    for (const auto& c : cases) {
        const char* cursor = c.text;
        UnitConversion conversion;
        int32_t prefix = 0;
        EXPECT_EQ(ParseUnitString(&cursor, &conversion, false, &prefix), c.err) << c.text;
        EXPECT_EQ(prefix, c.prefix) << c.text;
        // Compared as a ratio, since the factors run from 1e-6 to 1e6 and one absolute tolerance
        // would not suit them all.
        EXPECT_NEAR(conversion.factor / c.factor, 1, 1e-9) << c.text;
        EXPECT_NEAR(conversion.offset, c.offset, 1e-9) << c.text;
        EXPECT_STREQ(cursor, c.rest) << c.text;
    }
}

TEST(Units, FitOnlyTheirTypes)
{
    double offset, factor;
    const TDR speed = NumberWith({{kM, 1}, {kS, -1}});
    EXPECT_TRUE(UnitStringToFactorOffset("km/h", &offset, &factor, speed, nullptr));
    EXPECT_FALSE(UnitStringToFactorOffset("km", &offset, &factor, speed, nullptr));
    EXPECT_EQ(factor, 0);
    EXPECT_FALSE(UnitStringToFactorOffset("km", &offset, &factor, GetfD(), nullptr));
}

TEST(Units, AreWrittenShort)
{
    // Units that match no derived unit come out in the order of their indices, so s stands before
    // m. A negative index is written with $, and 9 has no name.
    const std::pair<std::string, TDR> cases[] = {
        {"Hz", NumberWith({{kS, -1}})},
        {"V", NumberWith({{kM, 2}, {kKg, 1}, {kS, -3}, {kA, -1}})},
        {"Gy", NumberWith({{kM, 2}, {kS, -2}})},
        {"s^-1 m", NumberWith({{kM, 1}, {kS, -1}})},
        {"$3^2 ??", NumberWith({{-3, 2}, {9, 1}})},
        {"K^2", NumberWith({{kK, 2}})},
        {"", GetfD()},
        {"", TDR()},
    };
    for (const auto& [text, type] : cases)
        EXPECT_EQ(UnitsToString(type), text);
}

TEST(Units, TakeOtherPrefixes)
{
    // For m the power is absolute, so 0 turns km into m, but for kg it counts from kg itself: -3
    // gives g and 3 gives Mg. The hyphen keeps m-in apart from min, the minute; kin needs none.
    // Where the result is not 0, the text stays as it was.
    const struct {
        std::string text;
        int32_t power, result;
        std::string made;
    } cases[] = {
        {"kg", -3, 0, "g"},      {"kg", 3, 0, "Mg"},     {"kg", 0, 0, "kg"},      {"m", -3, 0, "mm"},        {"in", -3, 0, "m-in"},
        {"g", 3, 0, "kg"},       {"km/h", 0, 0, "m/h"},  {"m-in s", 3, 0, "kin s"}, {"kg", 24, 53, "kg"},    {"m^2", 3, 1, "m^2"},
        {"m", 4, 1, "m"},        {"/s", 3, 1, "/s"},     {"what", 3, 1, "what"},  {"", 3, 1, ""},            {"$2", 3, 0, "k$2"},
    };
    for (const auto& c : cases) {
        std::string text = c.text;
        EXPECT_EQ(SetUnitPrefix(&text, c.power), c.result) << c.text;
        EXPECT_EQ(text, c.made) << c.text << " " << c.power;
    }
}
