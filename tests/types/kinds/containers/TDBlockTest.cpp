/*
 * Exercises five kinds of block type: plain, aligned, type, void and repeated. The tests follow a
 * type through flattening, reading back, comparing, copying and measuring, often as a table of
 * cases run by one loop. Guard values behind a destination show when a copy writes too far. Each
 * test first creates an AlignedTypes that lives until the test ends, and the expected sizes are
 * those that hold under it. Repeated blocks get tests of their own, because their elements may
 * need conversion, may own handles, and may be too many for a 32-bit size.
 */
#include "types/kinds/containers/TDBlock.h"
#include "support/DebugLines.h"
#include "types/core/ITargetPlatformAlignment.h"
#include "types/core/descriptors/TDCompare.h"
#include "types/core/saved/TDFlatten.h"
#include "types/kinds/containers/TDArray.h"
#include "types/kinds/numbers/TDBasicNumeric.h"
#include "types/kinds/numbers/TDBoolean.h"
#include "types/kinds/containers/TDCluster.h"
#include "types/kinds/texts/TDString.h"
#include "types/kinds/TestDatum.h"
#include "types/kinds/VisitedKind.h"

namespace {
// Accepts a count of 0, an empty element or a count too large for memory; such a type still exists
// but reports a data size of 0.
TDR Repeated(uint32_t count, const TDR& element) { return TDRRepeatedBlock(TDWRepeatedBlock(count, element, nullptr)); }
TDR ByteAndLong() { return TDRCluster(TDWCluster(nullptr) << GetiB() << GetiL()); }

// Lets a test choose the largest alignment and the cluster rules, the two values that the
// placement test varies. The remaining answers are constants.
struct Target : ITargetPlatformAlignment {
    Target(int32_t alignment, int32_t rules) : largest(alignment), rules(rules) {}
    int32_t GetCacheAlignment() const override { return 8; }
    int32_t GetAlignment() const override { return largest; }
    int32_t GetCurrentSpecialClusterRules() const override { return rules; }
    int32_t GetPtrSize() const override { return 4; }
    QuadChar GetCodeID() const override { return 0; }
    int32_t GetNumSize(TDTypeCode) const override { return 0; }
    int32_t largest, rules;
};
}  // namespace

TEST(TDBlock, KindsAreSavedSharedAndVisited)
{
    const AlignedTypes types;
    // Size and alignment come from different places: the type block takes both from its 8-byte
    // element, the void block ignores its element and has size 0, and the repeated block
    // multiplies, 3 * 8 = 24, while keeping the element's alignment of 8.
    const struct {
        const char* kind;
        TDR td;
        const char* list;
        int32_t size, alignment;
    } cases[] = {
        {"Block", TDRBlock(TDWBlock(7, nullptr)), "00000001 0008 0060 00000007 0001 0000", 7, 1},
        {"AlignedBlock", TDRAlignedBlock(516, 4), "00000001 000A 0063 00000204 0004 0001 0000", 516, 4},
        {"TypeBlock", TDRTypeBlock(TDWTypeBlock(GetiQ(), nullptr)), "00000002 0005 0004 00 0006 0061 0000 0001 0001", 8, 8},
        {"VoidBlock", TDRVoidBlock(TDWVoidBlock(GetiQ(), nullptr)), "00000002 0005 0004 00 0006 0062 0000 0001 0001", 0, 1},
        {"RepeatedBlock", Repeated(3, GetfD()), "00000002 0005 000A 00 000A 0064 00000003 0000 0001 0001", 24, 8},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.kind);
        JQDataOptions options(kThisVersion);
        FlatHandle flat;
        ASSERT_EQ(FlattenSingleTD(&options, c.td, &flat.h, nullptr), kNoErr);
        EXPECT_EQ(flat.Digits(), Compact(c.list));
        TDR read;
        ASSERT_EQ(UnFlattenOneType(options, flat.h, &read, nullptr), kNoErr);
        EXPECT_EQ(read, c.td);
        // Checking out gives a writable form, and checking it in unchanged must lead back to an
        // equal type.
        EXPECT_EQ(c.td.CloneOrCheckOut().CheckIn(), c.td);
        EXPECT_EQ(VisitedKind::Of(c.td), c.kind);
        EXPECT_EQ(VisitedKind::Of(c.td.CloneOrCheckOut()), c.kind + std::string(" writable"));
        EXPECT_EQ(c.td.DataSize(), c.size);
        EXPECT_EQ(c.td.GetTDImpPtr()->GetAlignment(nullptr), c.alignment);
    }
    // Both loops run over the same array, so equal addresses mean the same case. Each other pair
    // must differ in type, even where size and alignment agree, as for nothing but the kind.
    for (const auto& a : cases)
        for (const auto& b : cases)
            EXPECT_EQ(a.td.CmpTD(b.td, 0), &a == &b ? 0u : kDiffType) << a.kind << " " << b.kind;
}

TEST(TDBlock, SettersMakeAnotherType)
{
    const AlignedTypes types;
    TDWAlignedBlock aligned(GetAlignedBlockTD().CloneOrCheckOut());
    EXPECT_EQ(aligned.SetSize(12), kNoErr);
    // Just the low 16 bits of the alignment are kept: 0x10004 becomes 4, as the comparison below
    // expects.
    EXPECT_EQ(aligned.SetAlignment(0x10004), kNoErr);
    EXPECT_EQ(TDR(aligned), TDRAlignedBlock(12, 4));
    TDWRepeatedBlock row(GetRepeatedBlockTD().CloneOrCheckOut());
    EXPECT_EQ(row.SetRepeatCount(5), kNoErr);
    EXPECT_EQ(row.SetEltTD(GetuB()), kNoErr);
    EXPECT_EQ(TDR(row), Repeated(5, GetuB()));
    EXPECT_EQ(TDRRepeatedBlock(TDR(row)).GetRepeatCount(), 5u);

    // An empty descriptor has nothing to change, so setters fail with an error, and the size reads
    // as -1 to set it apart from a real size of 0.
    EXPECT_EQ(TDWBlock().SetSize(1), kFailureErr);
    EXPECT_EQ(TDWAlignedBlock().SetAlignment(1), kFailureErr);
    EXPECT_EQ(TDWRepeatedBlock().SetRepeatCount(1), kFailureErr);
    EXPECT_EQ(TDRBlock().GetSize(), -1);
    // Converting to the wrong kind of block gives an empty descriptor instead of a misread one.
    EXPECT_FALSE(TDRBlock(GetAlignedBlockTD()));
}

TEST(TDBlock, CopiesOnlyToItsLike)
{
    const AlignedTypes types;
    // Both types take 8 bytes (2 * 4 and 8), so a refusal between them is due to the kind and not
    // to the size.
    const TDR two = Repeated(2, GetiL()), block = TDRBlock(TDWBlock(8, nullptr));
    const struct {
        TDR from, to;
        const char* report;  // empty if the data are copied
    } cases[] = {
        {block, block, ""},
        {block, TDRAlignedBlock(8, 1), "CopyDataConvert tcDst=0x00000063, tcSrc=0x00000060"},
        {block, TDRBlock(TDWBlock(9, nullptr)), "CopyDataConvert sz=9, szSrc=8"},
        {TDRTypeBlock(TDWTypeBlock(GetiQ(), nullptr)), TDRTypeBlock(TDWTypeBlock(GetiQ(), "x")), ""},
        {TDRTypeBlock(TDWTypeBlock(GetiQ(), nullptr)), two, "CopyDataConvert block reallooc? tcDst=0x00000064, tcSrc=0x00000061"},
        {two, two, ""},
        {two, block, "CopyDataConvert:  destination is not a repeated block!"},
        {two, Repeated(3, GetiL()), "CopyDataConvert elts=3, eltsSrc=2"},
    };
    for (const auto& c : cases) {
        DebugLines lines;
        const uint64_t from = 0x0102030405060708;
        uint64_t to[2] = {9, 9};
        // An empty report marks a case that must succeed. The labelled type block is among these,
        // so a label doesn't hinder copying.
        const bool copied = !*c.report;
        EXPECT_EQ(c.from.CopyDataConvert(c.to, &from, to, 0), copied ? kNoErr : kArgErr) << c.report;
        // A refused copy must leave the destination at 9. The second word lies behind the 8 bytes
        // of a datum and stays 9 in either case.
        EXPECT_EQ(to[0], copied ? from : 9);
        EXPECT_EQ(to[1], 9u);
        const std::vector<DebugLine> seen = lines.Take();
        EXPECT_EQ(seen, copied ? std::vector<DebugLine>() : std::vector<DebugLine>({{kDWarn, c.report}}));
    }
    // Another repeat count is a difference in the fields, not in the type, although data can't be
    // copied between the two.
    EXPECT_EQ(two.CmpTD(Repeated(3, GetiL()), 0), kDiffFields);
}

TEST(TDRepeatedBlock, ConvertsItsElements)
{
    const AlignedTypes types;
    const int8_t from[3] = {-1, 2, 3};
    int32_t to[4] = {9, 9, 9, 9};
    // The elements grow from 1 to 4 bytes, so they are converted one by one and -1 keeps its sign.
    // The fourth number lies past the block and must remain 9.
    EXPECT_EQ(Repeated(3, GetiB()).CopyDataConvert(Repeated(3, GetiL()), from, to, 0), kNoErr);
    EXPECT_EQ(std::vector(to, to + 4), (std::vector{-1, 2, 3, 9}));

    const uint8_t flags[2] = {0, 1};
    uint16_t old[3] = {9, 9, 9};
    // With this flag, a one-byte true is written as the 16-bit value 0x8000, so the destination
    // needs two bytes for each element.
    EXPECT_EQ(Repeated(2, GetBoolTD()).CopyData(flags, old, nullptr, kCopyToBooleanU16), kNoErr);
    EXPECT_EQ(std::vector(old, old + 3), (std::vector<uint16_t>{0, 0x8000, 9}));
}

TEST(TDRepeatedBlock, KeepsTheHandlesOfItsElements)
{
    const AlignedTypes types;
    const TDR td = Repeated(3, TDRCluster(TDWCluster(nullptr) << GetiB() << GetStringTD()));
    // Each element flattens to a byte, a 4-byte length and its text: 7 + 5 + 6 = 18 bytes, the
    // size expected below.
    const char* const kFlat = "01 00000002 4142  02 00000000  03 00000001 43";
    TestDatum datum(td, kFlat), copy(td);
    EXPECT_EQ(datum.Digits(), Compact(kFlat));
    JQDataWriter writer(nullptr, kThisVersion, GetNonSwappingEndianizer());
    EXPECT_EQ(td.FlatDataSize(&writer, datum.Data()), 18);
    EXPECT_FALSE(td.IsFlatDataFixedSize());
    EXPECT_TRUE(td.DataShapeOne());

    // The copy is made before the source is deflated. It must keep its texts afterwards, which
    // proves that each element got a handle of its own.
    ASSERT_EQ(td.CopyData(datum.Data(), copy.Data(), nullptr, 0), kNoErr);
    EXPECT_GT(td.DeflateDatum(datum.Data(), true), 0);
    // Deflating empties the texts but leaves the numbers 1, 2 and 3, whereas the reset below also
    // clears the numbers.
    EXPECT_EQ(datum.Digits(), Compact("01 00000000 02 00000000 03 00000000"));
    EXPECT_EQ(copy.Digits(), Compact(kFlat));
    EXPECT_EQ(td.VerifyData(copy.Data(), nullptr), 0);
    EXPECT_EQ(td.ResetToDefaultData(copy.Data()), kNoErr);
    EXPECT_EQ(copy.Digits(), Compact("00 00000000 00 00000000 00 00000000"));
}

TEST(TDRepeatedBlock, KnowsItsPlaceOnEveryTarget)
{
    const AlignedTypes types;
    const TDR td = Repeated(3, ByteAndLong());
    Target packed(1, 0), special(8, 1), plain(8, 0);
    EXPECT_EQ(td.GetTDImpPtr()->GetAlignment(&packed), 1);
    // The widest field needs 4 bytes, so the 8 comes from the special cluster rules and the
    // largest alignment of this target.
    EXPECT_EQ(td.GetTDImpPtr()->GetAlignment(&special), 8);
    EXPECT_EQ(td.DataSize(), 24);
    const TDR like = TDRTypeBlock(TDWTypeBlock(ByteAndLong(), nullptr));
    for (Target* target : {&packed, &special, &plain}) {
        EXPECT_EQ(like.DataSize(target), ByteAndLong().DataSize(target));
        EXPECT_EQ(like.GetTDImpPtr()->GetAlignment(target), ByteAndLong().GetTDImpPtr()->GetAlignment(target));
    }
}

TEST(TDRepeatedBlock, WithoutElementsHasNoData)
{
    const AlignedTypes types;
    // The last count would need 0x40000001 * 4 = 0x100000004 bytes, which cut to 32 bits would
    // look like a harmless 4. It must count as no data instead.
    for (const TDR& td : {GetRepeatedBlockTD(), Repeated(0, GetStringTD()), Repeated(4, TDR()), Repeated(5, GetVoidBlockTD()),
                          Repeated(0x40000001, GetiL())}) {  // there isn't enough memory for so many
        uint8_t datum = 9, copy = 8;
        EXPECT_EQ(td.DataSize(), 0);
        EXPECT_EQ(td.InflateDefData(&datum, kForNewDatum, kClearsFirst), kNoErr);
        EXPECT_EQ(td.CopyData(&datum, &copy, nullptr, 0), kNoErr);
        EXPECT_EQ(FlatData(td, &datum, 1), "");
        // Nothing is taken from the input or stored, yet this is a success. The values 9 and 8
        // show that no call touched the memory.
        EXPECT_EQ(ReadFlatData(td, "01", &datum, 1), kNoErr);
        EXPECT_EQ(td.DeflateDatum(&datum, 1), 0);
        EXPECT_EQ(datum, 9);
        EXPECT_EQ(copy, 8);
    }
    EXPECT_TRUE(Repeated(0, GetStringTD()).IsFlatDataFixedSize());
    EXPECT_FALSE(Repeated(0, GetStringTD()).DataShapeOne());
}

TEST(TDRepeatedBlock, IsNotReadWhenTooLarge)
{
    const AlignedTypes types;
    DebugLines lines;
    TDR td;
    const FlatHandle flat("00000002 0005 0003 00 000A 0064 40000001 0000 0001 0001");
    // Unlike a repeated block built in memory, which merely reports size 0, one read from a record
    // with such a count is refused, and the result stays empty.
    EXPECT_EQ(UnFlattenOneType(JQDataOptions(kThisVersion), flat.h, &td, nullptr), kMemErr);
    EXPECT_FALSE(td);
}
