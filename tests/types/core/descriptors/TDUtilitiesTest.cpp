/*
 * Checks helper functions that work on types and their data: packing booleans into words, sizes of
 * flat data, comparison of types and of floating-point numbers, hashes of names, and default
 * types. Most tests run a function on a small table of cases or on types built on the spot. Calls
 * with bad arguments are checked by their result and by the debug lines they leave, which
 * DebugLines collects from the moment it is created.
 */
#include "types/core/descriptors/TDUtilities.h"
#include "support/DebugLines.h"
#include "types/core/StartedTypes.h"
#include "types/core/TDHooks.h"
#include "types/core/descriptors/TDTypeFactory.h"
#include "types/core/descriptors/TestKinds.h"
#include "types/kinds/numbers/TDBasicNumeric.h"
#include "types/kinds/numbers/TDBoolean.h"
#include "types/kinds/containers/TDCluster.h"
#include "types/kinds/numbers/TDFixedPoint.h"
#include "types/kinds/texts/TDString.h"
#include <gtest/gtest.h>
#include <limits>

TEST(ConvertBoolArrayElts, StartsEachRowInItsOwnWord)
{
    // The first element of a row goes to the highest bit of a word, and unused low bits are zero.
    // With a row length of 10, the row 1000000001 becomes 0x8040 and the next row starts a new
    // word. A row of 17 takes two words, the second of which holds a single bit.
    const struct {
        std::string bits;  // the contents of the words, row by row
        int32_t rowLength;
        std::vector<uint16_t> words;
    } cases[] = {
        {"", 0, {}},
        {"101", 3, {0xA000}},
        {"10000000011111111110", 10, {0x8040, 0xFF80}},
        {"1000000000000001" "1", 16, {0x8001, 0x8000}},
        {"1000000000000001" "1" "0000000000000000" "1", 17, {0x8001, 0x8000, 0x0000, 0x8000}},
    };
    for (const auto& c : cases) {
        std::vector<uint8_t> bytes;
        // True is stored as 0x80 here, so a conversion that looks only at the lowest bit of a byte
        // would fail.
        for (char bit : c.bits)
            bytes.push_back(bit == '1' ? 0x80 : 0);
        // The words start with a pattern, which shows that the unused bits are really cleared and
        // not just left alone.
        std::vector<uint16_t> words(c.words.size(), 0x5555);
        const int32_t count = bytes.size();
        ASSERT_EQ(ConvertBoolArrayElts(words.data(), bytes.data(), count, c.rowLength, kTCBooleanU16), kNoErr);
        EXPECT_EQ(words, c.words);
        // The type code names the form to convert to, so this call goes back from words to bytes.
        // It overwrites the 0x80 values with plain 0 and 1.
        ASSERT_EQ(ConvertBoolArrayElts(words.data(), bytes.data(), count, c.rowLength, kTCBoolean), kNoErr);
        for (int32_t i = 0; i < count; i++)
            EXPECT_EQ(bytes[i], c.bits[i] - '0') << i;
    }
}

TEST(ConvertBoolArrayElts, RefusesOtherTypes)
{
    DebugLines lines;
    EXPECT_EQ(ConvertBoolArrayElts(nullptr, nullptr, 1, 1, TDTypeCode(0x22)), kArgErr);
    EXPECT_EQ(lines.Take(), (std::vector<DebugLine>{{kDWarn, "ConvertBoolArrayElts bad type=0x00000022"}}));
    // A row length of 0 is an error as soon as there are elements. The first case above shows that
    // it is accepted for none.
    EXPECT_EQ(ConvertBoolArrayElts(nullptr, nullptr, 1, 0, kTCBoolean), kArgErr);
}

TEST(MutateBoolean, LeavesSharedOnesAlone)
{
    DebugLines lines;
    TDImpPtr shared = GetBoolTD().GetTDImpPtr();
    EXPECT_EQ(MutateBooleanTDImpPtr(&shared, 1), 0);
    EXPECT_EQ(shared, GetBoolTD().GetTDImpPtr());
    EXPECT_EQ(lines.Take(), (std::vector<DebugLine>{{kDWarn, "What are you doing?  This TDImpPtr is readonly!"}}));
}

static TDWCluster Cluster(std::initializer_list<TDR> elements)
{
    TDWCluster cluster("");
    for (const TDR& element : elements)
        cluster << element;
    return cluster;
}

TEST(FlatData, NeedsNumbersWithoutGaps)
{
    const StartedTypes types;
    // The expected sizes depend on this alignment: an 8-byte number must start at a multiple of 8.
    SetDSAlignment(8);
    const auto size = [](const TDWCluster& cluster) { return FlatClusterDataSize(cluster.GetTDImpPtr().Get()); };
    const TDWCluster pair = Cluster({GetiL(), GetuL()});
    EXPECT_EQ(size(pair), 8);
    EXPECT_EQ(size(Cluster({pair.View(), GetfD()})), 16);
    // The 4-byte number leaves a gap of 4 bytes before the 8-byte one. A size of 0 means that the
    // cluster isn't flat.
    EXPECT_EQ(size(Cluster({GetiL(), GetfD()})), 0);
    EXPECT_EQ(size(Cluster({GetiL(), GetStringTD()})), 0);
    EXPECT_TRUE(IsFlatNumericTD(pair.GetTDImpPtr().Get()));
    for (const TDR* td : {&GetfX(), &GetcX(), &GetFixedPointTD(), &GetClust0TD(), &GetStringTD()})
        EXPECT_FALSE(IsFlatNumericTD(td->GetTDImpPtr().Get())) << td->GetTypeCode();
}

TEST(FlatData, StridedBlockVisitsEveryElement)
{
    class OwnSize : public TestLeaf {  // each datum has a size of its own
    public:
        OwnSize() : TestLeaf(kTCString) {}
        int32_t FlatDataSize(JQDataWriter*, const void* datum) const override { return *static_cast<const uint8_t*>(datum); }
    };
    // The bytes with 90 lie between the elements. Each element is a different power of two, so the
    // sum tells which ones were visited.
    const uint8_t data[] = {1, 90, 2, 90, 4, 90, 90, 90, 8, 90, 16, 90, 32};
    // Each pair is a count and a stride in bytes, outermost dimension first. The offsets are 0, 2,
    // 4, 8, 10 and 12, which add up to 1 + 2 + 4 + 8 + 16 + 32 = 63.
    const StridedDimension block[] = {{2, 8}, {3, 2}};
    const OwnSize element;
    EXPECT_EQ(FlatDataSizeOfStridedBlock(nullptr, &element, data, 2, block), 63);
    // Without dimensions the block is the single element at the given address.
    EXPECT_EQ(FlatDataSizeOfStridedBlock(nullptr, &element, data + 4, 0, block), 4);
}

TEST(CmpTDThroughSingleClusters, LooksIntoClustersOfOne)
{
    const TDR one = TDWInt32().CheckIn();
    // The number is wrapped twice, so the comparison has to unwrap more than one level. A cluster
    // of two is never unwrapped.
    const TDR wrapped = Cluster({Cluster({one}).View()}).View(), two = Cluster({one, one}).View();
    EXPECT_EQ(one.CmpTDThroughSingleClusters(wrapped), 0u);
    EXPECT_EQ(wrapped.CmpTDThroughSingleClusters(one), 0u);
    EXPECT_EQ(one.CmpTDThroughSingleClusters(two), 0x100u);
    EXPECT_EQ(one.CmpTDThroughSingleClusters(TDR()), 0x100u);
}

TEST(CompareFloatData, PutsNotANumberLast)
{
    constexpr double kNotANumber = std::numeric_limits<double>::quiet_NaN(), kInf = std::numeric_limits<double>::infinity();
    // An ordinary difference gives 1 or -1. Not-a-number against a finite number gives 3 or -3,
    // but only 1 against infinity, and two of them count as equal.
    const struct {
        double a, b;
        int32_t expected;
    } cases[] = {
        {kNotANumber, 5, 3}, {5, kNotANumber, -3}, {kNotANumber, kNotANumber, 0}, {-kInf, 1, -1},
        {kInf, kInf, 0}, {kNotANumber, kInf, 1}, {2, 1.5, 1}, {0.0, -0.0, 0},
    };
    for (const auto& c : cases) {
        // All values of the table fit a float exactly, so narrowing them doesn't change the
        // expected results.
        const float a = c.a, b = c.b;
        EXPECT_EQ(CompareFloatData(&c.a, &c.b, kTCFloat64), c.expected);
        EXPECT_EQ(CompareFloatData(&c.a, &c.b, kTCUnitFloatExt), c.expected);
        EXPECT_EQ(CompareFloatData(&a, &b, kTCFloat32), c.expected);
    }
}

TEST(TDHash, RotatesEachCharacterIn)
{
    // Each step adds a character and rotates the sum left by the character's position, counted
    // from 1. For "abc": 0x61 becomes 0xC2, then 0xC2 + 0x62 = 0x124 becomes 0x490, then 0x490 +
    // 0x63 = 0x4F3 becomes 0x2798.
    EXPECT_EQ(TDHashCStr("abc"), 0x2798u);
    EXPECT_EQ(TDHashPStr(reinterpret_cast<ConstPStr>("\3abcd")), 0x2798u);
    // A Pascal string ends at its length byte or at a zero byte, whichever comes first.
    EXPECT_EQ(TDHashPStr(reinterpret_cast<ConstPStr>("\5abc\0d")), 0x2798u);
    EXPECT_EQ(TDHashStdString("abc"), 0x2798u);
    // Characters count as unsigned: 0xE9 rotated by 1 is 0x1D2. A negative char would give another
    // hash.
    EXPECT_EQ(TDHashCStr("\xE9"), 0x1D2u);
    EXPECT_EQ(TDHashCStr(std::string(33, 'a').c_str()), RotateLeft32(TDHashCStr(std::string(32, 'a').c_str()) + 'a', 33));
    EXPECT_EQ(TDHashCStr(nullptr) + TDHashCStr("") + TDHashPStr(nullptr), 0u);
}

TEST(MakeDefault, RefusesCodesWithoutOne)
{
    DebugLines lines;
    EXPECT_FALSE(MakeDefault(kTCBooleanU16));
    // The message for this code shows 0x100, not the 0x110 that was passed.
    EXPECT_FALSE(MakeDefault(TDTypeCode(0x110)));
    EXPECT_EQ(lines.Take(), (std::vector<DebugLine>{{kDWarn, "MakeDefault for type 0x00000020 not supported yet"},
                                                    {kDWarn, "MakeDefault for type 0x00000100 not supported yet"}}));
}
