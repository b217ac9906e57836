/*
 * Puts elements made with ManyOf through copying, conversion, measuring, verifying and reading,
 * with thousands of elements or variants. No time is measured: work repeated for each part of each
 * element would show only as a test that takes far too long. The hex digits that go in are also
 * what must come out, so saving time must not change a result.
 */
#include "types/core/variants/JqVariant.h"
#include "types/kinds/ManyParts.h"
#include "types/kinds/TestDatum.h"
#include "types/kinds/containers/ArrayData.h"
#include "types/kinds/containers/TDBlock.h"
#include "types/kinds/containers/TDInterfaceToData.h"
#include "types/kinds/numbers/TDBasicNumeric.h"
#include "types/kinds/numbers/TDVoid.h"
#include "types/kinds/texts/TDString.h"

static TDR Cluster(const TDR& a, const TDR& b) { return TDRCluster(TDWCluster(nullptr) << a << b); }

// Gives the flat form of an array: the count as eight hex digits, then the digits of one element
// as often. For 20000 elements of "00000001" it starts with 00004E20 00000001. The count must not
// be negative, since the loop ends only at 0.
static std::string Times(int32_t count, const char* digits)
{
    char number[9];
    std::snprintf(number, sizeof number, "%08X", unsigned(count));
    std::string all = number;
    while (count--)
        all += digits;
    return all;
}

// Skips the data, and reads them in the form of an old version.
static void ReadInOtherWays(const TDR& type, const std::string& digits)
{
    EXPECT_EQ(ReadFlatData(type, digits.c_str(), nullptr, 1), kNoErr);
    EXPECT_EQ(ReadFlatData(type, digits.c_str(), nullptr, 1, GetNonSwappingEndianizer(), nullptr, kLastBooleanU16Version), kNoErr);
    TestDatum old(type);
    EXPECT_EQ(ReadFlatData(type, digits.c_str(), old.Data(), 1, GetNonSwappingEndianizer(), nullptr, kLastBooleanU16Version), kNoErr);
    EXPECT_EQ(old.Digits(kLastBooleanU16Version), digits);
}

TEST(SharedParts, TakeNoTimeForEachDatum)
{
    constexpr int32_t kCount = 20000;
    const AlignedTypes types;
    const struct {
        const char* name;
        TDR element;
        const char* digits;
    } cases[] = {
        {"no elements", TDRArray(1, ManyOf(GetStringTD())), "00000000"},
        {"without data", TDRArray(1, ManyOf(GetVoidTD())), "00000001"},
        {"beside blocks without data", TDRArray(1, Cluster(GetuB(), ManyOf(TDRBlock(TDWBlock(0, nullptr))))), "00000001" "07"},
        {"beside texts", Cluster(GetStringTD(), ManyOf(TDRVoidBlock(TDWVoidBlock(GetiL(), nullptr)))), "00000000"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        const TDR type = TDRArray(1, c.element);
        const std::string digits = Times(kCount, c.digits);
        TestDatum datum(type, digits.c_str()), copy(type), converted(type);
        EXPECT_EQ(type.CopyData(datum.Data(), copy.Data(), nullptr, 0), kNoErr);
        EXPECT_EQ(copy.Digits(), digits);
        EXPECT_EQ(type.CopyDataConvert(type, datum.Data(), converted.Data(), 0), kNoErr);
        // Two digits are one byte: the first case takes 4 + 20000 * 4 = 80004 bytes.
        EXPECT_EQ(FlatSizeTDR(type, converted.Data(), kThisVersion), int32_t(digits.size() / 2));
        EXPECT_EQ(type.VerifyData(datum.Data(), nullptr), 0);
        ReadInOtherWays(type, digits);
    }
}

TEST(SharedParts, TakeNoTimeForEachVariant)
{
    const AlignedTypes types;
    // There is no JQContext here. The pointer is merely an address that isn't null, and nothing
    // may read through it.
    const auto* const context = reinterpret_cast<const JQContext*>(&types);
    const TDR type = Cluster(GetuB(), ManyOf(TDRBlock(TDWBlock(0, nullptr))));
    const uint8_t value = 7;
    JqVariant first;
    ASSERT_EQ(first.SetContents(&value, type), kNoErr);
    for (int32_t i = 0; i < 2000; i++) {
        JqVariant copy, exchanged;
        ASSERT_EQ(copy.CopyFrom(first, context), kNoErr);
        // The data go from copy to exchanged, while first has to stay whole for the next round.
        ASSERT_EQ(exchanged.SetContents(copy.GetData(), type, kExchangeData), kNoErr);
        ASSERT_EQ(*static_cast<uint8_t*>(exchanged.GetData()), 7);
    }
}

// A record can claim a billion such elements in four bytes.
TEST(SharedParts, ElementsWithoutDataAreNotCounted)
{
    const AlignedTypes types;
    // A block of no texts takes no bytes, although a text would.
    const TDR noTexts = TDRRepeatedBlock(TDWRepeatedBlock(0, TDRString(nullptr, 5), nullptr));
    const TDR mark = TDRInterfaceToData(true);
    for (const TDR& element : {mark, Cluster(noTexts, mark)}) {
        const TDR type = TDRArray(1, element);
        // The count is 1073741823, and no bytes follow it. A loop over the elements, or room for
        // each, would be hopeless.
        TestDatum datum(type, "3FFFFFFF"), copy(type);
        EXPECT_EQ(type.CopyData(datum.Data(), copy.Data(), nullptr, 0), kNoErr);
        EXPECT_EQ(copy.Digits(), "3FFFFFFF");
        EXPECT_EQ(type.VerifyData(datum.Data(), nullptr), 0);
    }
}
