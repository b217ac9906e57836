/*
 * Checks how typed data is packed into 32-bit words and read back. A variant supplies the type and
 * the value, and the packed handle holds a count of words followed by the words, which the tests
 * compare as hex digits. The first test makes round trips over many types. The others cover
 * handles that are too small or claim too much, arrays whose stored sizes differ from the type,
 * and the moves of single fixed-point words.
 */
#include "data/space/BitwiseOps.h"
#include "core/memory/MemoryManager.h"
#include "support/DebugLines.h"
#include "types/core/variants/JqVariant.h"
#include "types/kinds/TestDatum.h"
#include "types/kinds/containers/TDArray.h"
#include "types/kinds/containers/TDCluster.h"
#include "types/kinds/numbers/TDBasicNumeric.h"
#include "types/kinds/numbers/TDBoolean.h"
#include "types/kinds/numbers/TDFixedPoint.h"
#include "types/kinds/refnums/TDSimpleRefnum.h"
#include "types/kinds/texts/TDString.h"

namespace {

TDR FixedPoint(int32_t isSigned, int32_t wordLength, int32_t overflow = 0)
{
    TDWFixedPoint type;
    type.SetEncoding(isSigned, wordLength, wordLength, 0);
    type.SetIncludeOverflowStatus(overflow);
    return TDR(type.CheckIn());
}

TDR FixedArray(int32_t size, const TDR& element)
{
    TDWArray type(1, element);
    // Sets the top bit of the size, so 3 becomes 0x80000003. Arrays declared this way pack without
    // their sizes: the three bytes alone give 00010203.
    EXPECT_EQ(type.SetDimSize(0, size | INT32_MIN), kNoErr);
    return TDR(type.CheckIn());
}

struct Packed {
    ~Packed() { DSDisposeHandle(handle); }
    // The first word is the count, so a count of 2 means 12 bytes to show. The count must be
    // right, as the memory is read without a check.
    std::string Words() const { return handle ? DigitsOf(*handle, 4 + 4 * *reinterpret_cast<uint32_t*>(*handle)) : ""; }
    UHandle handle = nullptr;
};

}  // namespace

TEST(BitwiseOps, PacksWithoutGapsAndUnpacks)
{
    const AlignedTypes types;
    const DebugLines reports;
    const struct {
        TDR type;
        const char *datum, *words;
    } cases[] = {
        {GetuB(), "A5", "00000001" "000000A5"},
        {GetiW(), "1234", "00000001" "00001234"},
        {GetuL(), "DEADBEEF", "00000001" "DEADBEEF"},
        {GetfD(), "3FF0000000000001", "00000002" "3FF00000" "00000001"},
        {GetcS(), "3F80000040000000", "00000002" "3F800000" "40000000"},
        {TDRCluster(TDWCluster(nullptr) << GetBoolTD() << GetuB()), "0105", "00000001" "00000105"},
        {TDRCluster(TDWCluster(nullptr) << GetuL() << GetBoolTD()), "0000000701", "00000002" "00000007" "80000000"},
        {TDRCluster(TDWCluster(nullptr) << GetuB() << GetStringTD() << GetuB()), "01" "00000000" "02", "00000001" "00000102"},
        {TDRCluster(TDWCluster(nullptr) << GetBoolTD() << TDROccurrenceRefnum(nullptr)), "0100000000", "00000002" "80000000" "00000000"},
        {FixedPoint(1, 5), "FFFFFFFFFFFFFFFD", "00000001" "0000001D"},
        {FixedPoint(0, 5), "000000000000001D", "00000001" "0000001D"},
        {FixedArray(3, GetuB()), "00000003" "010203", "00000001" "00010203"},
    };
    // Data of up to 32 bits ends at the lowest bit: a boolean takes one bit, so true and 05 give
    // 0x105. Longer data starts at the highest bit, and the last word is filled with zeros, so a
    // boolean after a full word gives 80000000. The empty string between two bytes takes no bits
    // at all.
    for (const auto& c : cases) {
        TestDatum datum(c.type, c.datum);
        JqVariant value;
        JqVariant *const type = &value, *back = nullptr;
        Packed packed;
        ASSERT_EQ(value.SetContents(datum.Data(), c.type), kNoErr);
        EXPECT_EQ(BitwiseFlattenTDR(0, &type, &packed.handle), kNoErr);
        EXPECT_EQ(packed.Words(), c.words);
        // Reads twice: the first time back is null and the call must make a variant, the second
        // time it finds one there. The test owns the result and deletes it.
        for (int32_t reads = 2; reads; reads--)
            EXPECT_EQ(BitwiseUnflattenTDR(0, &packed.handle, &type, &back), kNoErr) << c.words;
        EXPECT_EQ(JqVariantCompareIgnoringTypedefs(type, back), 0) << c.words;
        delete back;
    }
}

TEST(BitwiseOps, RefusesWhatDoesNotFit)
{
    const AlignedTypes types;
    const DebugLines reports;
    const TDR pair = TDRCluster(TDWCluster(nullptr) << GetuL() << GetuL());
    TestDatum datum(pair, "0000000700000008");
    JqVariant value;
    JqVariant* const type = &value;
    ASSERT_EQ(value.SetContents(datum.Data(), pair), kNoErr);
    Packed packed;
    // Room for the count and one word, while the pair needs two. The call does not enlarge the
    // handle: it fails, but still stores the first word and a count of 1.
    packed.handle = DSNewHClr(8);
    EXPECT_EQ(BitwiseFlattenRTTDR(0, &type, datum.Data(), &packed.handle), kArgErr);
    EXPECT_EQ(packed.Words(), Compact("00000001" "00000007"));
    EXPECT_EQ(BitwiseUnflattenRTTDR(0, &packed.handle, &type, datum.Data()), kArgErr);
    // The count now claims 1000 words in a handle of 8 bytes, and the call must refuse it and not
    // read past the end.
    reinterpret_cast<uint32_t*>(*packed.handle)[0] = 1000;
    EXPECT_EQ(BitwiseUnflattenRTTDR(0, &packed.handle, &type, datum.Data()), kArgErr);
    EXPECT_EQ(BitwiseFlattenTDR(0, nullptr, &packed.handle), kArgErr);
    EXPECT_EQ(BitwiseUnflattenRTTDR(0, nullptr, &type, datum.Data()), kArgErr);

    TestDatum extended(GetfX());
    ASSERT_EQ(value.SetContents(extended.Data(), GetfX()), kNoErr);
    EXPECT_EQ(BitwiseFlattenTDR(0, &type, &packed.handle), kNoErr);
    // An extended number can be packed, but reading it back is refused.
    EXPECT_EQ(BitwiseUnflattenRTTDR(0, &packed.handle, &type, extended.Data()), kArgErr);
}

TEST(BitwiseOps, ReadsArraysOfTheDeclaredSizes)
{
    const AlignedTypes types;
    const DebugLines reports;
    TDWArray sizes(2, GetuB());
    ASSERT_EQ(sizes.SetDimSize(0, 2 | INT32_MIN) | sizes.SetDimSize(1, 3 | INT32_MIN), kNoErr);
    const TDR grid(sizes.CheckIn());
    JqVariant value;
    JqVariant* const type = &value;
    TestDatum datum(grid, "0000000200000003" "010203040506"), turned(grid, "0000000200000003" "000000000000");
    const UHandle array = *static_cast<UHandle*>(turned.Data());
    auto* const stored = reinterpret_cast<int32_t*>(*array);
    // The stored sizes become 3 and 2. That is still six elements, but it differs from the
    // declared 2 and 3, so the read below must report an error.
    std::swap(stored[0], stored[1]);
    ASSERT_EQ(value.SetContents(datum.Data(), grid), kNoErr);
    Packed packed;
    EXPECT_EQ(BitwiseFlattenTDR(0, &type, &packed.handle), kNoErr);
    EXPECT_EQ(packed.Words(), Compact("00000002" "01020304" "05060000"));
    EXPECT_EQ(BitwiseUnflattenRTTDR(0, &packed.handle, &type, turned.Data()), kArgErr);
    // The elements start at byte 8, after the two sizes of 4 bytes each.
    EXPECT_EQ(DigitsOf(*array + 8, 6), "010203040506") << "a failed call must still store the elements";
    ASSERT_EQ(DSSetHandleSize(array, 20), kNoErr);
    // Goes through the handle again, as the resize may have moved the memory that stored points
    // to. The swap restores the declared sizes; 14 of the 20 bytes are needed.
    std::swap(reinterpret_cast<int32_t*>(*array)[0], reinterpret_cast<int32_t*>(*array)[1]);
    EXPECT_EQ(BitwiseUnflattenRTTDR(0, &packed.handle, &type, turned.Data()), kNoErr) << "an array with more memory than needed was refused";
}

TEST(BitwiseOps, MovesFixedPointWords)
{
    uint32_t word = 0;
    int64_t value = -3;
    FXPFlattenToU32(&value, &word);
    EXPECT_EQ(word, 0xFFFFFFFDu);
    word = 0x1D;
    U32UnflattenToUnsignedFXP(&word, &value);
    EXPECT_EQ(value, 29);
    // In 5 bits 0x1D is 11101. Its top bit is the sign, so 29 becomes 29 - 32 = -3. The call also
    // writes the sign-extended value back into word, so a caller can't reuse the packed word
    // afterwards.
    U32UnflattenToSignedFXP(&word, 5, &value);
    EXPECT_EQ(value, -3);
    EXPECT_EQ(word, 0xFFFFFFFDu);
}
