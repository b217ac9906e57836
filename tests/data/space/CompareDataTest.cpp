/*
 * Checks how CompareDataTDR orders two data of one type, for the most part by the sign of its
 * result. Ordinary data are built from hex digits through TestDatum. Where filler, strides or
 * pointers matter, the tests lay out the memory themselves and pass its address. Each test first
 * creates an AlignedTypes and only then makes its types. The last test also needs a provider of
 * class data, which it installs before the first comparison and removes at its end.
 */
#include "data/space/CompareData.h"
#include "data/DataImports.h"
#include "support/DebugLines.h"
#include "types/kinds/ManyParts.h"
#include "types/kinds/TestDatum.h"
#include "types/kinds/containers/TDArray.h"
#include "types/kinds/containers/TDBlock.h"
#include "types/kinds/containers/TDCluster.h"
#include "types/kinds/containers/TDExtData.h"
#include "types/kinds/containers/TDFunction.h"
#include "types/kinds/containers/TDSubArray.h"
#include "types/kinds/measurement/MeasureServices.h"
#include "types/kinds/numbers/TDBasicNumeric.h"
#include "types/kinds/numbers/TDBoolean.h"
#include "types/kinds/numbers/TDVoid.h"
#include "types/kinds/refnums/TDSimpleRefnum.h"
#include "types/kinds/refnums/TDUDClassInst.h"
#include "types/kinds/texts/TDString.h"

// Reduces a result to -1, 0 or 1, so that the table fixes only the direction: a result of 3 gives
// 1 - 0 = 1, and -77 gives 0 - 1 = -1.
static int32_t Sign(int32_t order) { return (order > 0) - (order < 0); }

TEST(CompareDataTDR, OrdersDataOfEveryKind)
{
    const AlignedTypes types;
    const MeasureServices services;
    const TDR numbers = TDRArray(1, GetiL()), matrix = TDRArray(2, GetuB());
    const TDR mixed = TDRCluster(TDWCluster(nullptr) << GetBoolTD() << GetStringTD() << GetfD());
    const struct {
        const char* name;
        TDR type;
        const char *a, *b;
        // Expected sign of a against b. Sizes are decided before elements: the array with the one
        // element 9 comes before the array 1, 1. Among matrices without elements the sizes don't
        // count, so 0 by 5 equals 5 by 0.
        int32_t order;
    } cases[] = {
        {"numbers by value", GetiL(), "FFFFFFFF", "00000001", -1},
        {"false first", GetBoolTD(), "00", "01", -1},
        {"equal texts", GetStringTD(), "000000024142", "000000024142", 0},
        {"texts", GetStringTD(), "000000024142", "000000024143", -1},
        {"shorter arrays first", numbers, "00000001" "00000009", "00000002" "00000001" "00000001", -1},
        {"empty arrays", matrix, "00000000" "00000005", "00000005" "00000000", 0},
        {"fewer rows first", matrix, "00000002" "00000001" "0909", "00000001" "00000002" "0101", 1},
        {"elements", matrix, "00000001" "00000002" "0109", "00000001" "00000002" "0201", -1},
        {"last field", mixed, "01" "0000000141" "3FF0000000000000", "01" "0000000141" "4000000000000000", -1},
        {"first field", mixed, "01" "0000000141" "3FF0000000000000", "00" "0000000142" "4000000000000000", 1},
        {"times", GetAbsTimeTD(), "000000007FFFFFFF" "0000000000000000", "0000000080000000" "0000000000000000", -1},
        {"times before 1904", GetAbsTimeTD(), "FFFFFFFFFFFFFFFF" "0000000000000000", "0000000000000001" "0000000000000000", -1},
        {"texts in arrays", TDRArray(1, GetStringTD()), "00000001" "0000000141", "00000001" "0000000142", -1},
    };
    // Both directions are tested, because a sort needs an order that reverses when its operands
    // are swapped. Neither value of the last argument may change the sign for these types.
    for (const auto& c : cases)
        for (const int32_t flat : {0, 1}) {
            SCOPED_TRACE(c.name);
            TestDatum a(c.type, c.a), b(c.type, c.b);
            EXPECT_EQ(Sign(CompareDataTDR(c.type, a.Data(), b.Data(), 0, flat)), c.order);
            EXPECT_EQ(Sign(CompareDataTDR(c.type, b.Data(), a.Data(), 0, flat)), -c.order);
        }
}

TEST(CompareDataTDR, SeesTruthAndNoFiller)
{
    const AlignedTypes types;
    // Laid out as the cluster of a boolean and a number: the boolean is at byte 0 and the number
    // at byte 4. The filler differs on purpose, so comparing the raw bytes would fail here.
    struct Record { uint8_t boolean, filler[3]; int32_t number; } a{1, {1, 2, 3}, 7}, b{2, {4, 5, 6}, 7};
    const TDR record = TDRCluster(TDWCluster(nullptr) << GetBoolTD() << GetiL());
    // The booleans are stored as 1 and 2. Both are true, so they are equal.
    EXPECT_EQ(CompareDataTDR(record, &a, &b, 0, 1), 0);
    b.boolean = 0;
    EXPECT_GT(CompareDataTDR(record, &a, &b, 0, 1), 0);
    // The same memory, now with a plain number in the first byte. Here the stored value counts, so
    // both sides get 3 while the filler still differs.
    const TDR numbers = TDRCluster(TDWCluster(nullptr) << GetuB() << GetiL());
    a.boolean = b.boolean = 3;
    EXPECT_EQ(CompareDataTDR(numbers, &a, &b, 0, 1), 0);
    // A block of repeated clusters must skip the filler inside each element too.
    EXPECT_EQ(CompareDataTDR(TDRRepeatedBlock(TDWRepeatedBlock(1, numbers, nullptr)), &a, &b, 0, 1), 0);
}

TEST(CompareDataTDR, ComparesTheElementsOfViews)
{
    const AlignedTypes types;
    uint8_t row[] = {1, 2, 3}, spread[] = {1, 0, 2, 0, 4};
    // Each view has three elements. The first has stride 1, the second has stride 2 and so reads
    // 1, 2, 4 and passes over the zeros between. Only the third elements differ, 3 against 4.
    const SubArray a{row, {{3, 1}}}, b{spread, {{3, 2}}}, none{};
    const TDR view = TDRSubArray(1, GetuB());
    EXPECT_LT(CompareDataTDR(view, &a, &b, 0, 1), 0);
    spread[4] = 3;
    EXPECT_EQ(CompareDataTDR(view, &a, &b, 0, 1), 0);
    // The exact value is checked here: 3 is also the number of elements by which the first view is
    // longer than the empty one.
    EXPECT_EQ(CompareDataTDR(view, &a, &none, 0, 1), 3);
}

TEST(CompareDataTDR, PartsWithoutDataTakeNoTime)
{
    const AlignedTypes types;
    // The void parts add no digits to the datum. Visiting them for every element would multiply
    // the work by their number, although they can't change the result.
    const TDR type = TDRArray(1, TDRCluster(TDWCluster(nullptr) << GetStringTD() << ManyOf(GetVoidTD())));
    // 0x2710 is 10000, the number of elements. Each of them is just the zero count of an empty
    // text.
    std::string digits = "00002710";
    for (int32_t i = 0; i < 10000; i++)
        digits += "00000000";
    TestDatum a(type, digits.c_str()), b(type, digits.c_str());
    EXPECT_EQ(CompareDataTDR(type, a.Data(), b.Data(), 0, 0), 0);
}

TEST(CompareDataTDR, ReportsWhatHasNoOrder)
{
    const AlignedTypes types;
    DebugLines reports;
    const uint32_t a = 0, b = 1;
    // The values 0 and 1 differ, yet the result is 0. For such a type, 0 comes with a report and
    // doesn't mean that the data are equal.
    EXPECT_EQ(CompareDataTDR(GetFctnTD(), &a, &b, 0, 1), 0);
    EXPECT_EQ(reports.Take(), (std::vector<DebugLine>{{3, "CompareData: tc=0x00f0?"}}));
}

TEST(CompareDataTDR, NoTwoAutomationVariantsAreEqual)
{
    const AlignedTypes types;
    const uint32_t empty = 0;
    // Even one and the same datum on both sides counts as different.
    EXPECT_NE(CompareDataTDR(TDWOleVariant().CheckIn(), &empty, &empty, 0, 1), 0);
}

// Instances of two classes in two contexts. The test sets their names and data.
namespace {
struct Instance { const char* name; int32_t context, data; };

// Provides the class data for the comparison. A datum of a class type is a pointer to an Instance
// here, so the comparison receives the address of that pointer.
struct SomeClasses final : IUDClassData {
    UDClassInstance GetInstance(const void* datum) override
    {
        Instance* const it = *static_cast<Instance* const*>(datum);
        // The context number is turned into a pointer that serves only to tell contexts apart.
        // Nothing in this class reads through it.
        return {&it->context, reinterpret_cast<const JQContext*>(it->context), QualifiedName(it->name), GetiL(), &it->data};
    }
    // 77 is a marker: when it comes back, the comparison was handed over to the class data.
    int32_t UDClassInstPtr_CompareData(const void*, const void*, int32_t) override { return 77; }
};
}

TEST(CompareDataTDR, OrdersInstancesOfDifferentContexts)
{
    const AlignedTypes types;
    SomeClasses classes;
    // The provider is a local object, so it must be withdrawn before the test returns.
    Component<IUDClassData>::Provide(&classes);
    const TDR type = TDRUDClassInst::ConstructUltBaseClass();
    Instance all[] = {{"A", 1, 5}, {"A", 2, 4}, {"B", 2, 4}, {"A", 2, 5}};
    const auto compare = [&](int32_t a, int32_t b, int32_t crossContext) {
        const Instance *left = &all[a], *right = &all[b];
        return CompareDataTDR(type, &left, &right, crossContext, 1);
    };
    // Both instances are in context 2, so the class data decide, although the names differ.
    EXPECT_EQ(compare(1, 2, 0), 77);
    EXPECT_EQ(compare(0, 1, 0), -1);  // the classes differ
    EXPECT_GT(compare(0, 1, 1), 0);   // the data differ
    // Names go before data: A comes before B although 5 is greater than 4.
    EXPECT_LT(compare(0, 2, 1), 0);   // the names differ
    // The contexts 1 and 2 differ, but with this flag equal names and equal data are enough.
    EXPECT_EQ(compare(0, 3, 1), 0);
    Component<IUDClassData>::Provide(nullptr);
}
