#include "data/flat/FlatCInterface.h"
#include "support/DebugLines.h"
#include "types/kinds/TestDatum.h"
#include "types/core/saved/FlatBytes.h"
#include "types/core/variants/JqVariantInterface.h"
#include "core/memory/MemoryManager.h"
#include "types/flat/FlatReader.h"

namespace {
// A flattened type in the form in which external code holds it.
struct Type {
    explicit Type(const char* digits) : bytes(BytesOf(digits)), words(reinterpret_cast<int16_t*>(bytes.data())) {}
    operator int16_t**() { return &words; }
    std::string bytes;
    int16_t* words;
};

struct FlatCInterface : testing::Test {
    AlignedTypes types;
    DebugLines lines;
    Type number{"0004 0003"}, string{"0008 0030 FFFFFFFF"}, unknown{"0004 0065"};
    Type pair{"0012 0050 0002 0008 0030 FFFFFFFF 0004 0003"};  // a string and a number
};
}  // namespace

TEST_F(FlatCInterface, AnswersForTypesItCannotReadAsForNone)
{
    EXPECT_EQ(AlignDatum(number.words, 5), 8);
    EXPECT_EQ(AlignDatum(unknown.words, 5), 5);
    EXPECT_EQ(DataSize(pair), 8);
    EXPECT_EQ(DataSize(unknown), 0);
    EXPECT_EQ(CompareTD(unknown, unknown), 0);
    EXPECT_EQ(CompareTD(number, unknown), 256);
    EXPECT_NE(CompareTD(number, string), 0);
    int32_t datum = 7;
    EXPECT_EQ(CopyData(number, nullptr, &datum), kArgErr);
    EXPECT_EQ(CopyData(unknown, &datum, &datum), kFailureErr);
    EXPECT_EQ(ResetToDefaultData(unknown, &datum), kFailureErr);
    EXPECT_EQ(ResetToDefaultData(number, &datum), kNoErr);
    EXPECT_EQ(datum, 0);
}

TEST_F(FlatCInterface, TakesAClusterOfOneElementForIt)
{
    Type nested("001A 00F1 00000000 0154 0010 0050 0001 000A 0050 0001 0004 0003"), one("000A 0050 0001 0004 0003");
    EXPECT_EQ(CompareTDForCopy(nested, number), 0);
    EXPECT_EQ(CompareTDForCopy(number, one), 0);
    EXPECT_NE(CompareTDForCopy(pair, number), 0);
    EXPECT_EQ(NthTDPtr(pair.words, 1), pair.words + 7);
}

TEST_F(FlatCInterface, CopiesFlattensAndReleasesData)
{
    struct {
        UHandle text;
        int32_t number;
    } source = {DSNewHandle(6), 7}, copy = {};
    MoveBlock("\0\0\0\2ab", *source.text, 6);
    ASSERT_EQ(CopyData(pair, &source, &copy), kNoErr);
    EXPECT_NE(copy.text, source.text);
    uint8_t flat[10];
    EXPECT_EQ(FlatSize(pair, &copy), 10);
    EXPECT_EQ(FlattenData(flat, pair, &copy), flat + 10);
    EXPECT_EQ(DigitsOf(flat, 10), "00000002616200000007");
    DeflateData(pair, &source, &source + 1);
    EXPECT_EQ(source.text, nullptr);
    DeflateSubData_Old(pair, 6, &copy.text, &copy.text + 1);
    DeflateData(pair, &copy, &copy + 1);
}

TEST_F(FlatCInterface, SizesArrays)
{
    Type array("000E 0040 0001 FFFFFFFF 0004 0003");
    UHandle numbers = nullptr, copy = nullptr;
    ASSERT_EQ(SetArraySzAndInflateNewElt(array, 10, 1, &numbers, 3), kNoErr);
    reinterpret_cast<int32_t*>(*numbers)[0] = 3;
    EXPECT_EQ(SetArraySize(array, 10, 1, &numbers, -1), kArgErr);
    EXPECT_EQ(VectorResize(number, &copy, numbers), kNoErr);
    EXPECT_EQ(DSGetHandleSize(copy), 16u);
    EXPECT_EQ(VectorResize(number, &copy, nullptr), kNoErr);
    EXPECT_EQ(*reinterpret_cast<int32_t*>(*copy), 0);
    EXPECT_EQ(DSDisposeHandle(numbers), kNoErr);
    EXPECT_EQ(DSDisposeHandle(copy), kNoErr);
}

TEST_F(FlatCInterface, SizesAnElementOfAClusterButNeverTakesItsHandle)
{
    Type fields("0020 0050 0003 0008 0030 FFFFFFFF 0004 0003 000E 0040 0001 FFFFFFFF 0004 0003");
    FlatHandle text("0000000A 30313233343536373839"), numbers("00000001 00000007");
    EXPECT_EQ(CINSetArraySize(text.h, fields.words, 0, 3), kNoErr);
    EXPECT_EQ(text.Digits(), "0000000A303132");
    EXPECT_EQ(CINSetArraySize(numbers.h, fields.words, 2, 2), kNoErr);
    EXPECT_EQ(DSGetHandleSize(numbers.h), 12u);
    EXPECT_EQ(CINSetArraySize(numbers.h, fields.words, 2, 0), kNoErr);
    EXPECT_EQ(DSGetHandleSize(numbers.h), 4u);
    EXPECT_EQ(CINSetArraySize(nullptr, fields.words, 2, 2), kArgErr);
    EXPECT_EQ(CINSetArraySize(numbers.h, fields.words, 2, -2), kArgErr);
    EXPECT_EQ(lines.Take(), std::vector<DebugLine>());
    EXPECT_EQ(CINSetArraySize(text.h, fields.words, 3, 1), kArgErr);
    EXPECT_EQ(CINSetArraySize(text.h, fields.words, 1, 1), kArgErr);
    const std::vector<DebugLine> reports = lines.Take();
    ASSERT_EQ(reports.size(), 2u);
    EXPECT_NE(reports[0].text.find("CINSetArraySize: elmtNum 3 out of range 0 <= elmtNum < 3"), std::string::npos);
    EXPECT_NE(reports[1].text.find("CINSetArraySize: non-array detected, type=0x0003"), std::string::npos);
}

TEST_F(FlatCInterface, GivesTheTypeOfAVariant)
{
    JqVariant* variant = nullptr;
    EXPECT_EQ(JqVariantAllocateIfNeeded(&variant), kNoErr);
    int16_t* type = GetTypeFromJqVariant(variant);
    EXPECT_EQ(DigitsOf(type, 4), "00040000");
    DSDisposePtr(type);
    EXPECT_EQ(JqVariantSetI32(variant, 5), kNoErr);
    type = GetTypeFromJqVariant(variant);
    EXPECT_EQ(DigitsOf(type, 4), "00040003");
    DSDisposePtr(type);
    EXPECT_EQ(JqVariantDestroy(variant), kNoErr);
    EXPECT_EQ(GetTypeFromJqVariant(nullptr), nullptr);
}

// Types are remembered between calls. Types that differ in a single word, at any place, must not be taken for each other.
TEST_F(FlatCInterface, TellsKnownTypesFromSimilarOnes)
{
    for (const int32_t round : {1, 2})
        for (size_t place = 0; place < 9; place++)
            for (const char code : {1, 2, 3, 4}) {
                Type cluster("002A 0050 0009 0004 0003 0004 0003 0004 0003 0004 0003 0004 0003 0004 0003 0004 0003 0004 0003 0004 0003");
                cluster.bytes[9 + 4 * place] = code;
                const TDR asRead = TDIterReadWrite::UnflattenTD(cluster.words, nullptr, gJQAPIVersion);
                EXPECT_EQ(DataSize(cluster), asRead.DataSize()) << "round " << round << ", place " << place << ", code " << int32_t(code);
            }
}

// Once a context is closed, its address may belong to another context, or to none. So types with a context aren't remembered.
TEST_F(FlatCInterface, ForgetsTypesOfContexts)
{
    static int32_t lookUps;
    lookUps = 0;
    SetContextFromCookieProc([](uint32_t) { return lookUps++, static_cast<const JQContext*>(nullptr); });
    Type instance{"000E 0070 001E 0000 00000007 0163"};
    for (const int32_t asked : {1, 2}) {
        EXPECT_EQ(DataSize(instance), 4);
        EXPECT_EQ(lookUps, asked);
    }
    SetContextFromCookieProc(nullptr);
}
