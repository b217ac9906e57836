/*
 * Exercises a table that maps names to variants, once through calls in memory and once through a
 * reader over flattened bytes. The two helpers turn an int32_t into a variant and back, so that
 * the checks can compare plain numbers. Each test declares its StartedTypes first, so that it
 * outlives the table and the variants.
 */
#include "types/core/variants/TagDataTable.h"
#include "types/core/StartedTypes.h"
#include "types/core/saved/FlatBytes.h"
#include "types/core/variants/JQDataReader.h"
#include "types/kinds/numbers/TDBasicNumeric.h"

static JqVariant* Number(int32_t value)
{
    auto* const variant = new JqVariant;
    EXPECT_EQ(variant->SetContents(&value, GetiL()), kNoErr);
    return variant;
}

// A null variant fails the check with kArgErr and gives -1, so a missing value can't pass for one
// of the numbers used here.
static int32_t NumberOf(const JqVariant* variant)
{
    int32_t value = -1;
    EXPECT_EQ(variant ? variant->GetContents(&value, GetiL()) : kArgErr, kNoErr);
    return value;
}

TEST(TagDataTable, KeepsNamedValuesInTheirOrder)
{
    const StartedTypes types;
    TagDataTable table;
    const std::unique_ptr<JqVariant> one(Number(1)), two(Number(2));
    const uint32_t word = 7;
    ASSERT_EQ(table.Set("pump", &word, one.get()), kNoErr);
    ASSERT_EQ(table.Set("Pump", nullptr, two.get()), kNoErr);
    JqVariant* old = nullptr;
    // Replacing hands the previous variant, 1, to the caller. The entry keeps its place before
    // "Pump" and, as the word is null, also its user word 7.
    ASSERT_EQ(table.Set("pump", nullptr, two.get(), &old), kNoErr);
    EXPECT_EQ(NumberOf(old), 1);
    EXPECT_EQ(table.GetNames(), (std::vector<std::string>{"pump", "Pump"}));

    int32_t found = 0;
    uint32_t userWord = 0;
    ASSERT_EQ(table.Get("pump", &found, &userWord, &old), kNoErr);
    EXPECT_TRUE(found && userWord == 7 && NumberOf(old) == 2);
    ASSERT_EQ(table.Get("valve", &found, nullptr, &old), kNoErr);
    EXPECT_TRUE(!found && !old);
    EXPECT_TRUE(table.DeleteElement("pump", nullptr, &old));
    EXPECT_EQ(NumberOf(old), 2);
    EXPECT_FALSE(table.DeleteElement("pump"));
    EXPECT_EQ(table.DeleteAll(), 1);
    delete old;
}

TEST(TagDataTable, ReadsWhatAFileHas)
{
    const StartedTypes types;
    // One tag "n" with the value true: version, a list of one type, the value, no attributes.
    const std::string bytes = BytesOf("00000001 00000001 6E  10008000 00000001 00040021 0001 0000 01 00000000");
    // Each shorter cut of the 30 bytes has to fail and leave the table empty.
    for (size_t size = 0; size <= bytes.size(); size++) {
        MemInputBuf buffer(bytes.data(), size);
        JQDataReader reader(&buffer, 0x10008000, nullptr, GetNonSwappingEndianizer(), 0);
        TagDataTable table;
        EXPECT_EQ(table.UnFlatten(&reader, 1) == kNoErr, size == bytes.size()) << size;
        EXPECT_EQ(table.Count(), size == bytes.size());
    }
}
