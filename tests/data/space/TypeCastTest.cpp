/*
 * Tests reading the bytes of one value as a value of another type. A helper puts both types into a
 * map and makes the call; a table covers the plain conversions, and separate tests cover
 * fixed-point numbers, casts in place, empty sources, refused types and failing allocations.
 * Values are written as hexadecimal digits, high byte first, with four-byte counts before texts
 * and arrays.
 */
#include "data/space/TypeCast.h"
#include "data/SomeMap.h"
#include "data/space/FlatString.h"
#include "support/FailingMemory.h"
#include "support/Texts.h"
#include "types/core/descriptors/TDValueAttributes.h"
#include "types/kinds/containers/TDArray.h"
#include "types/kinds/containers/TDCluster.h"
#include "types/kinds/containers/TDSubArray.h"
#include "types/kinds/numbers/TDBasicNumeric.h"
#include "types/kinds/numbers/TDBoolean.h"
#include "types/kinds/numbers/TDFixedPoint.h"
#include "types/kinds/refnums/TDUDClassInst.h"
#include "types/kinds/texts/TDString.h"

static TDR ThreeItems()
{
    TDWEnum items;
    for (const char* item : {"a", "b", "c"})
        EXPECT_EQ(items.AppendString(item), kNoErr);
    // The items have the values 0 to 2; the casts below expect a larger byte to become 2.
    return TDRUInt8(TDREnum(items), nullptr);
}

// A signed number of 12 bits, 4 of them before the point. The range is from -2 to 2.
static TDR FixedPoint()
{
    TDWFixedPoint td;
    td.SetEncoding(true, 12, 4, 0);
    // Steps of 1/256 leave 8 bits after the point, so 1.5 is stored as 384, or 0x180.
    td.Imp()->SetEncodingFromDoubles(12, 4, -2, 2, 1.0 / 256);
    return td.CheckIn();
}

namespace {
class TypeCastTest : public testing::Test {
protected:
    AlignedTypes m_types;
    MgErr Cast(const TDR& from, const TDR& to, void* source, void* destination, int32_t flags = 0)
    {
        SomeMap map{from, to};
        // A text or array is passed by its handle, so that is taken out of the source first; other
        // types are passed by address. The destination is an address in both cases, since the call
        // may have to set a handle there.
        const bool byHandle = from.IsString() || from.IsArray();
        return TypeCast(&map, 0, 1, byHandle ? *static_cast<void**>(source) : source, destination, flags, nullptr);
    }
};
}

TEST_F(TypeCastTest, ReadsTheBytesAsAnotherType)
{
    const TDR text = GetStringTD(), numbers = TDRArray(1, GetiL()), bytes = TDRArray(1, GetuB());
    const TDR pair = TDRCluster(TDWCluster(nullptr) << GetuB() << GetiW()), named = TDRCluster(TDWCluster(nullptr) << GetuB() << text);
    const TDR matrix = TDRArray(2, GetuB()), booleans = TDRArray(1, GetBoolTD());
    // Bytes are taken from the front: a longer number is filled up with zeros, a shorter one drops
    // the rest. Arrays get as many whole items as fit, so 7 bytes make two records of 3. If the
    // record holds a text, its shortest form of 1 + 4 bytes sets the count: 10 bytes give two
    // records, though the first uses them all and the second stays empty.
    const struct {
        const char* name;
        TDR from;
        const char* source;
        TDR to;
        const char* result;
        // In the old format booleans are bits in words of 16, highest first: true, false, true
        // gives A000. Read back, even the single byte A0 makes 16 booleans.
        int32_t flags = 0;
        // A text cut off inside its length becomes empty without an error. One with fewer
        // characters than its length says fails, and the code differs between a lone record and an
        // array of records.
        MgErr err = kNoErr;
    } cases[] = {
        {"number to text", GetiL(), "41424344", text, "00000004" "41424344"},
        {"text to number", text, "00000004" "41424344", GetiL(), "41424344"},
        {"longer number", GetuB(), "12", GetiL(), "12000000"},
        {"shorter number", GetiL(), "12345678", GetuB(), "12"},
        {"text to numbers", text, "00000006" "414243444546", numbers, "00000001" "41424344"},
        {"all rows", matrix, "00000002" "00000003" "010203040506", text, "00000006" "010203040506"},
        {"into one row", bytes, "00000003" "010203", matrix, "00000001" "00000003" "010203"},
        {"last item", GetuB(), "07", ThreeItems(), "02"},
        {"items in an array", bytes, "00000003" "010300", TDRArray(1, ThreeItems()), "00000003" "010200"},
        {"record to text", pair, "010203", text, "00000003" "010203"},
        {"text to record", text, "00000003" "010203", pair, "010203"},
        {"short text to record", text, "00000002" "0102", pair, "010200"},
        {"text to records", text, "00000007" "01020304050607", TDRArray(1, pair), "00000002" "010203" "040506"},
        {"text to a record with a text", text, "00000006" "010000000141", named, "01" "0000000141"},
        {"cut off in the length", text, "00000003" "010000", named, "01" "00000000"},
        {"cut off in the text", text, "00000006" "010000000241", named, "", 0, kCorruptErr},
        {"no bytes", text, "00000000", named, "00" "00000000"},
        {"record with a text", named, "01" "0000000141", bytes, "00000006" "010000000141"},
        {"longer texts than the shortest", text, "0000000A" "01000000054142434445", TDRArray(1, named), "00000002" "01" "000000054142434445" "00" "00000000"},
        {"texts end early", text, "00000008" "0100000009414243", TDRArray(1, named), "00000001" "00" "00000000", 0, kArgErr},
        {"old boolean", GetBoolTD(), "01", text, "00000002" "8000", kUseOldFlatData},
        {"to old boolean", text, "00000001" "80", GetBoolTD(), "01", kUseOldFlatData},
        {"old booleans", booleans, "00000003" "010001", text, "00000002" "A000", kUseOldFlatData},
        {"to old booleans", text, "00000001" "A0", booleans, "00000010" "01000100000000000000000000000000", kUseOldFlatData},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        TestDatum source(c.from, c.source), to(c.to);
        EXPECT_EQ(Cast(c.from, c.to, source.Data(), to.Data(), c.flags), c.err);
        if (!c.err) {
            EXPECT_EQ(to.Digits(), Compact(c.result));
        }
        EXPECT_EQ(source.Digits(), Compact(c.source));
    }
}

TEST_F(TypeCastTest, AlignsFixedPointAtItsFirstBit)
{
    const TDR fixed = FixedPoint();
    int64_t value = -0x180, bits = 0;  // -1.5
    ASSERT_EQ(Cast(fixed, GetiQ(), &value, &bits), kNoErr);
    // In 12 bits, -0x180 is E80, and these bits go to the top of the 64-bit number.
    EXPECT_EQ(bits, int64_t(0xE800000000000000));
    ASSERT_EQ(Cast(GetiQ(), fixed, &bits, &value), kNoErr);
    EXPECT_EQ(value, -0x180);
    bits = 0x7000000000000000;
    ASSERT_EQ(Cast(GetiQ(), fixed, &bits, &value), kNoErr);
    // The top bits 700 would mean 7.0, which is above the range, so the value is held at 2, stored
    // as 512.
    EXPECT_EQ(value, 0x200);
}

TEST_F(TypeCastTest, CastsABlockIntoItself)
{
    const TDR bytes = TDRArray(1, GetuB());
    TestDatum block(GetStringTD(), "00000003" "010203");
    // Source and destination are the same handle here, so the call must not free or overwrite the
    // block before it has read it.
    ASSERT_EQ(Cast(GetStringTD(), bytes, block.Data(), block.Data()), kNoErr);
    EXPECT_EQ(block.Digits(), "00000003010203");
    ASSERT_EQ(Cast(bytes, GetStringTD(), block.Data(), block.Data()), kNoErr);
    EXPECT_EQ(block.Digits(), "00000003010203");
}

TEST_F(TypeCastTest, EmptiesTheDestinationWithoutASource)
{
    TestDatum none(GetStringTD()), text(GetStringTD(), "0000000141");
    int32_t number = 5;
    EXPECT_EQ(Cast(GetStringTD(), GetStringTD(), none.Data(), text.Data()), kNoErr);
    EXPECT_FALSE(text.Handle());
    EXPECT_EQ(Cast(GetStringTD(), GetiL(), none.Data(), &number), kNoErr);
    EXPECT_EQ(number, 0);
}

TEST_F(TypeCastTest, RefusesWhatHasNoBytesOfItsOwn)
{
    const TDR instance = TDRUDClassInst::ConstructUltBaseClass();
    uint32_t number = 5;
    void* object = nullptr;
    EXPECT_EQ(Cast(GetuL(), instance, &number, &object), kFailureErr);
    EXPECT_EQ(Cast(instance, GetuL(), &object, &number), kFailureErr);
    EXPECT_EQ(object, nullptr);
    EXPECT_EQ(number, 5u);
}

TEST_F(TypeCastTest, SurvivesShortMemory)
{
    const TDR record = TDRCluster(TDWCluster(nullptr) << GetuB() << GetStringTD()), bytes = TDRArray(1, GetuB());
    SomeMap map{record, bytes};
    TestDatum from(record, "01" "0000000141"), to(bytes);
    ForEachFailingAllocation([&] {
        const bool hasValue = to.Handle();
        // Set beforehand, so that a thrown bad_alloc counts as a failed call.
        MgErr err = kMemErr;
        try {
            err = TypeCast(&map, 0, 1, from.Data(), to.Data(), 0, nullptr);
        } catch (const std::bad_alloc&) {
        }
        // The destination is kept from round to round. A failed call must neither drop the value
        // it had nor leave one where there was none.
        EXPECT_EQ(to.Handle() != nullptr, hasValue || !err);
        return !err;
    });
}
