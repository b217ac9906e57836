/*
 * Checks that random values replace the data of a variant in place, going into clusters and
 * one-dimensional arrays and leaving other data alone. Since single values cannot be predicted,
 * the tests repeat the call and gather the results, by OR or as least and greatest, until a
 * pattern must show. The bounds for fixed-point numbers are passed as variants of the same type,
 * which Bound makes.
 */
#include "services/variants/HeldTypes.h"
#include "types/core/variants/DataPtr.h"
#include "types/kinds/containers/TDArray.h"
#include "types/kinds/numbers/TDFixedPoint.h"

namespace {
struct RandomValues : testing::Test {
    // The cast is not checked, so Value must match the data of the variant's type.
    template <class Value> static Value& In(HeldType& held) { return *static_cast<Value*>(held.v->GetData()); }
    static MgErr Randomize(HeldType& held) { return GVariantTDR_GetRandomNumberForType(&held, nullptr, nullptr); }

    AlignedTypes types;
};

TDR FixedTD()
{
    TDWFixedPoint td;
    // 15 bits lie behind the point, so neighbouring values are 1/32768 apart, about 0.00003.
    td.SetEncoding(1, 16, 1, 0);  // from -1 up to 1
    return td.CheckIn();
}

struct Bound : HeldType {
    explicit Bound(double value)
    {
        HeldType number(GetfD());
        const TDR type = FixedTD();
        TestDatum datum(type);
        JQDataPtr(type, datum.Data()).SetDatumFromDouble(value);
        EXPECT_EQ(SetJqVariantSlotContents(&v, datum.Data(), type), kNoErr);
    }
};
}  // namespace

TEST_F(RandomValues, ChangeNumbersAndBooleansOnly)
{
    // In<Data> reads the cluster through this struct, so its members must follow the order and
    // sizes of the fields below.
    struct Data {
        int32_t number;
        LStrHandle text;
        double fraction;
        uint8_t flag;
    };
    HeldType cluster(TDRCluster(TDWCluster("c") << GetiL() << GetStringTD() << GetfD() << GetBoolTD()));
    cluster.AddAttribute();
    In<Data>(cluster).text = NewText("kept");
    int32_t numbers = 0, flags = 0;
    for (int32_t i = 0; i < 64; i++) {
        ASSERT_EQ(Randomize(cluster), kNoErr);
        const Data& data = In<Data>(cluster);
        // The OR becomes -1 only if each of the 32 bits was set at least once in 64 rounds. Flags
        // ends as 1 | 2 = 3 if both 0 and 1 came up and nothing else did.
        numbers |= data.number;
        flags |= 1 << data.flag;
        ASSERT_EQ(LHStrLen(data.text), 4);
        // The fraction keeps its default of 0, as the text keeps its four letters.
        ASSERT_EQ(data.fraction, 0);
    }
    EXPECT_EQ(numbers, -1);
    EXPECT_EQ(flags, 3);
    EXPECT_FALSE(cluster.v->HasAttributeNamed("a"));
}

TEST_F(RandomValues, ArraysKeepTheirLength)
{
    const TDR vectorTD = TDRArray(1, GetuB()), tableTD = TDRArray(2, GetuB());
    HeldType vector, table, empty(vectorTD);
    // The bytes start with the sizes: a count of 5 and five zero bytes, then 2 by 2 and four zero
    // bytes.
    TestDatum five(vectorTD, "00000005" "0000000000"), square(tableTD, "00000002" "00000002" "00000000");
    ASSERT_EQ(SetJqVariantSlotContents(&vector, five.Data(), vectorTD), kNoErr);
    ASSERT_EQ(SetJqVariantSlotContents(&table, square.Data(), tableTD), kNoErr);
    uint8_t last = 0;
    for (int32_t i = 0; i < 64; i++) {
        ASSERT_EQ(Randomize(vector), kNoErr);
        ASSERT_EQ(*reinterpret_cast<int32_t*>(*In<UHandle>(vector)), 5);
        // Skips the 4 bytes of the count and takes the element at index 4, the last of five, to
        // show that the filling reaches the end.
        last |= (*In<UHandle>(vector))[4 + 4];
    }
    EXPECT_EQ(last, 0xFF);
    EXPECT_EQ(Randomize(table), kNoErr);
    // An array of two dimensions is accepted but keeps its zeros.
    EXPECT_EQ(FlatData(tableTD, table.v->GetData(), 1), "000000020000000200000000");
    EXPECT_EQ(Randomize(empty), kNoErr);
    // An empty array stays a null handle; none is made for it.
    EXPECT_EQ(In<UHandle>(empty), nullptr);
}

TEST_F(RandomValues, EnumsGetTheirItems)
{
    HeldType colour(TDRUInt16(TDREnum(TDWEnum() << "red" << "green" << "blue"), nullptr));
    int32_t seen = 0;
    for (int32_t i = 0; i < 100; i++) {
        ASSERT_EQ(Randomize(colour), kNoErr);
        ASSERT_LT(In<uint16_t>(colour), 3);
        seen |= 1 << In<uint16_t>(colour);
    }
    // Items 0, 1 and 2 set the bits 1, 2 and 4. Missing one of them in 100 rounds is very
    // unlikely.
    EXPECT_EQ(seen, 7);
}

TEST_F(RandomValues, FixedPointStaysBetweenTheBounds)
{
    const struct {
        // If the bounds are equal or in the wrong order, the lower one is the only value: 0.5 and
        // 0.25 give 0.5 each time. Otherwise the values start at the lower bound and stay below
        // the upper.
        double lower, upper, from, to;
    } kCases[] = {{0.25, 0.5, 0.25, 0.5}, {0.25, 0.25, 0.25, 0.2501}, {-0.5, -0.25, -0.5, -0.25}, {0.5, 0.25, 0.5, 0.5001}};
    for (const auto& each : kCases) {
        Bound lower(each.lower), upper(each.upper);
        HeldType fixed(FixedTD());
        // Both lie outside the type's range, so the first value replaces them.
        double least = 2, most = -2;
        for (int32_t i = 0; i < 100; i++) {
            ASSERT_EQ(GVariantTDR_GetRandomNumberForType(&fixed, &lower, &upper), kNoErr);
            const double value = JQDataPtr(fixed.Type(), fixed.v->GetData()).GetDatumAsDouble();
            least = std::min(least, value), most = std::max(most, value);
        }
        EXPECT_GE(least, each.from);
        EXPECT_LT(most, each.to);
        EXPECT_EQ(least < most, each.lower < each.upper);
    }
}

TEST_F(RandomValues, EmptyVariantsStayEmpty)
{
    HeldType none;
    // A null slot is refused. A slot that has only an attribute is accepted, loses it and becomes
    // null again.
    EXPECT_EQ(Randomize(none), kArgErr);
    none.AddAttribute();
    EXPECT_EQ(Randomize(none), kNoErr);
    EXPECT_TRUE(none.IsVoid());
    EXPECT_EQ(GVariantTDR_GetRandomNumberForType(nullptr, nullptr, nullptr), kArgErr);
}
