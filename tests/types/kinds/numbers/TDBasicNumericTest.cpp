/*
 * Pins down the built-in number types: their sizes and ranges, their flattened records and data,
 * conversion and ordering of values, and how two types are said to differ. Types come from shared
 * getters, or from writable TDW objects that are set up and then checked in or viewed. Expected
 * bytes are hex digits, which helpers turn into records or data and back. Flags and differences
 * are plain hex in the comparison table, since single bits are what is tested. Hooks and logged
 * lines are global, so tests that use them set them up and take them back themselves.
 */
#include "types/kinds/numbers/TDBasicNumeric.h"
#include "core/JQExcept.h"
#include "support/DebugLines.h"
#include "support/FailingMemory.h"
#include "types/core/StartedTypes.h"
#include "types/core/descriptors/StaticTD.h"
#include "types/core/TDHooks.h"
#include "types/core/descriptors/TDVisitor.h"
#include "types/fixedpoint/FixedPointText.h"
#include "types/kinds/FlatKinds.h"
#include "types/kinds/numbers/TDFixedPoint.h"
#include <bit>
#include <cmath>
#include <limits>

static constexpr double kInfinity = std::numeric_limits<double>::infinity();

// The order of the texts matters: an item's value is its position, starting at 0.
static TDWEnum Items(std::initializer_list<const char*> texts)
{
    TDWEnum items;
    for (const char* text : texts)
        items << text;
    return items;
}

// Each pair is a unit and its exponent, so {5, -2} is unit 5 to the power of -2. An empty list
// still sets units, just none, which the comparisons below tell apart from never setting them.
static TDR WithUnits(TDWNumeric td, std::initializer_list<std::pair<int32_t, int32_t>> entries)
{
    TDWUnits units;
    for (const auto& entry : entries)
        units << entry;
    td.SetUnits(TDRUnits(units));
    return td.CheckIn();
}

// Holds getters instead of types, because the table is built before a test has started the types.
static const struct KindCase {
    const TDR& (*get)();
    // Sizes are in bytes and word lengths in bits. The extended kinds take 8 bytes per part in
    // memory but 16 when flattened, and their word length follows the flattened form. For complex
    // kinds, realLength is half of wordLength.
    int32_t code, size, alignment, flatSize, wordLength, realLength;
    // As doubles, the largest 64-bit values can't be exact: 2^63 - 1 rounds to 2^63, and 2^64 - 1
    // to 2^64.
    double min, max;
    int32_t digits;
    const char* traits;  // Integer, Float, fRactional, Complex, Signed
} kKinds[] = {
    {GetiB, 0x01, 1, 1, 1, 8, 8, -128, 127, 3, "IS"},
    {GetiW, 0x02, 2, 2, 2, 16, 16, -32768, 32767, 5, "IS"},
    {GetiL, 0x03, 4, 4, 4, 32, 32, -0x1p31, 0x1p31 - 1, 10, "IS"},
    {GetiQ, 0x04, 8, 8, 8, 64, 64, -0x1p63, 0x1p63, 20, "IS"},
    {GetuB, 0x05, 1, 1, 1, 8, 8, 0, 255, 3, "I"},
    {GetuW, 0x06, 2, 2, 2, 16, 16, 0, 65535, 5, "I"},
    {GetuL, 0x07, 4, 4, 4, 32, 32, 0, 0x1p32 - 1, 10, "I"},
    {GetuQ, 0x08, 8, 8, 8, 64, 64, 0, 0x1p64, 20, "I"},
    {GetfS, 0x09, 4, 4, 4, 32, 32, -kInfinity, kInfinity, 6, "FRS"},
    {GetfD, 0x0A, 8, 8, 8, 64, 64, -kInfinity, kInfinity, 13, "FRS"},
    {GetfX, 0x0B, 8, 8, 16, 128, 128, -kInfinity, kInfinity, 13, "FRS"},
    {GetcS, 0x0C, 8, 4, 8, 64, 32, -kInfinity, kInfinity, 6, "FCS"},
    {GetcD, 0x0D, 16, 8, 16, 128, 64, -kInfinity, kInfinity, 13, "FCS"},
    {GetcX, 0x0E, 16, 8, 32, 256, 128, -kInfinity, kInfinity, 13, "FCS"},
};

TEST(TDBasicNumeric, EachKindDescribesItsNumbers)
{
    const StartedTypes types;
    HandleOutputBuf buffer(0);
    // Nothing is written; the flat size is asked of a writer because it depends on the version and
    // the form of the data.
    JQDataWriter writer(&buffer, kThisVersion, GetNonSwappingEndianizer());
    for (const KindCase& kind : kKinds) {
        SCOPED_TRACE(kind.code);
        const TDRBasicNumeric td(kind.get());
        EXPECT_EQ(td.GetTypeCode(), kind.code);
        EXPECT_EQ(td.DataSize(), kind.size);
        EXPECT_EQ(td.Imp()->GetAlignment(nullptr), kind.alignment);
        EXPECT_EQ(td.FlatDataSize(&writer, nullptr), kind.flatSize);
        EXPECT_EQ(td.WordLength(), uint32_t(kind.wordLength));
        EXPECT_EQ(td.Imp()->RealPartWordLength(), uint32_t(kind.realLength));
        EXPECT_EQ(td.Imp()->RangeMinF64(), kind.min);
        EXPECT_EQ(td.Imp()->RangeMaxF64(), kind.max);
        EXPECT_EQ(td.DecimalDigitsForAutoPrecision(), kind.digits);
        // Step, highest bit and integer length only have a meaning for integers. Other kinds must
        // answer 0 to all three.
        const bool isInteger = kind.traits[0] == 'I';
        EXPECT_EQ(td.Delta(), isInteger ? FXPOne : FXPZero);
        EXPECT_EQ(td.Imp()->MaxBitPos(), isInteger ? kind.wordLength - 1 : 0);
        EXPECT_EQ(td.IntegerWordLength(), isInteger ? kind.wordLength : 0);
        // The letters are added in the order the table uses, so one comparison checks all five
        // answers. Complex kinds are floats but not fractional.
        const std::string traits = std::string(td.IsInteger() ? "I" : "") + (td.IsFloat() ? "F" : "") + (td.Imp()->IsFractional() ? "R" : "") +
                                   (td.IsComplex() ? "C" : "") + (td.IsSigned() ? "S" : "");
        EXPECT_EQ(traits, kind.traits);
        // Compares addresses: a getter must return the same object each time, so that references
        // to it can be kept.
        EXPECT_EQ(&kind.get(), &kind.get());
        EXPECT_EQ(td.CloneOrCheckOut().CheckIn(), td);
    }
}

TEST(TDBasicNumeric, VisitorsSeeTheKind)
{
    const StartedTypes types;
    // Without the using line, the overloads declared here would hide all the others of the base
    // class.
    struct Visitor : TDVisitor {
        using TDVisitor::Visit;
        void Visit(const TDR&) override { seen += "other "; }
        void Visit(const TDRInt16&) override { seen += "I16 "; }
        void Visit(TDWComplexExt&) override { seen += "writable CXT "; }
        void Visit(const TDRBasicNumeric&) override { seen += "number "; }
        std::string seen;
    } visitor;
    // A kind without an overload of its own falls back to a more general one. Writable int16 ends
    // at the read-only int16, and read-only complex extended at the basic number. Fixed-point
    // isn't a basic number and goes on to the last resort.
    GetiW().Accept(&visitor);
    TDWInt16().Accept(&visitor);
    TDWComplexExt().Accept(&visitor);
    GetcX().Accept(&visitor);
    GetFixedPointTD().Accept(&visitor);
    EXPECT_EQ(visitor.seen, "I16 I16 writable CXT number other ");
}

TEST(TDBasicNumeric, ReferencesHoldOnlyTheirKind)
{
    const StartedTypes types;
    // The enum turns the type code into kTCEnumUInt16, yet the type still counts as a uint16
    // unless the second argument is false.
    const TDR items = TDRUInt16(TDREnum(Items({"a", "b"})), "mode");
    EXPECT_EQ(items.GetTypeCode(), kTCEnumUInt16);
    EXPECT_TRUE(TDRUInt16(items));
    EXPECT_FALSE(TDRUInt8(items));
    EXPECT_FALSE(TDRUInt16(items, false));
    // Fixed-point is a number but not a basic one, so code that needs a basic number must check
    // the narrower reference.
    EXPECT_TRUE(TDRNumeric(GetFixedPointTD()));
    EXPECT_FALSE(TDRBasicNumeric(GetFixedPointTD()));
    EXPECT_FALSE(TDWUInt16(items.GetTDImpPtr()));  // a shared type can't be changed
    EXPECT_TRUE(TDWUInt16(items));                 // makes a copy that can be changed
    EXPECT_FALSE(TDRInt32());
    EXPECT_FALSE(TDWInt32("").HasName());
    EXPECT_EQ(TDRInt32("x"), TDRInt32("x"));

    // Null references must answer with harmless defaults, not crash. Their units and enum are
    // non-null, whereas a real type without units or items returns none, so the two cases can be
    // told apart.
    EXPECT_EQ(TDRNumeric().RangeMin(), FXPZero);
    EXPECT_EQ(TDRNumeric().CompareData(nullptr, nullptr), 0);
    EXPECT_TRUE(TDRNumeric().GetUnits().GetImpPtr());
    EXPECT_FALSE(TDRNumeric(GetfD()).GetUnits().GetImpPtr());
    EXPECT_TRUE(TDRBasicNumeric().GetEnum().IsValid());
    EXPECT_FALSE(TDRBasicNumeric(GetuB()).GetEnum().IsValid());
    // Changing a null type must be reported, as there is nothing to change.
    EXPECT_EQ(TDWNumeric().SetUnits(TDRUnits()), kFailureErr);
    EXPECT_EQ(TDWBasicNumeric().RemoveEnum(), kFailureErr);
}

// -- The type's own record

TEST(TDBasicNumeric, RecordsHaveTheseBytes)
{
    const StartedTypes types;
    TDWInt64 pointer("p");
    pointer.Imp()->SetIntPtrT();
    // A record is its own length, a type code, the attributes, a flag byte and the label. Units or
    // items add 0x10 to the code and a label 0x40: the double 0x0A with both becomes 0x401A. The
    // items "ab" and "c" end at byte 11 and are padded to 12, then the flag byte makes 13, or
    // 0x0D. Version 0x08604011 has no flag byte, so its records are one byte shorter.
    const struct {
        TDR td;
        uint32_t version;
        const char* bytes;
    } cases[] = {
        {GetiL(), kThisVersion, "0005 0003 00"},
        {GetiL(), 0x08604011, "0004 0003"},
        {pointer.CheckIn(), kThisVersion, "0007 4004 01 01 70"},
        {TDRUInt8(TDREnum(Items({"ab", "c"})), nullptr), kThisVersion, "000D 0015 0002 02 6162 01 63 00 00"},
        {TDRUInt8(TDREnum(Items({"ab", "c"})), nullptr), 0x08604011, "000C 0015 0002 02 6162 01 63 00"},
        {WithUnits(TDWFloat64("v"), {{3, 1}, {5, -2}}), kThisVersion, "0011 401A 0002 0003 0001 0005 FFFE 00 01 76"},
    };
    for (const auto& c : cases) {
        // Going through bytes and back removes the spaces, so the digits can be compared with the
        // record.
        const std::string digits = DigitsOf(BytesOf(c.bytes).data(), BytesOf(c.bytes).size());
        EXPECT_EQ(FlatRecord(c.td, c.version), digits);
        const TDR read = ReadRecord(digits, c.version);
        EXPECT_EQ(read, c.td) << digits;
    }
}

TEST(TDBasicNumeric, IntPtrTIsPartOfTheIdentity)
{
    TDWInt64 plain, marked;
    // The mark changes neither size nor range, but types that differ in it must not be merged as
    // the same. It therefore enters the hash, while a comparison still finds them convertible.
    marked.Imp()->SetIntPtrT();
    EXPECT_TRUE(marked.Imp()->IsIntPtrT());
    EXPECT_FALSE(plain.Imp()->IsSameAs(*marked.Imp()));
    EXPECT_EQ(marked.Imp()->GetHashValue(), plain.Imp()->GetHashValue() + 1);
    EXPECT_EQ(plain.View().CmpTD(marked.View(), 0), kDiffConvert);
    marked.Imp()->ClearIntPtrT();
    EXPECT_TRUE(plain.Imp()->IsSameAs(*marked.Imp()));
    // Only the 64-bit kind takes the mark; an int32 ignores the call.
    TDWInt32 small;
    small.Imp()->SetIntPtrT();
    EXPECT_FALSE(small.Imp()->IsIntPtrT());
}

// An attribute that the type code can't announce would be lost, or damage the record.
TEST(TDBasicNumeric, AttributesStayWhereTheyBelong)
{
    const TDWUInt8 items(Items({"a", "b"}), "mode");
    TDWInt32 number;
    // Copying succeeds although the items are left behind: int32 has no type code that announces
    // them. The name does come along, and its first byte is its length, 4 for "mode".
    EXPECT_TRUE(number.Imp()->CopyAttributes(items.Imp(), 1));
    EXPECT_FALSE(number.HasEnum());
    EXPECT_EQ(*number.GetName(), 4);
    TDWUInt32 other;
    // A uint32 can carry items, and taking them changes its type code.
    EXPECT_TRUE(other.Imp()->CopyAttributes(items.Imp(), 1));
    EXPECT_EQ(other.GetTypeCode(), kTCEnumUInt32);
    // With both attributes already present, a copy with 0 reports false.
    EXPECT_FALSE(other.Imp()->CopyAttributes(items.Imp(), 0));
    // The source has no items here, and that must not remove those the target already has.
    EXPECT_TRUE(other.Imp()->CopyAttributes(number.Imp(), 1));
    EXPECT_TRUE(other.HasEnum());
}

// -- Data

TEST(TDBasicNumeric, DataTravelBigEndian)
{
    const StartedTypes types;
    alignas(8) uint8_t data[32];
    // `memory` equals `flat` except for the extended kinds. Those are flattened as 128-bit numbers
    // and kept as doubles, so 1.5 is 3FFF8000... in the stream but 3FF80000... in memory.
    const struct {
        const TDR& td;
        int32_t count;
        const char* flat;
        const char* memory;
    } cases[] = {
        {GetiB(), 3, "01 FF 7F", "01 FF 7F"},
        {GetuW(), 2, "1234 5678", "1234 5678"},
        {GetfS(), 2, "3F800000 BF800000", "3F800000 BF800000"},
        {GetuQ(), 1, "0123456789ABCDEF", "0123456789ABCDEF"},
        {GetcS(), 1, "3F800000 40000000", "3F800000 40000000"},
        {GetfX(), 2, "3FFF8000000000000000000000000000 C0000000000000000000000000000000", "3FF8000000000000 C000000000000000"},
        {GetcX(), 1, "3FFF8000000000000000000000000000 C0000000000000000000000000000000", "3FF8000000000000 C000000000000000"},
    };
    for (const auto& c : cases) {
        const std::string flat = BytesOf(c.flat), memory = BytesOf(c.memory);
        int32_t used = 0;
        ASSERT_EQ(ReadFlatData(c.td, c.flat, data, c.count, GetNonSwappingEndianizer(), &used), kNoErr);
        EXPECT_EQ(used, int32_t(flat.size()));
        EXPECT_EQ(DigitsOf(data, memory.size()), DigitsOf(memory.data(), memory.size()));
        EXPECT_EQ(FlatData(c.td, data, c.count), DigitsOf(flat.data(), flat.size()));
        // Skipping with a null destination must count the same bytes as reading.
        EXPECT_EQ(ReadFlatData(c.td, c.flat, nullptr, c.count, GetNonSwappingEndianizer(), &used), kNoErr);
        EXPECT_EQ(used, int32_t(flat.size()));
    }
    const uint16_t words[] = {0x1234, 0x5678};
    // Each element is turned round on its own: 0x1234 becomes 34 12, and the words keep their
    // order.
    EXPECT_EQ(FlatData(GetuW(), words, 2, kThisVersion, GetSwappingEndianizer()), "34127856");
    const double parts[] = {1.5, -2};
    // The two parts of a complex number are swapped separately, so the real part stays in front.
    EXPECT_EQ(FlatData(GetcD(), parts, 1, kThisVersion, GetSwappingEndianizer()), "000000000000F83F00000000000000C0");
    // With the native endianizer, extended parts are not widened to 128 bits. The two take 16
    // bytes here instead of 32.
    EXPECT_EQ(FlatData(GetcX(), parts, 1, kThisVersion, GetNativeEndianizer()), "3FF8000000000000C000000000000000");
}

TEST(TDBasicNumeric, ShortDataBecomeZero)
{
    const StartedTypes types;
    for (const TDR* td : {&GetiL(), &GetfS(), &GetuL()}) {
        // Starts with values other than zero, so that clearing them can be seen.
        int32_t data[3] = {1, 2, 3}, used = -1;
        // Three elements need 12 bytes and there are 10. Even the two complete ones must be zeroed
        // and no bytes counted as used, so that a caller never works with half an array.
        EXPECT_EQ(ReadFlatData(*td, "00000001 00000002 0000", data, 3, GetNonSwappingEndianizer(), &used), kCorruptErr);
        EXPECT_EQ(data[0] | data[1] | data[2], 0);
        EXPECT_EQ(used, 0);
        // INT32_MAX elements of four bytes are far more than 32 bits can count. The length check
        // must not wrap round and accept this.
        EXPECT_EQ(ReadFlatData(*td, "00000001", nullptr, INT32_MAX), kCorruptErr);
    }
}

TEST(TDBasicNumeric, EnumsAreReadWithinTheirItems)
{
    uint8_t bytes[4];
    // Three items allow the values 0 to 2, so 3 and 0xC8 both become 2. The plain uint8 below
    // keeps the same bytes.
    EXPECT_EQ(ReadFlatData(TDWUInt8(Items({"a", "b", "c"}), nullptr).View(), "00 02 03 C8", bytes, 4), kNoErr);
    EXPECT_EQ(DigitsOf(bytes, 4), "00020202");
    EXPECT_EQ(ReadFlatData(GetuB(), "00 02 03 C8", bytes, 4), kNoErr);
    EXPECT_EQ(DigitsOf(bytes, 4), "000203C8");
    EXPECT_EQ(ReadFlatData(TDWUInt8(TDWEnum(), nullptr).View(), "00 02 03 C8", bytes, 4), kNoErr);  // without items, there is no limit
    EXPECT_EQ(DigitsOf(bytes, 4), "000203C8");
    uint32_t words[2];
    // 0xFFFFFFFF must count as a large unsigned value and become 2. Read as -1, it would end at 0.
    // With 1 in front, the sum is 12.
    EXPECT_EQ(ReadFlatData(TDWUInt32(Items({"a", "b", "c"}), nullptr).View(), "00000001 FFFFFFFF", words, 2), kNoErr);
    EXPECT_EQ(words[0] * 10 + words[1], 12u);
}

// -- Values

template <class From> static double Converted(const TDR& from, From value, const TDR& to)
{
    // Sixteen bytes hold the largest number in memory, a complex of two doubles.
    alignas(8) uint8_t datum[16] = {};
    EXPECT_EQ(from.CopyDataConvert(to, &value, datum, 0), kNoErr);
    double result = 0;
    // The result is converted on to a double, so that targets of any kind can be checked against
    // one number.
    EXPECT_EQ(to.CopyDataConvert(GetfD(), datum, &result, 0), kNoErr);
    return result;
}

TEST(TDBasicNumeric, NumbersAreKeptToTheItemsOfAnEnum)
{
    const TDR abc(TDWUInt8(Items({"a", "b", "c"}), nullptr));
    const TDR ac(TDWUInt16(Items({"a", "c"}), nullptr)), xb(TDWUInt16(Items({"x", "b"}), nullptr));
    // Integers wrap, as 300 - 256 = 44, but floating-point values stop at the limit, so 300.7
    // gives 255.
    EXPECT_EQ(Converted(GetiL(), int32_t(300), GetuB()), 44);
    EXPECT_EQ(Converted(GetfD(), 300.7, GetuB()), 255);
    EXPECT_EQ(Converted(GetuB(), uint8_t(5), abc), 2);
    EXPECT_EQ(Converted(GetiW(), int16_t(-4), abc), 0);
    // The limit has to be applied before the value is cut to eight bits: 0x10001 would first
    // shrink to 1 and then pass as a valid item.
    EXPECT_EQ(Converted(GetiL(), int32_t(0x10001), abc), 2);
    // Rounded to the nearest item; cutting off the fraction would give 1.
    EXPECT_EQ(Converted(GetfD(), 1.6, abc), 2);
    EXPECT_EQ(Converted(GetfD(), -1e10, abc), 0);

    // 2 is "c" in the source, and "c" is item 1 in the target.
    EXPECT_EQ(Converted(abc, uint8_t(2), ac), 1);  // converted by the item's text
    EXPECT_EQ(Converted(abc, uint8_t(1), ac), 1);  // the other type has no such text, so the value stays
    // 9 lies beyond the source's own items, so there is no text to look for, and the result is 0
    // rather than the last item.
    EXPECT_EQ(Converted(abc, uint8_t(9), ac), 0);
    EXPECT_EQ(Converted(abc, uint8_t(2), xb), 1);  // the first items count as equal, so the number decides
}

TEST(TDBasicNumeric, OldEventTypesAreRenumbered)
{
    const StartedTypes types;
    // Adds 30 so that a renumbered value can't be mistaken for one copied as it is.
    SetEventToEventTypeEnumProc([](uint32_t event, uint32_t* value) { *value = event + 30; });
    const TDR old(TDWUInt16(Items({"0", "1", "2", "3", "4", "5", "6", "7", "8", "9", "10", "11"}), nullptr));
    // 7 goes through the hook and becomes 37. 12 is past the twelve items, so it must end as 0 and
    // not as 42.
    EXPECT_EQ(Converted(old, uint16_t(7), GetHideousJQEventTypeDeleteMeTDHack()), 37);
    EXPECT_EQ(Converted(old, uint16_t(12), GetHideousJQEventTypeDeleteMeTDHack()), 0);
    // The hook is global and would otherwise change conversions in later tests.
    SetEventToEventTypeEnumProc(nullptr);
}

TEST(TDBasicNumeric, OnlyNumbersCanBeConvertedTo)
{
    // The least that makes a type: it claims the code of a string and offers no conversion, so the
    // refusal must come from the number's side.
    struct Text : TDImp {
        TDTypeCode GetTypeCode() const override { return kTCString; }
        TDImpPtr NewInstance() const override { return nullptr; }
        int32_t DataSizeCore(ITargetPlatformAlignment*) const override { return 4; }
    };
    DebugLines lines;
    int32_t value = 1, result = 5;
    EXPECT_EQ(GetiL().CopyDataConvert(TDR(new Text), &value, &result, 0), kArgErr);
    // A refused conversion must not touch the destination.
    EXPECT_EQ(result, 5);
    EXPECT_EQ(lines.Take(), (std::vector<DebugLine>{{kDWarn, "CopyDataConvert tcDst=0x00000030, tcSrc=0x00000003"}}));
}

TEST(TDBasicNumeric, OrdersValues)
{
    // Takes the values by type and passes their addresses, so each argument must have exactly the
    // width of the kind. That is why the calls below cast their literals.
    const auto order = [](const TDRNumeric& td, auto a, auto b) { return td.CompareData(&a, &b); };
    const StartedTypes types;
    // Kinds of up to 16 bits return the plain difference, which always fits: -128 - 127 = -255.
    EXPECT_EQ(order(TDRNumeric(GetiB()), int8_t(-128), int8_t(127)), -255);
    EXPECT_EQ(order(TDRNumeric(GetuB()), uint8_t(0x80), uint8_t(0x7F)), 1);
    EXPECT_EQ(order(TDRNumeric(GetuW()), uint16_t(0), uint16_t(0xFFFF)), -65535);
    // For 32 bits and more the difference could overflow and change its sign, so only -1, 0 or 1
    // comes back.
    EXPECT_EQ(order(TDRNumeric(GetiL()), INT32_MIN, INT32_MAX), -1);
    EXPECT_EQ(order(TDRNumeric(GetuL()), 0x80000000u, 1u), 1);
    EXPECT_EQ(order(TDRNumeric(GetiQ()), int64_t(-1), int64_t(1)), -1);
    EXPECT_EQ(order(TDRNumeric(GetuQ()), ~0ull, 1ull), 1);
    // NaN sorts above every number, and 3 or -3 sets that apart from an ordinary greater or less.
    EXPECT_EQ(order(TDRNumeric(GetfD()), double(NAN), 1.0), 3);
    EXPECT_EQ(order(TDRNumeric(GetfD()), 1.0, double(NAN)), -3);
    EXPECT_EQ(order(TDRNumeric(GetfX()), -kInfinity, 0.0), -1);
    EXPECT_EQ(order(TDRNumeric(GetfS()), INFINITY, INFINITY), 0);
    // The real parts 0.0 and -0.0 are equal in C++, but as complex numbers these two values must
    // be told apart.
    EXPECT_NE(order(TDRNumeric(GetcD()), std::pair(0.0, 1.0), std::pair(-0.0, 1.0)), 0);
}

TEST(TDBasicNumeric, FindsTheFirstDigit)
{
    // The position is the power of ten of the first digit that isn't zero, whatever the sign:
    // 999.9 gives 2, 1000 gives 3 and 0.05 gives -2. Infinity and NaN have no digits and get a
    // fixed answer, 3 here and 7 for the extended kind.
    for (const auto& [value, position] : std::vector<std::pair<double, int32_t>>{
             {0, 0}, {999.9, 2}, {1000, 3}, {-0.004, -3}, {0.05, -2}, {kInfinity, 3}, {NAN, 3}})
        EXPECT_EQ(TDRNumeric(TDWFloat64().GetTDImpPtr()).MSDecimalDigitPos(&value), position) << value;
    EXPECT_EQ(TDRNumeric(TDWFloatExt().GetTDImpPtr()).MSDecimalDigitPos(&kInfinity), 7);
    // Null data count as zero.
    EXPECT_EQ(TDRNumeric(TDWFloat64().GetTDImpPtr()).MSDecimalDigitPos(nullptr), 0);
}

TEST(TDBasicNumeric, RepresentationsAreNumbered)
{
    const StartedTypes types;
    // Two calls must give equal types, so that types made in different places match.
    EXPECT_EQ(MakeNumRepTD(), MakeNumRepTD());
    const TDREnum items = TDRBasicNumeric(MakeNumRepTD()).GetEnum();
    EXPECT_EQ(items.GetNumStrings(), 15);
    // The number is the position among the 15 items. Items on a uint16 don't matter; it is still
    // representation 7. Fixed-point comes last, at 14.
    const std::pair<TDR, double> cases[] = {
        {GetfX(), 0}, {TDRUInt16(TDREnum(Items({"a"})), nullptr), 7}, {GetcS(), 11}, {GetuQ(), 13}, {GetFixedPointTD(), 14}};
    for (const auto& [td, index] : cases) {
        double value = -1;
        // The caller chooses the type in which the number is written, here a double.
        TDRNumeric(td).GetNumericRepresentation(GetfD(), &value);
        EXPECT_EQ(value, index);
    }
    DebugLines lines;
    // A target that isn't a number is refused with a message before the null pointer is used.
    TDRNumeric(GetiL()).GetNumericRepresentation(GNullTD(), nullptr);
    EXPECT_EQ(lines.Take(), (std::vector<DebugLine>{{kDWarn, "Output of numeric representation must be a numeric"}}));
}

// -- Comparison of types

struct CompareCase {
    TDR a, b;
    int32_t flags;
    uint32_t differences;
};

TEST(TDBasicNumeric, TellsHowTypesDiffer)
{
    const StartedTypes types;
    // Has the code and size of a refnum and nothing else, enough for a comparison that looks at
    // the type code.
    struct Refnum : TDImp {
        TDTypeCode GetTypeCode() const override { return kTCRefnum; }
        TDImpPtr NewInstance() const override { return nullptr; }
        int32_t DataSizeCore(ITargetPlatformAlignment*) const override { return 4; }
    };
    const TDR refnum(new Refnum);
    // The names are only handles for the unit numbers. `none` has a list without entries, which
    // must compare like having no units.
    const TDR volt = WithUnits(TDWFloat64(), {{1, 1}}), meter = WithUnits(TDWFloat64(), {{2, 1}}), none = WithUnits(TDWFloat64(), {});
    const TDR level = WithUnits(TDWFloat64(), {{-1, 1}});
    const TDR ab = TDRUInt8(TDREnum(Items({"a", "b"})), nullptr), abc = TDRUInt8(TDREnum(Items({"a", "b", "c"})), nullptr),
              ax = TDRUInt8(TDREnum(Items({"a", "x", "c"})), nullptr);
    // Several flags work in one direction only. 0x800000 lets a plain uint8 become an enum but not
    // an enum a plain uint8, and 0x80000 accepts `level` for `volt` but not the reverse. 0x4000
    // forgives units missing on one side, never two that differ. 0x100 lets uint32 match a refnum,
    // but not int32. Items appended at the end give 0x10, while a changed text gives 0x80.
    const CompareCase cases[] = {
        {GetiW(), GetuW(), 0, 0x1},
        {GetiW(), GetiL(), 0, 0x10},
        {GetfD(), GetfX(), 0, 0x10},
        {GetuQ(), GetfD(), 0, 0x10},
        {GetuL(), refnum, 0x100, 0},
        {GetuL(), refnum, 0, 0x100},
        {GetiL(), refnum, 0x100, 0x100},
        {volt, GetfD(), 0, 0x800},
        {GetfD(), volt, 0, 0x800},
        {volt, GetfD(), 0x4000, 0},
        {volt, meter, 0x4000, 0x800},
        {none, GetfD(), 0, 0},
        {level, volt, 0x80000, 0},
        {volt, level, 0x80000, 0x800},
        {GetuB(), ab, 0, 0x10},
        {GetuB(), ab, 0x800000, 0},
        {ab, GetuB(), 0x800000, 0x10},
        {ab, abc, 0, 0x10},
        {ab, ax, 0, 0x80},
        {ab, TDRUInt16(TDREnum(Items({"a", "b"})), nullptr), 0, 0x10},
        {GetiL(), GetFixedPointTD(), 0, 0x10},
        {GetcD(), GetFixedPointTD(), 0, 0x100},
    };
    for (const CompareCase& c : cases)
        EXPECT_EQ(c.a.CmpTD(c.b, c.flags), c.differences)
            << std::hex << c.a.GetTypeCode() << " and " << c.b.GetTypeCode() << " with " << c.flags;
    // Sorting needs a stable order even between types that differ only in attributes: fewer items
    // come first, and so does the lower unit number.
    EXPECT_LT(ab.CompareForSorting(abc), 0);
    EXPECT_GT(meter.CompareForSorting(volt), 0);
}

TEST(TDBasicNumeric, KnowsWhichConversionsLoseNothing)
{
    const StartedTypes types;
    // Asks about the direction from a to b; the answer may differ the other way round.
    const auto lossless = [](const TDR& a, const TDR& b) { return a.GetTDImpPtr()->ConversionIsLossless(b.GetTDImpPtr().Get()); };
    EXPECT_TRUE(lossless(GetiW(), GetiL()));
    EXPECT_FALSE(lossless(GetiL(), GetiW()));
    // Same size isn't enough: values from 2^31 up don't fit an int32, just as negative int8 values
    // don't fit a uint64.
    EXPECT_FALSE(lossless(GetuL(), GetiL()));
    EXPECT_FALSE(lossless(GetiB(), GetuQ()));
    EXPECT_TRUE(lossless(GetfS(), GetfD()));
    EXPECT_FALSE(lossless(GetfD(), GetcD()));
    EXPECT_TRUE(lossless(GetcS(), GetcD()));
    // The answer goes by kind as well as by range. A double could hold every int8, and a complex
    // the double above, but a change from integer to float or from real to complex still counts as
    // a loss.
    EXPECT_FALSE(lossless(GetiB(), GetfD()));
    TDWFixedPoint fixed;
    // Signed, with 12 bits of which 9 are for the integer part, it reaches from -256 to just under
    // 256. That covers a uint8, but its three fraction bits would be lost in an int32.
    fixed.SetEncoding(true, 12, 9, 0);
    EXPECT_TRUE(lossless(GetuB(), fixed.View()));
    EXPECT_FALSE(lossless(fixed.View(), GetiL()));
}

// An unknown unit is left out, and what follows it is still read.
TEST(TDBasicNumeric, LabelsFollowRefusedUnits)
{
    const StartedTypes types;
    // 0x4019 is a single float, 0x09, with units and a label. Of its two units, 0x63 is the
    // unknown one. The reader still has to step over its exponent, or the flag byte and the label
    // "abc" would be read from the wrong place.
    const TDR read = ReadRecord("0013" "4019" "0002" "0063" "0001" "0001" "0001" "00" "03616263");
    ASSERT_TRUE(read);
    std::string label;
    EXPECT_EQ(read.GetName(label), kNoErr);
    EXPECT_EQ(label, "abc");
}

// Without its items, the type would be taken for a plain number, and the bytes after it for something else.
TEST(TDBasicNumeric, KeepsItsItemsOrFailsWithoutMemory)
{
    const StartedTypes types;
    // One item is long enough to need an allocation of its own, which gives the reading one more
    // step that can fail.
    const TDR mode = TDRUInt16(TDREnum(Items({"idle", "a state whose name takes memory of its own"})), nullptr);
    // Flattened beforehand, so that only the reading meets the failing allocations.
    const std::string record = FlatRecord(mode);
    ForEachFailingAllocation([&] {
        TDR read;
        // Running out of memory may surface as an exception, which CodeOf turns into an error
        // code, or as a null type. Both are allowed.
        const MgErr err = CodeOf([&] { read = ReadRecord(record); });
        EXPECT_TRUE(err || !read || read == mode);
        // Tells the helper whether this run got through with a type, which is the case once no
        // allocation it needs fails.
        return !err && read;
    });
}
