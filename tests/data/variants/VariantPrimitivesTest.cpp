/*
 * Checks the functions through which programs move data into and out of variants: conversion,
 * swapping, attributes, flattening and type descriptions. The functions get a type as an index
 * into a map of types, so the data pointer and the index of a call have to fit together. Errors
 * come back as codes, and many checks look at what a failed call leaves in its destination. Some
 * tests provide a component of their own for the time of the test and take it back at the end.
 */
#include "data/variants/VariantPrimitives.h"
#include "components/IAppServerExec.h"
#include "components/IGexon.h"
#include "core/memory/MemoryManager.h"
#include "data/DataImports.h"
#include "data/flat/DiagramTypes.h"
#include "data/SomeMap.h"
#include "support/FailingMemory.h"
#include "support/Texts.h"
#include "types/core/saved/FlatBytes.h"
#include "types/core/variants/JqVariantInterface.h"
#include "types/kinds/containers/TDArray.h"
#include "types/kinds/containers/TDCluster.h"
#include "types/kinds/numbers/TDBasicNumeric.h"
#include "types/kinds/numbers/TDVoid.h"
#include "types/kinds/refnums/TDDotNet.h"
#include "types/kinds/texts/TDString.h"

namespace {
class VariantPrimitivesTest : public testing::Test {
protected:
    // Runs before the members are destroyed, so the types are still there when the variant goes.
    // Tests may leave the variant null.
    ~VariantPrimitivesTest() { JqVariantDestroy(m_variant); }

    AlignedTypes m_types;
    // Indexes into m_map, so the order has to be the same as that of the types given to it below.
    enum { kNumber, kText, kFloat };
    SomeMap m_map{GetiL(), GetStringTD(), GetfD()};
    JqVariant* m_variant = nullptr;
};
}

TEST_F(VariantPrimitivesTest, MoveDataInAndOut)
{
    int32_t number = 7;
    double value = 0;
    // The variant is null before this call, which creates it. The caller then owns it.
    ASSERT_EQ(ConvertGDataToJqVariantExec(&number, &m_map, kNumber, &m_variant), kNoErr);
    EXPECT_EQ(ConvertJqVariantToGDataExec(m_variant, &value, &m_map, kFloat), kNoErr);
    EXPECT_EQ(value, 7.0);
    // Without a variant the call fails and also clears the destination: value was 7.0 and becomes
    // 0.0.
    EXPECT_EQ(ConvertJqVariantToGDataExec(nullptr, &value, &m_map, kFloat), kFailureErr);
    EXPECT_EQ(value, 0.0);
    // A text of one character: the count 00000001 and the byte 41. The variant holds a number, so
    // the swap fails and leaves an empty text, whose digits are just the count 0. The variant
    // keeps its 7, as the next swap shows.
    TestDatum text(GetStringTD(), "0000000141");
    EXPECT_NE(SwapJqVariantWithGData(m_variant, text.Data(), &m_map, kText), kNoErr);
    EXPECT_EQ(text.Digits(), "00000000");

    number = 8;
    // The 8 goes into the variant and the former 7 comes out. The swap after it brings the 8 back.
    EXPECT_EQ(SwapGDataWithJqVariant(&number, &m_map, kNumber, &m_variant), kNoErr);
    EXPECT_EQ(number, 7);
    EXPECT_EQ(SwapJqVariantWithGData(m_variant, &number, &m_map, kNumber), kNoErr);
    EXPECT_EQ(number, 8);
}

// Comparing the types also takes memory. Compiled code can't catch exceptions, so errors have to be returned.
TEST_F(VariantPrimitivesTest, ConvertArraysWhenMemoryIsShort)
{
    // Takes the place of m_map here: index 0 is the array of integers, index 1 the array of
    // doubles.
    const SomeMap map{TDRArray(1, GetiL()), TDRArray(1, GetfD())};
    TestDatum numbers(TDRArray(1, GetiL()), "00000001 00000007"), converted(TDRArray(1, GetfD()));
    // The lambda returns true when the conversion succeeded, so a failed allocation has to show as
    // an error code here.
    ForEachFailingAllocation([&] { return !ConvertGDataToJqVariantExec(numbers.Data(), &map, 0, &m_variant); });
    ForEachFailingAllocation([&] { return !ConvertJqVariantToGDataExec(m_variant, converted.Data(), &map, 1); });
    // The count 1, then 7 as a double, 401C000000000000.
    EXPECT_EQ(converted.Digits(), Compact("00000001 401C0000 00000000"));
}

TEST_F(VariantPrimitivesTest, LookAtTheValueWithoutACopy)
{
    const int32_t number = 7, fallback = 9;
    int32_t buffer = 0;
    void* found = nullptr;
    // There is no variant, so the fallback is copied to the buffer and found points to the buffer.
    EXPECT_EQ(GetVariantPtrIfValid(nullptr, &found, &fallback, &buffer, &m_map, kNumber), kNoErr);
    EXPECT_EQ(found, &buffer);
    EXPECT_EQ(buffer, 9);
    ASSERT_EQ(ConvertGDataToJqVariantExec(&number, &m_map, kNumber, &m_variant), kNoErr);
    // The variant already has the type asked for, so found points to its own data and the buffer
    // isn't needed. Such a pointer is of use only while the variant keeps these data.
    EXPECT_EQ(GetVariantPtrIfValid(m_variant, &found, &fallback, &buffer, &m_map, kNumber), kNoErr);
    EXPECT_EQ(found, m_variant->GetData());
}

TEST_F(VariantPrimitivesTest, KeepAttributes)
{
    LText name("a");
    int32_t number = 7;
    bool flag = true;
    // flag starts as true, so the false has to come from the call. It tells whether the attribute
    // was found; a null value pointer just asks for that.
    EXPECT_EQ(JqVariantGetAttribute(&m_variant, name.h, nullptr, &m_map, kNumber, &flag), kNoAttributeErr);
    EXPECT_FALSE(flag);
    EXPECT_EQ(JqVariantSetAttribute(&m_variant, name.h, &number, &m_map, kNumber, &flag), kNoErr);
    EXPECT_FALSE(flag);
    // Cleared so that the 7 checked below has to come from the attribute.
    number = 0;
    EXPECT_EQ(JqVariantGetAttribute(&m_variant, name.h, &number, &m_map, kNumber, &flag), kNoErr);
    EXPECT_TRUE(flag);
    EXPECT_EQ(number, 7);
}

TEST_F(VariantPrimitivesTest, GiveAttributesWholeOrNotAtAll)
{
    const TDR record = TDRCluster(TDWCluster(nullptr) << GetiL() << GetStringTD());
    const SomeMap map{record, GetStringTD()};
    // Digits of a number and a text: before is 5 and "a", whole is 7 and "bcd", none is 0 and an
    // empty text. A mixture, such as 7 with "a", would mean that a failed read left half a record.
    const std::string before = Compact("00000005 00000001 61"), whole = Compact("00000007 00000003 626364"), none = Compact("00000000 00000000");
    TestDatum value(record, whole.c_str());
    LText name("a");
    ASSERT_EQ(JqVariantSetAttribute(&m_variant, name.h, value.Data(), &map, 0, nullptr), kNoErr);
    MgErr err = kMemErr;
    // Each round lets the allocation fail at another place, until the read no longer runs out of
    // memory. The limit of 100 keeps a lasting error from looping forever.
    for (int32_t after = 0; err == kMemErr && after < 100; after++) {
        TestDatum read(record, before.c_str());
        {
            // The inner block ends the failing before Digits is called, which needs memory for its
            // string.
            const FailingAllocation failing(after);
            err = JqVariantGetAttribute(&m_variant, name.h, read.Data(), &map, 0, nullptr);
        }
        const std::string digits = read.Digits();
        EXPECT_TRUE(err ? digits == before || digits == none : digits == whole) << digits;
    }
    EXPECT_EQ(err, kNoErr);
    TestDatum text(GetStringTD(), "0000000161");
    // The attribute is a record and index 1 of the map is a text.
    EXPECT_EQ(JqVariantGetAttribute(&m_variant, name.h, text.Data(), &map, 1, nullptr), kMismatchedTypeErr);
    EXPECT_EQ(text.Digits(), "0000000161");  // unchanged: programs pass a default value this way
}

TEST_F(VariantPrimitivesTest, FlattenWholeVariants)
{
    const int32_t number = 7;
    ASSERT_EQ(ConvertGDataToJqVariantExec(&number, &m_map, kNumber, &m_variant), kNoErr);
    LText flat("old");
    ForEachFailingAllocation([&] {
        const MgErr err = JqVariantFlattenExp(m_variant, &flat.h, kThisVersion);
        // "old" has 3 bytes. The handle has to keep them when flattening fails, and a count other
        // than 3 tells that it was replaced.
        EXPECT_EQ((*flat.h)->cnt == 3, err != kNoErr);
        return !err;
    });
    JqVariant* back = nullptr;
    ASSERT_EQ(JqVariantUnFlattenExp(&back, (*flat.h)->str, (*flat.h)->cnt, kThisVersion, 0), kNoErr);
    EXPECT_EQ(JqVariantCompare(back, m_variant), 0);
    // One byte is missing, so reading fails, and back has to keep the value from the call before.
    EXPECT_NE(JqVariantUnFlattenExp(&back, (*flat.h)->str, (*flat.h)->cnt - 1, kThisVersion, 0), kNoErr);
    EXPECT_EQ(JqVariantCompare(back, m_variant), 0);
    EXPECT_EQ(JqVariantUnFlattenExp(&back, (*flat.h)->str, (*flat.h)->cnt, kThisVersion, 5), 1025);
    EXPECT_EQ(JqVariantUnFlattenExp(nullptr, (*flat.h)->str, (*flat.h)->cnt, kThisVersion, 0), kArgErr);
    // back is a variant of its own, which the fixture doesn't know, so the test has to destroy it.
    JqVariantDestroy(back);
}

// Types of objects belong to an application. Programs here couldn't take objects of another application from the variant.
TEST_F(VariantPrimitivesTest, BelongToThisMachinesApplicationByDefault)
{
    // Knows one reference, UINT32_MAX, and gives null for others. The context is just an address
    // to compare; there is no object at 0x1000.
    struct Server final : IAppServerExec {
        JQContext* GetContextFromAppRef(uint32_t ref) override { return ref == UINT32_MAX ? context : nullptr; }
        JQContext* const context = reinterpret_cast<JQContext*>(0x1000);
    } server;
    Component<IAppServerExec>::Provide(&server);
    const uint32_t object = 0;
    ASSERT_EQ(SetJqVariantSlotContents(&m_variant, &object, TDRRefnum(TDWDotNetDAZu(server.context))), kNoErr);
    LText flat;
    ASSERT_EQ(JqVariantFlattenExp(m_variant, &flat.h, kThisVersion), kNoErr);
    JqVariant* back = nullptr;
    EXPECT_EQ(JqVariantUnFlattenExp(&back, (*flat.h)->str, (*flat.h)->cnt, kThisVersion, 0), kNoErr);
    // The call above names no application. The type can match that of the original only if its
    // context came from the server.
    EXPECT_TRUE(back && back->GetType() == m_variant->GetType());
    JqVariantDestroy(back);
    // server is a local object, so the component mustn't point to it after the test.
    Component<IAppServerExec>::Provide(nullptr);
}

TEST_F(VariantPrimitivesTest, TakeATypeAsDiagramsHaveIt)
{
    // After the count of 16-bit words, the first word is the size in bytes: 4 for two words. The
    // damaged one says 6 for the same two words.
    const FlatHandle number("00000002 0004 0003"), damaged("00000002 0006 0003"), empty("00000000");
    EXPECT_EQ(TypeStringToJqVariant(number.h, &m_variant), kNoErr);
    EXPECT_TRUE(m_variant->GetType() == GetiL());
    // The damaged description is refused and the variant keeps the type that it had.
    EXPECT_EQ(TypeStringToJqVariant(damaged.h, &m_variant), kFlattenedDataErr);
    EXPECT_TRUE(m_variant->GetType() == GetiL());
    EXPECT_EQ(TypeStringToJqVariant(empty.h, &m_variant), kNoErr);
    EXPECT_EQ(m_variant, nullptr);  // the void type gives an empty variant
    EXPECT_EQ(TypeStringToJqVariant(number.h, nullptr), kArgErr);
    const FlatHandle longText("00000004 0008 0030 90000000");  // a type whose text always takes 256 MB
    EXPECT_EQ(TypeStringToJqVariant(longText.h, &m_variant), kMemErr);
}

TEST_F(VariantPrimitivesTest, ConvertFlatDataWithTheirType)
{
    // Stands in for the real descriptions: it keeps the last type in now and leaves the handle
    // alone, so type stays null. By setting now, the test chooses which type the flat data are
    // read as.
    struct Types final : ITypeStrings {
        MgErr GetTypeDescFromDiagram(UHandle, TDR* type, const JQContext*) override { return *type = now, kNoErr; }
        MgErr GetTypeDescForDiagram(const TDR& type, UHandle*, int32_t) override { return now = type, kNoErr; }
        TDR now;
    } types;
    Component<ITypeStrings>::Provide(&types);
    const int32_t number = 7;
    LText flat;
    UHandle type = nullptr;
    ASSERT_EQ(ConvertGDataToJqVariantExec(&number, &m_map, kNumber, &m_variant), kNoErr);
    EXPECT_EQ(ConvertJqVariantToFlatGData(m_variant, &flat.h, &type), kNoErr);
    // Flat numbers have their highest byte first. The length is given because the string contains
    // zero bytes.
    EXPECT_EQ(flat.Str(), std::string("\0\0\0\7", 4));
    EXPECT_TRUE(types.now == GetiL());
    // Emptied so that the 7 read below has to come from the flat data.
    JqVariantSetToEmpty(&m_variant);
    EXPECT_EQ(ConvertFlatGDataToJqVariant(flat.h, type, &m_variant, nullptr), kNoErr);
    int32_t back = 0;
    EXPECT_EQ(ConvertJqVariantToGDataExec(m_variant, &back, &m_map, kNumber), kNoErr);
    EXPECT_EQ(back, 7);
    // Without flat data the call fails, and the variant is empty afterwards.
    EXPECT_NE(ConvertFlatGDataToJqVariant(nullptr, type, &m_variant, nullptr), kNoErr);
    EXPECT_EQ(m_variant, nullptr);
    types.now = TDRString(nullptr, FixedSize(0x10000000));
    EXPECT_EQ(ConvertFlatGDataToJqVariant(flat.h, type, &m_variant, nullptr), kMemErr) << "four bytes were read as a text of 256 MB";
    types.now = GetVoidTD();
    EXPECT_EQ(ConvertFlatGDataToJqVariant(flat.h, type, &m_variant, nullptr), kNoErr);
    EXPECT_EQ(m_variant, nullptr);
    Component<ITypeStrings>::Provide(nullptr);
}

// The types have to belong to the caller's application. Otherwise its program couldn't take an object from the variant.
TEST_F(VariantPrimitivesTest, FlatDataGetTypesOfTheCallersApplication)
{
    // Passes the calls on to the real functions, so that types go through an actual description.
    // The :: is needed, because the members have the same names and would otherwise hide those
    // functions.
    struct Types final : ITypeStrings {
        MgErr GetTypeDescFromDiagram(UHandle words, TDR* type, const JQContext* context) override
        {
            return ::GetTypeDescFromDiagram(reinterpret_cast<Int16Array**>(words), type, context);
        }
        MgErr GetTypeDescForDiagram(const TDR& type, UHandle* words, int32_t flags) override
        {
            return ::GetTypeDescForDiagram(type, reinterpret_cast<Int16Array***>(words), flags);
        }
    } types;
    // Gives the same context for any Gexon, so the address 0x2000 below can do without an object.
    struct Units final : IGexon {
        JQContext* GetContext(const Gexon*) override { return context; }
        JQContext* const context = reinterpret_cast<JQContext*>(0x1000);
    } units;
    Component<ITypeStrings>::Provide(&types);
    Component<IGexon>::Provide(&units);
    const uint32_t object = 0;
    ASSERT_EQ(SetJqVariantSlotContents(&m_variant, &object, TDRRefnum(TDWDotNetDAZu(units.context))), kNoErr);
    LText flat;
    UHandle type = nullptr;
    ASSERT_EQ(ConvertJqVariantToFlatGData(m_variant, &flat.h, &type), kNoErr);
    JqVariant* back = nullptr;
    EXPECT_EQ(ConvertFlatGDataToJqVariant(flat.h, type, &back, reinterpret_cast<Gexon*>(0x2000)), kNoErr);
    // The context isn't looked up in the flat data by the test but through the Gexon passed above;
    // the types match only if the one read back belongs to that context.
    EXPECT_TRUE(back && back->GetType() == m_variant->GetType());
    JqVariantDestroy(back);
    // The description was made for the caller, who has to dispose of it.
    DSDisposeHandle(type);
    Component<IGexon>::Provide(nullptr);
    Component<ITypeStrings>::Provide(nullptr);
}
