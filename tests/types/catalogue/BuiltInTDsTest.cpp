/*
 * Checks the table of ready-made type descriptors: which numbers exist, what the records and enums
 * contain, and that equal types share one descriptor. The descriptors live within a StartedTypes
 * object, which each test makes before its first lookup. Two tests look at how entries come into
 * being, one with eight threads asking together and one with allocations that fail. Many checks
 * compare addresses of descriptors, because being the same object is what counts there.
 */
#include "types/catalogue/BuiltInTDs.h"
#include "support/DebugLines.h"
#include "support/FailingMemory.h"
#include "text/strings/PString.h"
#include "types/core/StartedTypes.h"
#include "types/core/descriptors/Dictionary.h"
#include "types/kinds/TestDatum.h"
#include "types/kinds/containers/TDArray.h"
#include "types/kinds/containers/TDCluster.h"
#include "types/kinds/numbers/TDBasicNumeric.h"
#include "types/kinds/refnums/TDJQObjRefnum.h"
#include <set>
#include <thread>

// One more than the highest number that is looked up. It is not the result of
// GetNumTDTableEntriesHack, which is 469.
static constexpr int32_t kNumbers = 472;

// A type without a name gives an empty text, as the record "Font" expects.
static std::string Label(const TDR& td)
{
    std::string text;
    (void)td.GetName(text);
    return text;
}

TEST(BuiltInTDs, EachNumberGivesOneDescriptor)
{
    const std::set<int32_t> unused = {166, 239, 241, 242, 243, 386, 387, 400, 404, 409, 410, 411, 412, 413, 414, 415, 416};
    DebugLines lines;
    for (int32_t start = 0; start < 100; start++) {
        const StartedTypes types;
        for (int32_t number = 0; number < kNumbers; number++) {
            const TDR& td = GetOldTDTableEntryHack(number);
            ASSERT_EQ(td.IsValid(), !unused.contains(number)) << number;
            // A second lookup must return a reference to the same object, so callers may keep its
            // address while the types are started.
            ASSERT_EQ(&GetOldTDTableEntryHack(number), &td) << number;
        }
        // Each number is looked up twice above, and each lookup of an unused one leaves one line:
        // 2 * 17 = 34.
        ASSERT_EQ(lines.Take().size(), 2 * unused.size());
    }
    const StartedTypes types;
    for (int32_t outside : {-1, kNumbers})
        EXPECT_FALSE(GetOldTDTableEntryHack(outside)) << outside;
    EXPECT_EQ(GetNumTDTableEntriesHack(), 469);
}

TEST(BuiltInTDs, ThreadsThatBuildTogetherGetTheSame)
{
    const StartedTypes types;
    // Sized before the threads start, so each thread appends to a vector of its own and needs no
    // lock.
    std::vector<std::vector<const TDImp*>> found(8);
    {
        // The block ends the life of the jthreads, which joins them, before the results are
        // compared.
        std::vector<std::jthread> threads;
        for (auto& own : found)
            threads.emplace_back([&own] {
                for (int32_t number = 0; number < 160; number++)
                    own.push_back(GetOldTDTableEntryHack(number).GetTDImpPtr().Get());
            });
    }
    for (const auto& own : found)
        EXPECT_EQ(own, found[0]);
}

struct RecordCase {
    // Becomes part of the test's name, so it has to be unique and made of letters, digits or
    // underscores.
    const char* name;
    int32_t number;
    const char* label;
    int32_t size;
    std::vector<std::string> elements;
};
class BuiltInRecord : public testing::TestWithParam<RecordCase> {};

TEST_P(BuiltInRecord, HasItsFields)
{
    const StartedTypes types;
    // The expected sizes hold for an alignment of 8, so this comes before the record is looked up
    // and measured.
    SetDSAlignment(8);
    const RecordCase& c = GetParam();
    const TDRCluster record(GetOldTDTableEntryHack(c.number));
    std::vector<std::string> elements;
    for (uint32_t i = 0; i < record.GetNumElts(); i++)
        elements.push_back(Label(record.GetEltTD(i)));
    EXPECT_EQ(elements, c.elements);
    EXPECT_EQ(Label(record), c.label);
    EXPECT_EQ(record.DataSize(), c.size);
}

INSTANTIATE_TEST_SUITE_P(Records, BuiltInRecord, testing::Values(
    RecordCase{"Rect", 23, "Rectangle", 8, {"left", "top", "right", "bottom"}},
    RecordCase{"Font", 271, "", 16, {"Font Name", "Size", "Bold", "Italic", "Underline", "Strikeout", "Color"}},
    RecordCase{"XScale", 312, "", 64, {"X Scale Fit", "Xo and delta X", "X style", "X Format & Precision", "X Range", "X Flipped",
                                       "X Mapping Mode", "X Editable"}},
    RecordCase{"OperateData", 191, "udf", 12, {"flg", "oRt", "eof"}},
    RecordCase{"LibraryIcon", 374, "", 56, {"Image data", "Image data"}},
    RecordCase{"Time", 27, "", 8, {" ", " "}}),
    [](const auto& info) { return info.param.name; });

TEST(BuiltInTDs, EnumsNameTheirValues)
{
    const StartedTypes types;
    const TDRUInt32 priority(GetOldTDTableEntryHack(217));
    EXPECT_EQ(Label(priority), "Priority");
    ASSERT_EQ(priority.GetEnum().GetNumStrings(), 7);
    // The text starts with its length: octal 12 is 10, the number of letters in "subroutine".
    EXPECT_TRUE(PStrEqual(priority.GetEnum().GetString(6), reinterpret_cast<ConstPStr>("\12subroutine")));
    EXPECT_EQ(TDRUInt32(GetJQEventTypeTD()).GetEnum().GetNumStrings(), 60);
    std::string file;
    ASSERT_EQ(GetJQFileTypeEnum().GetTypedef().GetQualifiedName().ToString(file), kNoErr);
    EXPECT_EQ(file, "FQ_FileType.jqlib:JQFileType.ctl");
}

TEST(BuiltInTDs, EqualTypesAreOne)
{
    const StartedTypes types;
    EXPECT_TRUE(GetDynamicTD() == GetVoidTD());
    // An array type made here on the spot must equal the one from the catalogue.
    EXPECT_TRUE(GetStr1DTD() == TDRArray(1, GetStringTD()));
    EXPECT_TRUE(TDRArray(GetKQObjRef1DTD()).GetEltTD() == GetKQObjRefTD());
    EXPECT_TRUE(TDRArray(GetSceneColor1DTD()).GetEltTD() == GetSceneColorTD());
    EXPECT_EQ(TDRJQObjRefnum(GetJQBooleanObjRefTD()).GetClassID(), 8);
    std::set<const TDImp*> variables;
    for (const TDR* td : {&GetVariableRefTD(), &GetIOVariableRefTD(), &GetWSQVariableRefTD(), &GetVariableObjectRefTD(), &GetStreamRefTD()})
        variables.insert(td->GetTDImpPtr().Get());
    // The set drops duplicates, so five entries mean five different types. A single null would
    // still be counted as one, hence the next check.
    EXPECT_EQ(variables.size(), 5u);
    EXPECT_FALSE(variables.contains(nullptr));
}

// A type that is built while memory is short is kept for the rest of the run, so it must not be incomplete.
class ShortMemory : public testing::TestWithParam<int32_t> {};

TEST_P(ShortMemory, LeavesNothingHalfBuilt)
{
    const StartedTypes types;
    std::vector<TDR> built;
    // Room is made in advance, because growing the vector inside the loop would itself allocate
    // and could be the allocation that fails.
    built.reserve(10000);
    ForEachFailingAllocation([&] {
        // Drops what the last attempt built, so that the type is built anew and meets the next
        // failing allocation.
        ReleaseStaticTDs();
        GarbageCollectDictionaries();
        try {
            const TDR& td = GetOldTDTableEntryHack(GetParam());
            // A valid descriptor is kept from any attempt. Afterwards all of them must equal the
            // last one, which an incomplete type would not.
            if (td)
                built.push_back(td);
            return td.IsValid();
        } catch (const std::bad_alloc&) {
            // Lack of memory may show as an exception or as an invalid descriptor; both count as a
            // failed attempt.
            return false;
        }
    });
    for (const TDR& td : built)
        EXPECT_TRUE(td == built.back());
}

INSTANTIATE_TEST_SUITE_P(Numbers, ShortMemory, testing::Values(23, 26, 29, 160, 164, 170, 177, 182, 184, 187, 195, 205, 207, 213, 214, 215, 216, 217,
                                                               221, 222, 225, 230, 252, 308, 321, 323, 382));
