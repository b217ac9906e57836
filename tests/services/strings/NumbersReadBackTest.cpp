// Numbers of every type are written as text in every way. Reading the text gives the same numbers.
#include "data/xml/XMLDataReader.h"
#include "data/xml/XMLDataWriter.h"
#include "services/strings/FormatArguments.h"
#include "services/strings/NumberStrings.h"
#include "services/strings/SpreadsheetStrings.h"
#include "services/strings/ValueFormatter.h"
#include "services/strings/ValueScanner.h"
#include "support/Sequences.h"
#include "support/Texts.h"
#include "text/numbers/KCode.h"
#include "text/numbers/NumericSupport.h"
#include "types/core/variants/DataPtr.h"
#include "types/kinds/containers/ArrayData.h"
#include "types/kinds/containers/TDArray.h"
#include "types/kinds/numbers/TDBasicNumeric.h"
#include "types/kinds/numbers/TDFixedPoint.h"
#include <array>
#include <bit>
#include <chrono>
#include <cmath>
#include <cstring>
#include <gtest/gtest.h>
#include <random>

namespace {

// Gives the fixed-point type of the given encoding. The type object is only needed until CheckIn
// has returned its TDR.
TDR FixedPoint(int32_t isSigned, int32_t wordLength, int32_t integerWordLength)
{
    TDWFixedPoint type;
    type.SetEncoding(isSigned, wordLength, integerWordLength, 0);
    return TDR(type.CheckIn());
}

// A type with the two ways to say how its numbers are written. ThroughPrimitives uses the kCode,
// ThroughFormat and ThroughTable use the format, and ThroughXML needs neither.
struct NumberType {
    TDR type;
    std::string format;
    int16_t kCode;
};

// Room for a number of up to 16 bytes. The bytes start as zero because integers are compared over
// all 16, although a narrow type fills only the first of them.
struct Number {
    alignas(8) std::array<uint8_t, 16> bytes{};
};

class NumbersReadBack : public testing::Test {
public:
    NumbersReadBack()
    {
        for (const TDR& type : {GetiB(), GetiW(), GetiL(), GetiQ()})
            m_types.push_back({type, "%d", kDecimalKCode});
        for (const TDR& type : {GetuB(), GetuW(), GetuL(), GetuQ()})
            m_types.push_back({type, "%u", kUnsignedKCode});
        // One digit before the point and 16 behind it make 17 significant digits, the number that
        // identifies each double. With fewer, neighbouring doubles could be written as the same
        // text.
        for (const TDR& type : {GetfS(), GetfD(), GetfX(), GetcS(), GetcD(), GetcX()})
            m_types.push_back({type, "%.16e", ScientificKCode(16)});
    }

    // Draws one of four kinds with equal chance: a special value, a number in thousandths from
    // -1000 to 999.999, a scaled 64-bit integer, or any bit pattern at all. For the second kind, a
    // draw of 1234567 gives 1234.567 - 1000 = 234.567.
    double SomeReal()
    {
        // Both zeros, the infinities and NaN stand beside the smallest and largest values of
        // double and of float.
        static constexpr double kSpecial[] = {0, -0.0, 1, -1, INFINITY, -INFINITY, NAN, 5e-324, 1.7976931348623157e308, 0.1, 1e-45f, 3.4028234663852886e38};
        switch (m_random() % 4) {
        case 0: return kSpecial[m_random() % std::size(kSpecial)];
        case 1: return int32_t(m_random() % 2000000) / 1000.0 - 1000;
        case 2: return std::ldexp(double(m_random()), int32_t(m_random() % 200) - 100);
        default: return std::bit_cast<double>(m_random());
        }
    }
    Number Some(const TDR& type)
    {
        Number number;
        const int32_t numType = PlainTypeCode(type.GetTypeCode());
        if (NumClass(numType) <= kUnsignedInt) {
            // The remainder is taken before the shift, so the bits move by 0 to 63 places. Small
            // numbers thus come up as often as large ones: a shift of 60 leaves 0 to 15.
            const uint64_t bits = m_random() >> m_random() % 64;
            ConvertNum(uQ, &bits, numType, number.bytes.data());
        } else {
            // Real types start from a pair of doubles too, so that one conversion serves real and
            // complex types. No number holds more precision than a double has, even in a wider
            // type.
            const std::array<double, 2> parts = {SomeReal(), SomeReal()};
            ConvertNum(cD, parts.data(), numType, number.bytes.data());
        }
        return number;
    }
    static bool AreSame(const TDR& type, const Number& a, const Number& b)
    {
        const int32_t numType = PlainTypeCode(type.GetTypeCode());
        // Integers of either sign have to agree in each byte. Only floating-point numbers need the
        // comparison by value below.
        if (NumClass(numType) <= kUnsignedInt)
            return a.bytes == b.bytes;
        std::array<double, 2> x, y;
        ConvertNum(numType, a.bytes.data(), cD, x.data());
        ConvertNum(numType, b.bytes.data(), cD, y.data());
        // NaN never equals itself, so two NaNs count as the same whatever their bits. Zero equals
        // -0.0, so the signs are compared as well.
        const auto isSame = [](double p, double q) { return std::isnan(p) ? std::isnan(q) : p == q && std::signbit(p) == std::signbit(q); };
        return isSame(x[0], y[0]) && isSame(x[1], y[1]);
    }

    Number ThroughPrimitives(const NumberType& how, const Number& number, std::string* text)
    {
        // The calls take a type as an index into a table, so the type is entered into a table of
        // its own first.
        DSTM types;
        uint32_t index = 0;
        EXPECT_EQ(types.AddEntry({how.type, 0}, &index), kNoErr);
        LText written;
        Number read;
        int32_t offset = 0;
        EXPECT_EQ(RTMakeStrTDR(&types, int32_t(index), number.bytes.data(), 0, how.kCode, 0, &written.h), kNoErr);
        EXPECT_EQ(RTStrToNumTDR(&offset, written.h, how.kCode, 0, &types, int32_t(index), read.bytes.data()), kNoErr);
        *text = written.Str();
        // The offset started at 0 and has to end behind the last character. Otherwise a number of
        // which only the first digits were read might pass.
        EXPECT_EQ(offset, int32_t(text->size())) << *text;
        return read;
    }
    Number ThroughFormat(const NumberType& how, const Number& number, std::string* text)
    {
        // FormatValue takes a pointer to data that may change, so it gets a copy of the constant
        // number.
        Number read, source = number;
        EXPECT_EQ(FormatValue(how.type, source.bytes.data(), how.format, text), kNoErr);
        // The result is the number of characters left over, so 0 means that the whole text was
        // read.
        EXPECT_EQ(ScanSingleValue(how.type, how.format, *text, nullptr, read.bytes.data()), 0) << *text;
        return read;
    }
    Number ThroughXML(const NumberType& how, const Number& number, std::string* text)
    {
        LText written;
        Number read;
        EXPECT_EQ(FlattenJQXML(&written.h, how.type, number.bytes.data()), kNoErr);
        EXPECT_EQ(UnFlattenJQXML(written.h, how.type, read.bytes.data(), nullptr, nullptr), kNoErr);
        *text = written.Str();
        return read;
    }
    // Steps from the first element to the next. In an array of two rows and one column, that is
    // the second row.
    static void* SecondOf(UHandle* array, const TDR& type)
    {
        DataEltPtr datum = DataPtr(array, type).Begin();
        return (++datum).GetData();
    }
    // Writes the number as a table of two rows, and reads it back.
    Number ThroughTable(const NumberType& how, const Number& number, std::string* text)
    {
        const TDR arrayType = TDRArray(2, how.type);
        DSTM types;
        uint32_t index = 0;
        EXPECT_EQ(types.AddEntry({arrayType, 0}, &index), kNoErr);
        UHandle array = nullptr;
        // Two rows of one column. The number goes into the second row, so reading it back also
        // needs the first row and the separator between them to be read properly.
        const int32_t sizes[] = {2, 1}, length = int32_t(how.format.size());
        const auto* const format = reinterpret_cast<const uint8_t*>(how.format.data());
        const size_t size = size_t(how.type.DataSize());
        Number read;
        EXPECT_EQ(SetArraySizes(TDRArrayBase(arrayType).Imp(), 2, &array, sizes), kNoErr);
        std::memcpy(SecondOf(&array, arrayType), number.bytes.data(), size);
        LText written;
        EXPECT_EQ(ArrayToTable(array, &types, int32_t(index), length, format, &written.h, 0, nullptr), kNoErr);
        *text = written.Str();
        EXPECT_EQ(TableToArray((*written.h)->cnt, (*written.h)->str, length, format, &types, int32_t(index), &array, 0, nullptr, false), kNoErr);
        // The address is looked up again, since the call above was given the handle's address and
        // may have put another array there.
        std::memcpy(read.bytes.data(), SecondOf(&array, arrayType), size);
        JQDataPtr(arrayType, &array).Deflate();
        return read;
    }

    std::vector<NumberType> m_types;
    std::mt19937_64 m_random{SeedOfRun(7)};
};

}  // namespace

// Each round draws 14 types times 4 ways, which makes 56 numbers.
TEST_F(NumbersReadBack, AsTextTableAndXML)
{
    using Way = Number (NumbersReadBack::*)(const NumberType&, const Number&, std::string*);
    static constexpr Way kWays[] = {&NumbersReadBack::ThroughPrimitives, &NumbersReadBack::ThroughFormat, &NumbersReadBack::ThroughXML,
                                    &NumbersReadBack::ThroughTable};
    for (Rounds rounds(300); rounds.GoOn();)
        for (const NumberType& how : m_types)
            for (const Way way : kWays) {
                const Number number = Some(how.type);
                std::string text;
                const Number read = (this->*way)(how, number, &text);
                ASSERT_TRUE(AreSame(how.type, number, read)) << "round " << rounds.Count() << ": " << text;
            }
}

TEST_F(NumbersReadBack, WithFixedPoint)
{
    for (int32_t round = 0; round < 500; round++) {
        const int32_t length = 1 + int32_t(m_random() % 64);
        // The integer part may have any length from 0 to the whole word, hence the remainder by
        // length + 1. A word of 8 bits gets 0 to 8 integer bits.
        const TDR type = FixedPoint(m_random() % 2, length, int32_t(m_random() % uint32_t(length + 1)));
        // The format stays empty because neither of the two ways used here reads it. Up to 64 bits
        // may stand behind the point, where the smallest step is about 5.4e-20, and 63 decimals
        // are much finer than that.
        const NumberType how{type, "", FixedKCode(63)};
        // Extend brings the random bits into the form of a word of this type. The raw bits could
        // differ from what is read back in places that a short word does not use.
        const uint64_t word = TDRFixedPoint(type).Imp()->Format().Extend(m_random());
        Number number, read;
        std::string text;
        std::memcpy(number.bytes.data(), &word, sizeof word);
        read = ThroughPrimitives(how, number, &text);
        // Compared bit by bit, as a fixed-point word has neither NaN nor two zeros. The word fills
        // 8 bytes, and the others are zero on both sides.
        ASSERT_EQ(number.bytes, read.bytes) << "round " << round << ": " << text;
        read = ThroughXML(how, number, &text);
        ASSERT_EQ(number.bytes, read.bytes) << "round " << round << ": " << text;
    }
}
