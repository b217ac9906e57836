/*
 * Checks two readers of old type descriptors: one takes a type from a diagram's array of 16-bit
 * numbers, the other tells from the raw bytes of a record which vintage wrote it. Both are driven
 * by tables of hexadecimal text, where the names of the cases become the names of the tests.
 */
#include "types/flat/DiagramTypes.h"
#include "types/core/StartedTypes.h"
#include "types/core/saved/FlatBytes.h"
#include "types/kinds/numbers/TDBasicNumeric.h"

struct DiagramCase {
    const char* name;
    // Starts with the number of 16-bit elements. The record follows with its size in bytes and its
    // type code, so "0004 0003" is a complete record of two elements.
    const char* array;
    MgErr err;
};
class DiagramTypes : public testing::TestWithParam<DiagramCase> {
    StartedTypes m_types;
};

TEST_P(DiagramTypes, HoldOneRecord)
{
    const FlatHandle array(GetParam().array);
    TDR td;
    EXPECT_EQ(GetTypeDescFromDiagram(reinterpret_cast<Int16Array**>(array.h), &td, nullptr), GetParam().err);
    // After an error the descriptor has to be empty.
    EXPECT_EQ(td, GetParam().err ? TDR() : GetiL());
}

// Zeros behind the record are accepted, but another number there is refused, as is a record whose
// size goes beyond the array.
INSTANTIATE_TEST_SUITE_P(Arrays, DiagramTypes, testing::Values(
    DiagramCase{"Exact", "00000002 0004 0003", kNoErr},
    DiagramCase{"WithZeros", "00000004 0004 0003 0000 0000", kNoErr},
    DiagramCase{"WithMore", "00000003 0004 0003 0007", kFlattenedDataErr},
    DiagramCase{"TooShort", "00000001 0004", kFlattenedDataErr},
    DiagramCase{"Empty", "00000000", kFlattenedDataErr},
    DiagramCase{"LongerRecord", "00000002 0006 0003", kFlattenedDataErr},
    DiagramCase{"UnknownType", "00000002 0004 0065", kFlattenedDataErr}),
    [](const auto& info) { return info.param.name; });

TEST(DiagramTypesWithoutAnArray, AreRefused)
{
    TDR td;
    EXPECT_EQ(GetTypeDescFromDiagram(nullptr, &td, nullptr), kArgErr);
}

struct VintageCase {
    const char* name;
    const char* record;
    TDVintage vintage;
};
class ClassifyOldTDs : public testing::TestWithParam<VintageCase> {};

TEST_P(ClassifyOldTDs, ByTheirStringsAndBooleans)
{
    const std::string record = BytesOf(GetParam().record);
    EXPECT_EQ(ClassifyOldTD(record.data(), record.size()), GetParam().vintage);
}

// A string record with nothing behind its code is old, and one with FFFFFFFF there is newer. Codes
// 0020 and 0021 tell the same for booleans, and in "FirstThatTells" the 0020 comes first and
// decides. In "UnclearString" the name length 09 goes beyond the record, so neither reading fits.
// A plain number tells nothing and gives kVintageAny.
INSTANTIATE_TEST_SUITE_P(Records, ClassifyOldTDs, testing::Values(
    VintageCase{"OldString", "0004 0030", kVintage4},
    VintageCase{"String", "0008 0030 FFFFFFFF", kVintage7},
    VintageCase{"StringOfNoVersion", "0006 0030 0000", kVintageDamaged},
    VintageCase{"OldNamedString", "000C 4030 0661626364656600", kVintage4},
    VintageCase{"NamedString", "000C 4030 FFFFFFFF 02616200", kVintage7},
    VintageCase{"UnclearString", "000C 4030 FFFFFFFF 09616200", kVintageUnclear},
    VintageCase{"FirstThatTells", "0012 0050 0003 0004 0003 0004 0020 0004 0021", kVintage4},
    VintageCase{"Array", "000E 0040 0001 FFFFFFFF 0004 0021", kVintage7},
    VintageCase{"Function", "000E 00F0 0001 0000 0000 0004 0021", kVintage7},
    VintageCase{"DataLog", "000A 0070 0001 0004 0020", kVintage4},
    VintageCase{"Queue", "000A 0070 0012 0004 0020", kVintageAny},
    VintageCase{"Number", "0004 0003", kVintageAny},
    VintageCase{"MissingPart", "0006 0050 0001", kVintageDamaged}),
    [](const auto& info) { return info.param.name; });
