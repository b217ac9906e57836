/*
 * Checks how data are flattened into a text and read back, with a choice of byte order and of
 * whether the outermost sizes are written. The fixture holds a map of types and two helpers that
 * work on hex digits, so most tests are a pair of digits for the datum and digits for the flat
 * text. Further tests feed in texts that are cut off or damaged and let allocations fail. After an
 * error a datum must still be usable, and the rest of the text must not be handed out.
 */
#include "data/space/FlatString.h"
#include "data/DataImports.h"
#include "data/SomeMap.h"
#include "data/space/DataSpaceOps.h"
#include "data/space/FlatBuffer.h"
#include "support/DebugLines.h"
#include "support/FailingMemory.h"
#include "support/Texts.h"
#include "types/kinds/containers/DataCopy.h"
#include "types/kinds/containers/TDArray.h"
#include "types/kinds/containers/TDCluster.h"
#include "types/kinds/numbers/TDBasicNumeric.h"
#include "types/kinds/numbers/TDBoolean.h"
#include "types/kinds/texts/TDString.h"

namespace {
class FlatStringTest : public testing::Test {
protected:
    AlignedTypes m_types;
    // Indexes into m_map, so the names must stay in the order of the types listed there.
    enum { kNumber, kNumbers, kMatrix, kText, kTexts, kBoolean, kNamed, kSample, kComplex };
    SomeMap m_map{GetiL(), TDRArray(1, GetiL()), TDRArray(2, GetiL()), GetStringTD(), TDRArray(1, GetStringTD()), GetBoolTD(),
                  TDRArray(1, TDRCluster(TDWCluster("") << TDWBoolean("on") << TDWString("name"))),
                  TDRCluster(TDWCluster("") << TDWBoolean("on") << TDWInt32("number")), GetcS()};

    const TDR& Type(int32_t index) { return m_map.GetTME(index).GetTD(); }
    // Makes the datum from digits, flattens it and returns the digits of the text. It also
    // requires that the handle is no larger than its text needs.
    std::string Flatten(int32_t index, const char* digits, int32_t sizes, int16_t order = 0)
    {
        TestDatum datum(Type(index), digits);
        LText text;
        EXPECT_EQ(FlattenInLStrDSTM(&text.h, &m_map, index, datum.Data(), kFlatDataVersion, 0, nullptr, sizes, order), kNoErr);
        EXPECT_TRUE(text.IsTight());
        return DigitsOf((*text.h)->str, (*text.h)->cnt);
    }
    MgErr UnFlatten(const char* digits, int32_t index, void* datum, int32_t sizes, void* rest = nullptr, int32_t order = 0, int32_t options = 0)
    {
        // The source is kept in the fixture because the rest may be a view into it. The next call
        // replaces the source, and an older view is invalid from then on.
        m_source = std::make_unique<LText>(BytesOf(digits));
        return UnFlattenFromLStrDSTM(m_source->h, &m_map, index, datum, options, nullptr, sizes, order, rest, m_asView);
    }

    // Selects what the rest is: with 0 a text handle that gets a copy, with 1 an SString that
    // points into the source.
    int32_t m_asView = 0;
    std::unique_ptr<LText> m_source;
};

// With sizes 0 the outermost counts are left out. Order 0 is big-endian, 1 that of the machine and
// 2 little-endian; the case for 1 expects a big-endian machine.
struct FlatCase { const char* name; int32_t index; const char* datum; int32_t sizes; int16_t order; const char* text; };
constexpr char kThree[] = "00000003" "00000001" "00000002" "00000003", kTwoByOne[] = "00000002" "00000001" "0000000A" "0000000B";
}

TEST_F(FlatStringTest, WritesAndReadsBackWithAndWithoutSizes)
{
    // Only the outermost count can be dropped. Texts inside an array keep theirs, or their ends
    // would be lost. Reading works the missing count out from the length: 12 bytes of numbers make
    // 12 / 4 = 3 elements. Flat records have no filler, so the number follows the boolean
    // directly, and the two halves of a complex number are swapped separately.
    const FlatCase cases[] = {
        {"Numbers", kNumbers, kThree, 1, 0, kThree},
        {"NumbersAlone", kNumbers, kThree, 0, 0, "000000010000000200000003"},
        {"LittleEndian", kNumbers, kThree, 1, 2, "03000000010000000200000003000000"},
        {"LittleEndianAlone", kNumbers, kThree, 0, 2, "010000000200000003000000"},
        {"Native", kNumber, "00000102", 1, 1, "00000102"},
        {"Matrix", kMatrix, kTwoByOne, 1, 0, "00000002000000010000000A0000000B"},
        {"Text", kText, "00000002" "4142", 1, 0, "000000024142"},
        {"TextAlone", kText, "00000002" "4142", 0, 2, "4142"},
        {"LongTextsAlone", kTexts, "00000003" "00000006" "414243444546" "00000000" "00000001" "47", 0, 2, "06000000" "414243444546" "00000000" "01000000" "47"},
        {"ClustersAlone", kNamed, "00000002" "01" "00000005" "4142434445" "00" "00000000", 0, 0, "01" "00000005" "4142434445" "00" "00000000"},
        {"EmptyArray", kNumbers, "00000000", 0, 0, ""},
        {"Record", kSample, "01" "00000203", 1, 0, "01" "00000203"},
        {"RecordLittleEndian", kSample, "01" "00000203", 0, 2, "01" "03020000"},
        {"ComplexLittleEndian", kComplex, "3F800000" "40000000", 1, 2, "0000803F" "00000040"},
    };
    for (const FlatCase& c : cases) {
        SCOPED_TRACE(c.name);
        EXPECT_EQ(Flatten(c.index, c.datum, c.sizes, c.order), c.text);
        TestDatum back(Type(c.index));
        EXPECT_EQ(UnFlatten(c.text, c.index, back.Data(), c.sizes, nullptr, c.order), kNoErr);
        EXPECT_EQ(back.Digits(), Compact(c.datum));
    }
}

TEST_F(FlatStringTest, WritesATextOverItself)
{
    LText text("abcdef");
    // Source and target are the same handle. The letters must be saved before the count is written
    // over them. The result has 4 + 6 = 10 bytes.
    EXPECT_EQ(FlattenInLStrCore(&text.h, Type(kText), &text.h, kFlatDataVersion, 0, GetNonSwappingEndianizer()), kNoErr);
    EXPECT_EQ(text.Str(), std::string("\0\0\0\6abcdef", 10));
}

TEST_F(FlatStringTest, GivesAMatrixWithoutSizesOneRow)
{
    // Two rows of one element go in. Without sizes only the two elements remain, and they come
    // back as one row of two.
    EXPECT_EQ(Flatten(kMatrix, kTwoByOne, 0), "0000000A0000000B");
    TestDatum back(Type(kMatrix));
    EXPECT_EQ(UnFlatten("0000000A0000000B", kMatrix, back.Data(), 0), kNoErr);
    EXPECT_EQ(back.Digits(), "00000001000000020000000A0000000B");
}

TEST_F(FlatStringTest, GivesBackWhatRemains)
{
    TestDatum numbers(Type(kNumbers));
    LText rest;
    // Ten bytes hold two numbers of 4 bytes; the last two bytes are too few for a third and become
    // the rest.
    ASSERT_EQ(UnFlatten("00000001000000020102", kNumbers, numbers.Data(), 0, &rest.h), kNoErr);
    EXPECT_EQ(numbers.Digits(), "000000020000000100000002");
    EXPECT_EQ(rest.Str(), "\1\2");
    ASSERT_EQ(UnFlatten("00000001", kNumber, numbers.Data(), 1, &rest.h), kNoErr);
    // The text is used up, so the rest from the former call is replaced by an empty text.
    EXPECT_EQ(rest.Str(), "");

    *static_cast<void**>(numbers.Data()) = nullptr;
    m_asView = 1;
    SString view{};
    ASSERT_EQ(UnFlatten("000000010A", kNumber, numbers.Data(), 1, &view), kNoErr);
    // The view begins behind the 4 bytes that were read, within the source itself.
    EXPECT_EQ(view.text, (*m_source->h)->str + 4);
    EXPECT_EQ(view.length, 1);
    ASSERT_EQ(UnFlatten("00000000", kNumber, numbers.Data(), 1, &view), kNoErr);
    // With nothing left, the view is null instead of pointing at the end of the source.
    EXPECT_EQ(view.text, nullptr);
    EXPECT_EQ(view.stride, 1);
}

TEST_F(FlatStringTest, RefusesTextsThatAreTooShort)
{
    TestDatum text(Type(kText), "000000024142"), number(Type(kNumber));
    LText rest("kept");
    // The count promises 9 letters, but 2 follow. The old text is released and its handle is null
    // afterwards.
    EXPECT_EQ(UnFlatten("00000009" "4142", kText, text.Data(), 1, &rest.h), kFlattenedDataErr);
    EXPECT_FALSE(text.Handle());
    EXPECT_EQ(UnFlatten("000000", kNumber, number.Data(), 1, &rest.h), kFlattenedDataErr);
    EXPECT_EQ(UnFlatten("", kNumber, number.Data(), 1, &rest.h), kFlattenedDataErr);
    // A null source counts as an empty text and is too short in the same way.
    EXPECT_EQ(UnFlattenFromLStrDSTM(nullptr, &m_map, kNumber, number.Data(), 0, nullptr, 1, 0, &rest.h, 0), kFlattenedDataErr);
    // Room for the aligned record in memory, a boolean and a number at byte 4. Flat, it needs 1 +
    // 4 = 5 bytes, and the text below has only 4.
    uint64_t sample = 0;
    EXPECT_EQ(UnFlatten("01" "000002", kSample, &sample, 1, &rest.h), kFlattenedDataErr);
    EXPECT_EQ(rest.Str(), "kept");
    const TDR numbers = TDRArray(1, GetiL());
    // 0x1400 is 5120, so the second text claims 20,480 bytes of numbers and has one byte.
    for (const char* const claim : {"00000003" "01", "00001400" "01"}) {  // the second claim is so large that the reader checks it in advance
        LText tooFew(BytesOf(claim));
        TestDatum read(numbers);
        EXPECT_EQ(UnFlattenFromLStr(tooFew.h, numbers, read.Data(), nullptr, kThisVersion, 1, GetNonSwappingEndianizer()), kFlattenedDataErr);
    }

    LText damaged("abcd");
    // The count in the handle itself is wrong here: 5 for a block with 4 letters, then a negative
    // one. It must be checked against the size of the block before anything is read.
    for (const int32_t length : {5, -1}) {
        (*damaged.h)->cnt = length;
        EXPECT_EQ(UnFlattenFromLStrDSTM(damaged.h, &m_map, kText, text.Data(), 0, nullptr, 0, 0, nullptr, 0), kFlattenedDataErr);
    }
}

// Programs write into arrays of fixed sizes without checking that they have memory.
TEST_F(FlatStringTest, LeavesArraysOfFixedSizesTheirRoom)
{
    TDWArray three(1, GetuB());
    ASSERT_EQ(three.SetDimSize(0, FixedSize(3)), kNoErr);
    const TDR array = three.CheckIn(), record = TDRCluster(TDWCluster(nullptr) << GetStringTD() << array);
    // For the array these digits are count 3 and one of three elements. For the record they are a
    // text that breaks off, so the reader never gets to the array behind it, which must have its
    // memory all the same.
    LText cutOff(BytesOf("00000003" "01"));
    for (const TDR& type : {array, record}) {
        TestDatum datum(type), copy(type);
        EXPECT_EQ(UnFlattenFromLStr(cutOff.h, type, datum.Data(), nullptr, kThisVersion, 1, GetNonSwappingEndianizer()), kFlattenedDataErr);
        EXPECT_EQ(type.CopyData(datum.Data(), copy.Data(), nullptr, 0), kNoErr);
        // The element that was read before the error is gone too: the datum equals a fresh one.
        EXPECT_EQ(datum.Digits(), TestDatum(type).Digits());
    }
}

TEST_F(FlatStringTest, CountsTextsWithoutSizesByAnEmptyOne)
{
    TestDatum texts(Type(kTexts));
    // An empty text still takes the 4 bytes of its count. The 8 bytes therefore make two texts,
    // where dividing by a size of zero letters would give no answer.
    ASSERT_EQ(UnFlatten("00000000" "00000000", kTexts, texts.Data(), 0), kNoErr);
    EXPECT_EQ(texts.Digits(), "000000020000000000000000");
}

TEST_F(FlatStringTest, ReadsBooleansOfOldPrograms)
{
    uint8_t value = 0;
    // The old format has two bytes for a boolean. Here 8000 means true and is stored as 1.
    ASSERT_EQ(UnFlatten("8000", kBoolean, &value, 1, nullptr, 0, kUseOldFlatData), kNoErr);
    EXPECT_EQ(value, 1);
}

TEST_F(FlatStringTest, ReportsAnUnknownByteOrder)
{
    DebugLines lines;
    // An unknown order is no error: the number is written as with order 0, and one line is
    // reported.
    EXPECT_EQ(Flatten(kNumber, "00000102", 1, 5), "00000102");
    EXPECT_EQ(lines.Take(), (std::vector<DebugLine>{{2, "Unknown endian input"}}));
}

TEST_F(FlatStringTest, SaysWhenOnlyTheTypeIsMissing)
{
    struct Types final : ITypeStrings {
        // Fails with 7 only for a number with flags 3, so the two calls below take different
        // paths.
        MgErr GetTypeDescForDiagram(const TDR& type, UHandle*, int32_t flags) override { return type.IsNumeric() && flags == 3 ? 7 : 0; }
    } types;
    Component<ITypeStrings>::Provide(&types);
    const int32_t number = 5;
    UHandle type = nullptr;
    LText text;
    // The own error of the type strings, 7, doesn't come through; 1109 is returned in its place.
    // The data were written nevertheless, so this error doesn't mean that the text is unusable.
    EXPECT_EQ(FlattenInLStrDSTM(&text.h, &m_map, kNumber, &number, kFlatDataVersion, 3, &type, 1, 0), 1109);
    EXPECT_EQ(text.Str(), std::string("\0\0\0\5", 4));
    // The text is optional when only the type is wanted.
    EXPECT_EQ(FlattenInLStrDSTM(nullptr, &m_map, kNumber, &number, kFlatDataVersion, 1, &type, 1, 0), kNoErr);
    Component<ITypeStrings>::Provide(nullptr);
}

TEST_F(FlatStringTest, SurvivesShortMemory)
{
    TestDatum texts(Type(kTexts), "00000002" "0000000141" "0000000142"), numbers(Type(kNumbers));
    LText text, eight("abcdefgh");
    ForEachFailingAllocation([&] {
        // The text handle is carried from one attempt to the next, so a failed attempt must leave
        // it in a state that can be written again. Option 4 leaves out the count of the array, as
        // the expected digits show.
        const MgErr err = FlattenInLStrCore(&text.h, Type(kTexts), texts.Data(), kFlatDataVersion, 4, GetNonSwappingEndianizer());
        EXPECT_TRUE(!err || err == kMemErr) << err;
        return !err;
    });
    EXPECT_EQ(text.Str(), BytesOf("0000000141" "0000000142"));
    ForEachFailingAllocation([&] {
        const MgErr err = UnFlattenFromLStrDSTM(eight.h, &m_map, kNumbers, numbers.Data(), 0, nullptr, 0, 0, nullptr, 0);
        // The array has a handle exactly when the call succeeded; a half-filled one must not
        // remain.
        EXPECT_EQ(!err, numbers.Handle() != nullptr);
        return !err;
    });
    // Eight letters make two numbers of 4 bytes, hence the count 2 in front of them.
    EXPECT_EQ(numbers.Digits(), "000000026162636465666768");
}

TEST_F(FlatStringTest, FillsHandlesWithoutALengthWord)
{
    TestDatum text(Type(kText), "000000024142");
    // Without a handle to fill, a new one is made. The 4 bytes at its start are the count of the
    // text that was flattened; the handle adds none of its own, so its size is the only measure of
    // its length.
    UHandle flat = FlattenInHandle(nullptr, Type(kText), text.Data(), kFlatDataVersion, GetNonSwappingEndianizer());
    EXPECT_EQ(DigitsOf(*flat, DSGetHandleSize(flat)), "000000024142");
    const int32_t number = 7;
    // A handle that is passed in is resized, from 6 bytes to 4, and returned. The test owns it and
    // disposes of it once.
    EXPECT_EQ(FlattenInHandle(flat, Type(kNumber), &number, kFlatDataVersion, GetNonSwappingEndianizer()), flat);
    EXPECT_EQ(DigitsOf(*flat, DSGetHandleSize(flat)), "00000007");
    DSDisposeHandle(flat);
}
