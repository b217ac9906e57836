/*
 * Checks fixed-point types, whose values are 64-bit integers scaled by a power of two, optionally
 * followed by an overflow status byte. The first tests derive the encoding from lengths, ranges or
 * other numbers, and the next ones write and read type records and data for several versions. The
 * rest cover defaults, reading, conversion and comparison. Most data tests set the alignment to 8
 * first, because it is global to them and decides whether the Datum struct matches the layout in
 * memory.
 */
#include "types/kinds/numbers/TDFixedPoint.h"
#include "support/DebugLines.h"
#include "types/core/CompilerTargetInfo.h"
#include "types/core/StartedTypes.h"
#include "types/core/descriptors/StaticTD.h"
#include "types/core/TDHooks.h"
#include "types/fixedpoint/FixedPointText.h"
#include "types/kinds/FlatKinds.h"
#include "types/kinds/numbers/TDBasicNumeric.h"
#include <random>
#include <sstream>

static TDWFixedPoint Fixed(bool isSigned, int32_t wordLength, int32_t integerWordLength, bool status = false)
{
    TDWFixedPoint td;
    // The fraction length is left invalid so that it follows from the other two: a word of 16 bits
    // with 8 integer bits leaves 8 for the fraction.
    td.SetEncoding(isSigned, wordLength, integerWordLength, kFXPInvalidPartLength);
    td.SetIncludeOverflowStatus(status);
    return td;
}

static TDWFixedPoint Ranged(double min, double max, double delta, const ICompilerTargetInfo* target = nullptr, bool exact = false, bool quantize = false)
{
    TDWFixedPoint td;
    EXPECT_TRUE(td.SetRangeAndDelta(FXP::InitFromFloat64(min), FXP::InitFromFloat64(max), FXP::InitFromFloat64(delta), target, true, exact, quantize));
    return td;
}

// Shows the word length, integer word length, sign, range and delta.
static std::string Shown(const TDWNumeric& td)
{
    // The stream prints six significant digits, so 127.99609375 shows as 127.996 in the expected
    // texts.
    std::ostringstream text;
    text << td.WordLength() << "/" << td.Imp()->IntegerWordLength() << (td.IsSigned() ? "s " : "u ") << td.RangeMin().ToFloat64() << " to "
         << td.RangeMax().ToFloat64() << " by " << td.Delta().ToFloat64();
    return text.str();
}

// Mirrors a value with overflow status at alignment 8: the status is at offset 8 and padding
// brings the size to 16, so an array of these has the stride of the type.
struct Datum {
    uint64_t raw;
    uint8_t status;
};

TEST(TDFixedPoint, EncodingGivesTheRange)
{
    TDWFixedPoint td;
    EXPECT_EQ(Shown(td), "1/0u 0 to 0.5 by 0.5");
    // Any nonzero sign argument means signed. The step is 2^(8-16) = 0.00390625, and the maximum
    // is one step below 128.
    td.SetEncoding(5, 16, 8, kFXPInvalidPartLength);
    EXPECT_EQ(Shown(td), "16/8s -128 to 127.996 by 0.00390625");
    // Whichever length is invalid is computed from the others: the word is 4 + 12 = 16 here, and
    // the integer part is 16 - 12 = 4 in the next call.
    td.SetEncoding(0, kFXPInvalidWordLength, 4, 12);
    EXPECT_EQ(Shown(td), "16/4u 0 to 15.9998 by 0.000244141");
    td.SetEncoding(1, 16, kFXPInvalidPartLength, 12);
    EXPECT_EQ(Shown(td), "16/4s -8 to 7.99976 by 0.000244141");
}

TEST(TDFixedPoint, RangeGivesTheEncoding)
{
    const TDContextDescription narrow(32);
    EXPECT_EQ(Shown(Ranged(1, 10, 1)), "4/4u 1 to 10 by 1");
    // The step becomes a power of two no larger than the one asked for: 0.3 needs 0.25, thus 2
    // fraction bits. With 4 bits for 10 and one for the sign, that makes 7/5. The range keeps the
    // given numbers unless quantize is set, which moves -1.1 down to -1.25.
    EXPECT_EQ(Shown(Ranged(-1, 10, 0.3)), "7/5s -1 to 10 by 0.3");
    EXPECT_EQ(Shown(Ranged(-1.1, 10, 0.3, nullptr, false, true)), "7/5s -1.25 to 10 by 0.25");
    // With exact set, the limits must be representable too: 2.125 needs three fraction bits, so
    // the step shrinks from 1 to 0.125.
    EXPECT_EQ(Shown(Ranged(0, 2.125, 1, nullptr, true)), "5/2u 0 to 2.125 by 0.125");
    // The target allows words of 32 bits, but 2^40 needs 41 integer bits. The step therefore grows
    // to 2^(41-32) = 512, and the maximum becomes that of the encoding, about 2^41.
    EXPECT_EQ(Shown(Ranged(0, 0x1p40, 1, &narrow)), "32/41u 0 to 2.19902e+12 by 512");
    TDWFixedPoint td = Fixed(true, 8, 8);
    EXPECT_FALSE(td.SetRangeAndDelta(FXPZero, FXPOne, FXPZero, nullptr, false, false, false));
    // A refused range must leave the earlier encoding untouched.
    EXPECT_EQ(Shown(td), "8/8s -128 to 127 by 1");
}

TEST(TDFixedPoint, TakesItsEncodingFromOthers)
{
    TDWFixedPoint td;
    td.SetIncludeOverflowStatus(true);
    const double value = 0.75;
    EXPECT_TRUE(td.Imp()->SetNumericAttributesFromData(nullptr, TDWFloat64().Imp(), &value));
    // 0.75 is 3 * 2^-2, so two bits are enough and the range shrinks to this single value.
    EXPECT_EQ(Shown(td), "2/0u 0.75 to 0.75 by 0.25");
    // The bit 0x0800 stands for the overflow status, which must survive taking the attributes from
    // data.
    EXPECT_EQ(td.Imp()->GetFlags(), 0x0B11);
    const int16_t integer = -6;
    EXPECT_TRUE(td.Imp()->SetNumericAttributesFromData(nullptr, TDWInt16().Imp(), &integer));
    // -6 is -3 * 2^1, which takes 3 bits with the sign. The integer length 4 exceeds the word
    // length because the lowest bit is worth 2.
    EXPECT_EQ(Shown(td), "3/4s -6 to -6 by 2");

    // A result of false does not mean that nothing happened: a floating-point source still sets a
    // signed 64/32 encoding.
    EXPECT_FALSE(td.Imp()->CopyAttributes(TDWFloat64().Imp(), 4));
    EXPECT_EQ(Shown(td).substr(0, 7), "64/32s ");
    td.Imp()->CopyAttributes(TDWUInt8().Imp(), 4);
    EXPECT_EQ(Shown(td), "8/8u 0 to 255 by 1");
    const TDWFixedPoint ranged = Ranged(1, 10, 1);
    EXPECT_TRUE(td.Imp()->CopyAttributes(ranged.Imp(), 4));
    EXPECT_TRUE(td.Imp()->IsSameAs(*ranged.Imp()));
}

TEST(TDFixedPoint, ReferencesAnswerForNothing)
{
    const StartedTypes types;
    // A reference made from a type of another kind is empty, and its getters answer with false or
    // zero.
    const TDRFixedPoint none(GetiL());
    EXPECT_FALSE(none);
    EXPECT_FALSE(none.IncludesOverflowStatus());
    EXPECT_EQ(none.EncodingMax(), FXPZero);
    const TDRFixedPoint td(Ranged(1, 10, 1));
    // The encoding's maximum comes from the 4 bits, not from the range, which ends at 10.
    EXPECT_EQ(td.EncodingMax(), FXP(15));
    EXPECT_EQ(td.FractionWordLength(), 0);
    EXPECT_EQ(td.GetContainerWidth(), 64);
    EXPECT_EQ(TDRFixedPoint(), TDRFixedPoint(GetFixedPointTD()));

    DebugLines lines;
    EXPECT_EQ(TDWFixedPoint().SetUnits(TDRUnits()), kNoErr);
    EXPECT_EQ(lines.Take(), (std::vector<DebugLine>{{kDWarnInternal, "Units not supported"}}));
    EXPECT_FALSE(Fixed(false, 0, 0).View().DefinedType(0));
}

// -- The type's own record

TEST(TDFixedPoint, RecordsOfAllAgesGiveTheSameType)
{
    const StartedTypes types;
    const TDR td = Fixed(true, 16, 8).CheckIn();
    // Each limit is stored as sign, word length, integer length and raw value, and equals raw *
    // 2^(integer length - word length). The minimum is -1 * 2^(8-1) = -128, the maximum 0x7FFF *
    // 2^(7-15) = 127.996 and the step 1 * 2^(-7-1) = 2^-8.
    const char* const current = "003C 005F 0351 0010 00000008 0001 0001 00000008 FFFFFFFFFFFFFFFF 0000 000F 00000007 0000000000007FFF"
                                "0000 0001 FFFFFFF9 0000000000000001";
    EXPECT_EQ(FlatRecord(td), DigitsOf(BytesOf(current).data(), 60));
    // The other records give the limits unreduced, as raw integers in the type's own encoding, as
    // doubles, or not at all. The maximum of 128 among the doubles must be cut to the encoding's
    // 127.996.
    for (const char* record : {
             current,
             "003C 005F 0351 0010 00000008 0001 0010 00000008 FFFFFFFFFFFF8000 0001 0010 00000008 0000000000007FFF"
             "0000 0010 00000008 0000000000000001",
             "0024 005F 0350 0010 00000008 FFFFFFFFFFFF8000 0000000000007FFF 0000000000000001",
             "0024 005F 0040 0010 00000008 C060000000000000 4060000000000000 3F70000000000000",  // the maximum is too high
             "000C 005F 0060 0010 00000008",
         })
        EXPECT_EQ(ReadRecord(record), td) << record;
    DebugLines lines;
    // An absurd integer length, and a record that ends before its stated 0x24 bytes, must both
    // give an empty type.
    EXPECT_FALSE(ReadRecord("0024 005F 0350 0010 7FFFFFFF FFFFFFFFFFFF8000 0000000000007FFF 0000000000000001"));
    EXPECT_FALSE(ReadRecord("0024 005F 0350 0010 00000008 FFFFFFFFFFFF8000"));
}

TEST(TDFixedPoint, OldVersionsGetWhatTheyKnow)
{
    const StartedTypes types;
    const TDR td = Fixed(true, 16, 8, true).CheckIn();
    // Digits 8 to 11 are the flags. Version 0x08508002 loses the status bit 0x0800, and 0x08208002
    // gets a plain floating-point type instead.
    EXPECT_EQ(FlatRecord(td, 0x08508003).substr(8, 4), "0B51");
    EXPECT_EQ(FlatRecord(td, 0x08508002).substr(8, 4), "0351");
    EXPECT_EQ(FlatRecord(td, 0x08208002), "0004000A");
    SetDSAlignment(8);
    const Datum data[2] = {{uint64_t(-0x180), 1}, {0x40, 0}};  // -1.5 and 0.25
    EXPECT_EQ(FlatData(td, data, 2), "FFFFFFFFFFFFFE80" "01" "0000000000000040" "00");
    EXPECT_EQ(FlatData(td, data, 2, 0x08508002), "FFFFFFFFFFFFFE80" "0000000000000040");
    // The oldest of these versions receives doubles, so the raw -0x180 is scaled by 2^-8 to -1.5.
    EXPECT_EQ(FlatData(td, data, 2, 0x08208002), "BFF8000000000000" "3FD0000000000000");
    // The announced size has to agree with the bytes written above: 8 for the value and one more
    // where the status is stored.
    for (const auto& [version, size] : {std::pair(kThisVersion, 9), {0x08508002u, 8}}) {
        HandleOutputBuf buffer(0);
        JQDataWriter writer(&buffer, version, GetNonSwappingEndianizer());
        EXPECT_EQ(td.FlatDataSize(&writer, data), size);
    }
    for (const uint32_t version : {0x08508002u, 0x08208002u}) {
        Datum read[2] = {};
        int32_t used = 0;
        EXPECT_EQ(ReadFlatData(td, FlatData(td, data, 2, version).c_str(), read, 2, GetNonSwappingEndianizer(), &used, version), kNoErr);
        EXPECT_EQ(used, 16);
        EXPECT_EQ(FlatData(td, read, 2), "FFFFFFFFFFFFFE80" "00" "0000000000000040" "00") << "this version stores no overflow status, so it must be 0";
    }
}

// Whatever lengths and ranges a file contains, data of the type can be read and converted.
TEST(TDFixedPoint, DamagedTypesDoNoHarm)
{
    const StartedTypes types;
    SetDSAlignment(8);
    std::mt19937 random(1);
    int32_t read = 0;
    // The fixed seed makes failures repeatable. About two thirds of the bytes are zero, which
    // leaves enough records plausible enough to be accepted.
    for (int i = 0; i < 3000; i++) {
        std::string record = BytesOf("003C 005F");
        while (record.size() < 60)
            record += char(random() % 3 ? 0 : random());
        const TDRFixedPoint td(ReadRecord(DigitsOf(record.data(), record.size()), kThisVersion, true));
        if (!td)
            continue;
        read++;
        // Has room for two values of 16 bytes, the size of one with status at alignment 8.
        alignas(8) uint8_t data[32];
        EXPECT_EQ(td.ResetToDefaultData(data), kNoErr);
        EXPECT_EQ(ReadFlatData(td, "8123456789ABCDEF FF 7123456789ABCDEF FF", data, 2), kNoErr);
        td.CompareData(data, data + td.DataSize());
        td.MSDecimalDigitPos(data);
        td.DecimalDigitsForAutoPrecision();
        double value = 0;
        EXPECT_EQ(td.CopyDataConvert(GetfD(), data, &value, 0), kNoErr);
        EXPECT_EQ(GetfD().CopyDataConvert(td, &value, data, 0), kNoErr);
        EXPECT_EQ(td.CopyDataConvert(GetiQ(), data, &value, 0), kNoErr);
    }
    // Guards against a test that passes because nearly every record was rejected.
    EXPECT_GT(read, 100);
}

// -- Data

TEST(TDFixedPoint, StatusTakesAByteAndItsAlignment)
{
    SetDSAlignment(8);
    EXPECT_EQ(Fixed(true, 8, 8).View().DataSize(), 8);
    // The 8-byte value and its status byte take 9 bytes, rounded up to the alignment: 16 at
    // alignment 8, and 9 at alignment 1.
    EXPECT_EQ(Fixed(true, 8, 8, true).View().DataSize(), 16);
    SetDSAlignment(1);
    EXPECT_EQ(Fixed(true, 8, 8, true).View().DataSize(), 9);
    SetDSAlignment(8);

    DebugLines lines;
    // Only the lowest status bit is the overflow. The 3 also sets a reserved bit, which is
    // reported but does not change the answer.
    Datum datum = {0, 3};
    EXPECT_TRUE(Fixed(true, 8, 8, true).Imp()->GetOverflowStatus(&datum));
    EXPECT_FALSE(Fixed(true, 8, 8).Imp()->GetOverflowStatus(&datum));
    Fixed(true, 8, 8).Imp()->SetOverflowStatus(&datum, false);
    EXPECT_EQ(datum.status, 3);
    EXPECT_EQ(lines.Take(), (std::vector<DebugLine>{{kDWarnInternal, "Reserved status bits set: 3"},
                                                    {kDWarnInternal, "Getting pointer to non-existent status"}}));
}

TEST(TDFixedPoint, DefaultIsNearestToZero)
{
    // If the range excludes zero, the default is the limit closest to it: 1 for 1 to 10, and -3
    // for -10 to -3.
    for (const auto& [td, raw] : {std::pair(Ranged(1, 10, 1), 1), {Ranged(-10, -3, 1), -3}, {Ranged(-1, 1, 1), 0}}) {
        uint64_t datum = 77;
        EXPECT_EQ(td.View().InflateDefData(&datum, kForNewDatum, kClearsFirst), kNoErr);
        EXPECT_EQ(int64_t(datum), raw);
        datum = 77;
        EXPECT_EQ(td.View().InflateDefData(&datum, kKeepsContent, kIsClear), kNoErr);  // a value that is kept also has to be in the range
        EXPECT_EQ(int64_t(datum), int64_t(td.RangeMax().ToFloat64()));
        datum = 77;
        EXPECT_EQ(td.View().ResetToDefaultData(&datum), kNoErr);
        EXPECT_EQ(int64_t(datum), raw);
    }
}

TEST(TDFixedPoint, DataAreReadWithinTheRange)
{
    SetDSAlignment(8);
    uint64_t raw[4] = {};
    EXPECT_EQ(ReadFlatData(Fixed(true, 8, 8).View(), "00000000000000FF 0000000000000180 000000000000007F", raw, 3), kNoErr);
    EXPECT_EQ(int64_t(raw[0]), -1);
    // Only the low 8 bits of the flat value count, and they are sign-extended: 0x180 becomes 0x80,
    // which is -128. Clamping the whole number would give 127.
    EXPECT_EQ(int64_t(raw[1]), -128);
    EXPECT_EQ(raw[2], 127u);
    EXPECT_EQ(ReadFlatData(Ranged(1, 10, 1).View(), "0000000000000000 000000000000000C", raw, 2), kNoErr);
    // Values that fit the word but not the range are clamped: 0 becomes 1 and 12 becomes 10, and 1
    // * 100 + 10 = 110.
    EXPECT_EQ(raw[0] * 100 + raw[1], 110u);

    Datum data[2] = {};
    int32_t used = 0;
    const TDWFixedPoint withStatus = Fixed(false, 8, 8, true);
    const char* const flat = "0000000000000005 FF 0000000000000006 00";
    EXPECT_EQ(ReadFlatData(withStatus.View(), flat, data, 2, GetNonSwappingEndianizer(), &used), kNoErr);
    EXPECT_EQ(used, 18);
    // The status FF is reduced to 1, so reserved bits from data do not get into memory.
    EXPECT_TRUE(data[0].raw == 5 && data[0].status == 1 && data[1].raw == 6 && data[1].status == 0);
    EXPECT_EQ(ReadFlatData(withStatus.View(), flat, nullptr, 2, GetNonSwappingEndianizer(), &used), kNoErr);
    EXPECT_EQ(used, 18);
    EXPECT_EQ(ReadFlatData(withStatus.View(), "0000000000000005 FF 0000", data, 2), kCorruptErr);
    // When the second value is cut short, the first one is cleared as well, although it was read
    // completely.
    EXPECT_EQ(data[0].raw | data[0].status | data[1].raw, 0u);
}

TEST(TDFixedPoint, ConvertsToNumbersRoundedAndSaturated)
{
    const struct {
        double value;
        TDR td;
        double expected;
    } cases[] = {
        {2.5, TDR(new TDInt32Imp), 2},      {3.5, TDR(new TDInt32Imp), 4},     {-2.5, TDR(new TDInt8Imp), -2},
        {1000, TDR(new TDInt8Imp), 127},   {-1, TDR(new TDUInt64Imp), 0},
        {-1000, TDR(new TDInt8Imp), -128},  {0.25, TDR(new TDFloat32Imp), 0.25}, {-0.25, TDR(new TDFloatExtImp), -0.25},
    };
    const TDR source = Fixed(true, 32, 16).CheckIn();
    for (const auto& c : cases) {
        // The source has 16 fraction bits, hence the factor 65536.
        const int64_t raw = int64_t(c.value * 65536);
        uint64_t result = 0;
        double back = 0;
        EXPECT_EQ(source.CopyDataConvert(c.td, &raw, &result, 0), kNoErr);
        EXPECT_EQ(c.td.CopyDataConvert(GetfD(), &result, &back, 0), kNoErr);
        EXPECT_EQ(back, c.expected);
    }
    const TDR abc(TDWUInt8(TDWEnum() << "a" << "b" << "c", nullptr));
    const int64_t seven = 7 * 65536;
    uint8_t item = 0;
    EXPECT_EQ(source.CopyDataConvert(abc, &seven, &item, 0), kNoErr);
    // The enum has items 0 to 2, so 7 stops at the last item and not at the 255 of its byte.
    EXPECT_EQ(item, 2);
    const int64_t raw = 3 * 65536;
    double complexValue[2] = {7, 7};
    EXPECT_EQ(source.CopyDataConvert(GetcD(), &raw, complexValue, 0), kNoErr);
    EXPECT_EQ(complexValue[0], 3);
    // The imaginary part must be written as zero, not left at 7.
    EXPECT_EQ(complexValue[1], 0);

    DebugLines lines;
    struct Text : TDImp {
        TDTypeCode GetTypeCode() const override { return kTCString; }
        TDImpPtr NewInstance() const override { return nullptr; }
        int32_t DataSizeCore(ITargetPlatformAlignment*) const override { return 4; }
    };
    EXPECT_EQ(source.CopyDataConvert(TDR(new Text), &raw, complexValue, 0), kArgErr);
    EXPECT_EQ(lines.Take(), (std::vector<DebugLine>{{kDWarn, "CopyDataConvert (from FXPDT) tcDst=0x0030, tcSrc=0x005f"}}));
}

TEST(TDFixedPoint, ConversionNotesAnOverflow)
{
    const TDR to = Fixed(false, 8, 8, true).CheckIn(), wide = Fixed(true, 16, 16, true).CheckIn();
    const double tooLarge = 300.7, fits = 3.5;
    Datum datum = {};
    EXPECT_EQ(GetfD().CopyDataConvert(to, &tooLarge, &datum, 0), kNoErr);
    // Value and status are checked as one number: 300.7 saturates to 255 with status 1, which
    // gives 2551.
    EXPECT_EQ(datum.raw * 10 + datum.status, 2551u);
    EXPECT_EQ(GetfD().CopyDataConvert(to, &tooLarge, &datum, kFXPNoOverflowStatus), kNoErr);
    // With this flag the value still saturates, but the status is written as 0 and the earlier 1
    // does not remain.
    EXPECT_EQ(datum.raw * 10 + datum.status, 2550u);
    EXPECT_EQ(GetfD().CopyDataConvert(to, &fits, &datum, 0), kNoErr);
    // Rounding 3.5 to 4 is no overflow, and a conversion that fits clears the status.
    EXPECT_EQ(datum.raw * 10 + datum.status, 40u);
    // An earlier overflow stays marked.
    const Datum source = {7, 1};
    EXPECT_EQ(wide.CopyDataConvert(to, &source, &datum, 0), kNoErr);
    EXPECT_EQ(datum.raw * 10 + datum.status, 71u);
    const uint64_t big = ~0ull;
    EXPECT_EQ(GetuQ().CopyDataConvert(wide, &big, &datum, 0), kNoErr);
    EXPECT_EQ(datum.raw * 10 + datum.status, 327671u);
}

// -- Comparison

TEST(TDFixedPoint, OrdersValuesAndTypes)
{
    const auto order = [](const TDWFixedPoint& td, Datum a, Datum b) { return td.Imp()->CompareData(&a, &b); };
    // The status only breaks ties between equal values, and a type without status ignores that
    // byte.
    EXPECT_EQ(order(Fixed(true, 8, 8, true), {5, 0}, {5, 1}), -1);
    EXPECT_EQ(order(Fixed(true, 8, 8), {5, 0}, {5, 1}), 0);
    EXPECT_EQ(order(Fixed(true, 8, 8), {~0ull, 0}, {5, 0}), -1);
    EXPECT_EQ(order(Fixed(false, 64, 64), {~0ull, 0}, {5, 0}), 1);

    const TDRFixedPoint plain(Fixed(true, 8, 8)), status(Fixed(true, 8, 8, true)), wide(Fixed(true, 16, 16)), fine(Fixed(true, 16, 8));
    EXPECT_EQ(plain.CmpTD(Fixed(true, 8, 8).View(), 0), 0u);
    EXPECT_EQ(plain.CmpTD(status, 0), 0x10u);
    EXPECT_EQ(plain.CmpTD(status, kCmpAnyFixedPoint), 0u);
    EXPECT_EQ(plain.CmpTD(wide, 0), 0x10u);
    // Convertibility has a direction: the 16-bit type accepts the 8-bit one with the same step,
    // but not the reverse. The type with a finer step does not match either, though its range
    // covers the 8-bit one.
    EXPECT_EQ(wide.CmpTD(plain, kCmpConvertible), 0u);
    EXPECT_EQ(plain.CmpTD(wide, kCmpConvertible), 0x10u);
    EXPECT_EQ(fine.CmpTD(plain, kCmpConvertible), 0x10u);
    EXPECT_LT(plain.CompareForSorting(wide), 0);
    EXPECT_GT(wide.CompareForSorting(fine), 0);
    EXPECT_LT(plain.CompareForSorting(status), 0);

    const int64_t raw = -250;
    EXPECT_EQ(wide.Imp()->MSDecimalDigitPos(&raw), 2);
    // 127.99609375 needs 3 digits before the point and 8 after it.
    EXPECT_EQ(fine.Imp()->DecimalDigitsForAutoPrecision(), 11);
}
