/*
 * Converts data to flex packets and back and compares both directions with fixed bytes. A table
 * covers single types: Packet flattens a datum, and reading the packet must restore both datum and
 * type. The variant tests instead send whole variants through Travel, including nested ones, null
 * ones and attributes. The last tests feed the code types that have no packet form and randomly
 * damaged packets, which may fail but mustn't crash.
 */
#include "types/core/variants/FlexData.h"
#include "core/memory/MemoryManager.h"
#include "files/paths/PathFunctions.h"
#include "support/DebugLines.h"
#include "support/Sequences.h"
#include "types/core/variants/JqVariantInterface.h"
#include "types/kinds/TestDatum.h"
#include "types/kinds/containers/ArrayData.h"
#include "types/kinds/containers/TDCluster.h"
#include "types/kinds/measurement/TDMeasureData.h"
#include "types/kinds/numbers/TDBasicNumeric.h"
#include "types/kinds/numbers/TDBoolean.h"
#include "types/kinds/numbers/TDFixedPoint.h"
#include "types/kinds/numbers/TDVoid.h"
#include "types/kinds/refnums/TDSimpleRefnum.h"
#include "types/kinds/texts/TDPath.h"
#include "types/kinds/texts/TDString.h"
#include <random>

static std::string Hex(const void* bytes, size_t size)
{
    std::string text;
    // Two digits and the terminating zero.
    char digits[3];
    for (size_t i = 0; i < size; i++)
        text += (std::snprintf(digits, sizeof digits, "%02X", static_cast<const uint8_t*>(bytes)[i]), digits);
    return text;
}

// An error comes back as text such as "error 42", so that a test can compare packets and failures
// in the same way.
static std::string Packet(const TDR& type, const void* datum)
{
    CFQLBlobNoDispose blob;
    const MgErr err = JqVariantFlattenHelper(&blob, type, datum, kFlexType | kFlexData);
    // The size is passed along because packets contain zero bytes, at which a plain C string would
    // end.
    const std::string packet = err ? "error " + std::to_string(err) : std::string(static_cast<const char*>(blob.GetReadPtr()), blob.GetSize());
    // The blob doesn't free its block, so this must happen here, and only after the bytes were
    // copied into packet.
    DSDisposePtr(blob.GetWritePtr());
    return packet;
}

static TDR FixedPoint()
{
    TDWFixedPoint td;
    // These numbers return in the expected packet of the FixedPoint case: 12 as 0C00 and 4 as
    // 04000000.
    td.SetEncoding(1, 12, 4, 0);
    td.SetIncludeOverflowStatus(1);
    return td.CheckIn();
}

// The datum is given by the digits of its flattened form.
struct FlexCase {
    // Becomes the last part of the test's name, so it must be unique and consist of letters and
    // digits.
    const char* name;
    // A function instead of a ready type, because the parameters are built before the test body
    // runs. The type is thus made only once AlignedTypes exists.
    TDR (*type)();
    const char* datum;
    // Starts with its own length, low byte first, and the length includes these four bytes. For
    // I32 that is 4 for the length, 2 for the type code and 4 for the number: 10, or 0A000000.
    const char* packet;
};
class FlexForm : public testing::TestWithParam<FlexCase> {};

TEST_P(FlexForm, GoesOutAndComesBack)
{
    // Declared first and so destroyed last, after the types and data below.
    const AlignedTypes types;
    const FlexCase& c = GetParam();
    const TDR type = c.type();
    TestDatum datum(type, c.datum);
    const std::string packet = Packet(type, datum.Data());
    EXPECT_EQ(Hex(packet.data(), packet.size()), c.packet);

    TDR read;
    TestDatum back(type);
    void* place = back.Data();
    ASSERT_EQ(UnFlattenFromKQFlexData(&read, &place, {reinterpret_cast<const uint8_t*>(packet.data()), int32_t(packet.size())}, kFlexReadAll, nullptr), kNoErr);
    // Going out and back must give the same digits, and the type read from the packet must show no
    // difference from the original.
    EXPECT_EQ(back.Digits(), c.datum);
    EXPECT_EQ(read.CmpTD(type, 0), 0u);
}

// Other programs may publish UTF-16. This text is "a", a delta, "b".
TEST(FlexData, KeepsWhatItCanOfWideText)
{
    const AlignedTypes types;
    // The length is 16: 4 bytes for itself, 2 for the type code, 4 for the count and 6 for three
    // characters. The count is in characters, not bytes.
    const uint8_t packet[] = {16, 0, 0, 0, 0, 10, 3, 0, 0, 0, 'a', 0, 0x94, 3, 'b', 0};
    TDR read;
    TestDatum text(GetStringTD());
    void* place = text.Data();
    ASSERT_EQ(UnFlattenFromKQFlexData(&read, &place, {packet, int32_t(sizeof packet)}, kFlexReadAll, nullptr), kNoErr);
    // The delta has no single-byte form here and becomes 3F, a question mark. Its neighbours 61
    // and 62 survive.
    EXPECT_EQ(text.Digits(), "00000003613F62");
}

// Odd lengths are filled up to even ones: Text needs 4 + 2 + 4 + 3 = 13 bytes and gets a zero as
// the 14th. Rows shows that elements change their order: the rows 1 2 3 and 4 5 6 leave as 1 4 2 5
// 3 6, column by column. In CountlessEmptyRows the two large sizes would overflow a 32-bit
// product, but the size 0 means there are no elements, so the packet is only 26 bytes of types and
// sizes.
INSTANTIATE_TEST_SUITE_P(Kinds, FlexForm, testing::Values(
    FlexCase{"U8", [] { return GetuB(); }, "05", "0800000001010500"},
    FlexCase{"I32", [] { return GetiL(); }, "FFFFFFFE", "0A0000000003FEFFFFFF"},
    FlexCase{"Double", [] { return GetfD(); }, "3FF8000000000000", "0E0000000204000000000000F83F"},
    FlexCase{"ComplexSingle", [] { return GetcS(); }, "3F80000040000000", "0E00000003040000803F00000040"},
    FlexCase{"True", [] { return GetBoolTD(); }, "01", "080000000201FF00"},
    FlexCase{"Text", [] { return GetStringTD(); }, "00000003616263", "0E000000000903000000" "61626300"},
    FlexCase{"Rows", [] { return TDR(TDRArray(2, GetiL())); },
             "0000000200000003" "000000010000000200000003" "000000040000000500000006",
             "2E000000" "0008" "0200" "06000000" "0003" "0200000003000000" "010000000400000002000000050000000300000006000000"},
    FlexCase{"RowsOfAnEmptyTable", [] { return TDR(TDRArray(2, GetiL())); }, "0000000000000005", "16000000" "0008" "0200" "06000000" "0003" "0000000005000000"},
    FlexCase{"CountlessEmptyRows", [] { return TDR(TDRArray(3, GetiL())); }, "000000007FFFFFFF7FFFFFFF",
             "1A000000" "0008" "0300" "06000000" "0003" "00000000FFFFFF7FFFFFFF7F"},
    FlexCase{"Bytes", [] { return TDR(TDRArray(1, GetuB())); }, "00000003010203", "16000000" "0008" "0100" "06000000" "0101" "03000000" "01020300"},
    FlexCase{"Cluster", [] { return (TDWCluster("c") << TDWInt16("a") << TDWString("b") << TDWUInt8("c")).CheckIn(); }, "0007" "0000000161" "09",
             "2400000001080300" "060000000002" "060000000009" "060000000101" "0700" "010000006100" "0900"},
    FlexCase{"FixedPoint", FixedPoint, "FFFFFFFFFFFFFF80" "01", "12000000" "0208" "FFFF" "0C00" "04000000" "80FF" "FF00"}),
    [](const auto& info) { return info.param.name; });

class FlexVariant : public testing::Test {
protected:
    // Paths need their service, so it starts before each test and stops after it. m_types is a
    // member and therefore exists before this call and until after TearDown.
    void SetUp() override { ASSERT_EQ(PathManager_Service::Instance()->Init(), kNoErr); }
    void TearDown() override { EXPECT_EQ(PathManager_Service::Instance()->Uninit(), kNoErr); }

    // Returns the variant that arrives when this one is sent.
    std::unique_ptr<JqVariant> Travel(const JqVariant& variant)
    {
        void* block = nullptr;
        int32_t size = 0;
        // Starts as null, so a conversion that delivers nothing gives an empty pointer.
        JqVariant* back = nullptr;
        EXPECT_EQ(JqVarToHYXFlex(&variant, &block, &size), kNoErr);
        EXPECT_EQ(HYXFlexToJqVar(static_cast<uint8_t*>(block), size, &back), kNoErr);
        // The block was made by the first conversion and is needed until the second has read it.
        DSDisposePtr(block);
        return std::unique_ptr<JqVariant>(back);
    }
    const AlignedTypes m_types;
};

TEST_F(FlexVariant, KeepsVariantsAndTheirAttributesInside)
{
    const TDR type = (TDWCluster("c") << TDWUInt8("n") << GetJqVariantTD() << GetJqVariantTD()).CheckIn();
    JqVariant inner, variant;
    const int32_t value = 77;
    const double limit = 1.5;
    ASSERT_EQ(inner.SetContents(&value, GetiL()), kNoErr);
    ASSERT_EQ(inner.SetAttribute("limit", &limit, GetfD()), kNoErr);
    // The members must follow the order and sizes of the cluster's fields, as the struct is handed
    // over by its bare address. A null pointer stands for a variant that isn't there.
    struct { uint8_t n; JqVariant *full, *empty; } record = {3, &inner, nullptr};
    ASSERT_EQ(variant.SetContents(&record, type), kNoErr);

    const auto back = Travel(variant);
    decltype(record) read = {};
    ASSERT_EQ(back->GetContents(&read, type), kNoErr);
    EXPECT_EQ(read.n, 3);
    EXPECT_EQ(JqVariantCompare(read.full, &inner), 0);
    // A null variant stays null and doesn't return as an empty object.
    EXPECT_FALSE(read.empty);
    // GetContents handed this variant to the test, which has to delete it.
    delete read.full;
}

TEST_F(FlexVariant, KeepsAttributesWithoutValue)
{
    JqVariant variant, *inner = nullptr;
    // The name begins with its length, 4. The slot is null before the call, which puts a new
    // variant there, so the variant is owned from the next line on.
    ASSERT_EQ(JqVariantPStrSetJqVariantAttr(&inner, reinterpret_cast<ConstPStr>("\4none"), nullptr), kNoErr);
    const std::unique_ptr<JqVariant> owned(inner);
    const int32_t value = 77;
    // The attribute was set before the contents, hence the flag to keep it.
    ASSERT_EQ(inner->SetContents(&value, GetiL(), kKeepAttributes), kNoErr);
    // The datum of a variant type is a pointer to a variant, so its address is a pointer to that
    // pointer.
    ASSERT_EQ(variant.SetContents(&inner, GetJqVariantTD()), kNoErr);

    const auto back = Travel(variant);
    ASSERT_TRUE(back);
    JqVariant* read = nullptr;
    ASSERT_EQ(back->GetContents(&read, GetJqVariantTD()), kNoErr);
    EXPECT_EQ(JqVariantCompare(read, inner), 0);
    delete read;
}

TEST_F(FlexVariant, KeepsArraysOfVariantsAndPaths)
{
    const TDR type = TDRArray(1, GetJqVariantTD());
    JqVariant variant;
    // The gap in the middle checks that a null element keeps its place between the others.
    JqVariant* elements[3] = {new JqVariant, nullptr, new JqVariant};
    PathRef path("/c/a/b.kq", PathRef::kStringUnix);
    // A path datum is itself a pointer, so the calls below take the address of this variable and
    // not of path.
    Path datum = &path;
    const int16_t number = -5;
    ASSERT_EQ(elements[0]->SetContents(&datum, GetPathTD()), kNoErr);
    ASSERT_EQ(elements[2]->SetContents(&number, GetiW()), kNoErr);
    ASSERT_EQ(elements[2]->SetAttribute("path", &datum, GetPathTD()), kNoErr);
    UHandle array = nullptr;
    ASSERT_EQ(Set1DArraySizeFromTDR(GetJqVariantTD(), &array, 3), kNoErr);
    // Copies the pointers, not the variants. From here elements and array refer to the same
    // objects, so they aren't deleted one by one but released with the array at the end.
    MoveBlock(elements, TDRArray(type).GetFirstEltPtr(array), sizeof elements);
    ASSERT_EQ(variant.SetContents(&array, type), kNoErr);

    const auto back = Travel(variant);
    UHandle read = nullptr;
    ASSERT_EQ(back->GetContents(&read, type), kNoErr);
    // The hook for comparing may not be set, and then the arrays count as equal here. The loop
    // below compares the elements in any case.
    EXPECT_EQ(gCompareDataTDRProc ? gCompareDataTDRProc(type, &array, &read, 0, 0) : 0, 0);
    auto** const elts = static_cast<JqVariant**>(TDRArray(type).GetFirstEltPtr(read));
    for (int32_t i = 0; i < 3; i++)
        EXPECT_EQ(JqVariantCompare(elts[i], elements[i]), 0) << i;
    // Comes last because it also ends the variants that elements still points to.
    for (UHandle* each : {&array, &read})
        (void)type.DeflateDatum(each, 1);
}

TEST_F(FlexVariant, RefusesWhatCannotTravel)
{
    const uint32_t refnum = 5;
    // Neither an occurrence refnum nor a void has a packet form.
    EXPECT_EQ(Packet(TDROccurrenceRefnum(nullptr), &refnum), "error 42");
    EXPECT_EQ(Packet(GetVoidTD(), nullptr), "error 42");
    void* block = nullptr;
    // As a signed 32-bit number 0x80004005 is negative. The null size shows that a caller may
    // leave out that result.
    EXPECT_EQ(JqVarToHYXFlex(std::make_unique<JqVariant>().get(), &block, nullptr), int32_t(0x80004005)) << "callers expect an error below 0";
    EXPECT_FALSE(block);
    JqVariant* slot = nullptr;
    EXPECT_EQ(HYXFlexToJqVar(reinterpret_cast<const uint8_t*>(""), 0, &slot), kArgErr);
    EXPECT_FALSE(slot);
    int32_t own = 0;
    // The blob works on memory it didn't allocate, so it can't grow from 4 to 8 bytes. The failed
    // attempt must leave it pointing at the same place.
    CFQLBlobNoDispose foreign(&own, 4);
    EXPECT_EQ(foreign.SetSize(8, false), kFailedResult);
    EXPECT_EQ(foreign.GetReadPtr(), &own);
}

TEST_F(FlexVariant, SurvivesDamagedPackets)
{
    DebugLines lines;
    // Mixes kinds with sizes, nested types and text, so that damage reaches many different
    // readers.
    const TDR type = (TDWCluster("c") << TDWArray(2, GetuB()) << GetJqVariantTD() << TDWString("s") << TDWPath("p") << FixedPoint()
                                      << TDWArray(1, GetStringTD())).CheckIn();
    JqVariant variant, inner;
    const double number = 3;
    ASSERT_EQ(inner.SetContents(&number, GetfD()), kNoErr);
    ASSERT_EQ(inner.SetAttribute("a", &number, GetfD()), kNoErr);
    TestDatum datum(type);
    ASSERT_EQ(variant.SetContents(datum.Data(), type), kNoErr);
    const std::string whole = Packet(type, variant.GetData());
    std::mt19937 random(SeedOfRun(1));
    for (Rounds rounds(2000); rounds.GoOn();) {
        // One packet in four is cut to a random shorter length, possibly to nothing.
        std::string packet = whole.substr(0, random() % 4 ? whole.size() : random() % whole.size());
        // Overwrites one to four bytes, as the count runs down through 0. An empty packet has no
        // byte to choose, and the remainder would divide by zero. A third of the new bytes are FF,
        // which makes sizes huge or negative, or 08, which occurs in the type codes of arrays and
        // clusters.
        for (int32_t changes = random() % 4; changes >= 0 && !packet.empty(); changes--)
            packet[random() % packet.size()] = char(random() % 3 ? random() : random() % 2 ? 0xFF : 0x08);
        JqVariant* slot = nullptr;
        (void)HYXFlexToJqVar(reinterpret_cast<const uint8_t*>(packet.data()), packet.size(), &slot);
        // The slot is null if nothing could be read, which delete accepts. Either outcome is fine:
        // the test only demands that reading ends properly.
        delete slot;
        // Drops the messages of this round so that they don't pile up.
        lines.Take();
    }
}
