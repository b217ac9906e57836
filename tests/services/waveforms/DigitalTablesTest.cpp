#include "services/waveforms/DigitalTables.h"
#include "core/memory/MemoryManager.h"
#include "support/DebugLines.h"
#include <gtest/gtest.h>
#include <string>
#include <vector>

namespace {

// A table with a digit for each stored sample, and the numbers of the samples at which the signals change.
struct Table {
    Table(const std::string& states, const std::vector<int32_t>& transitions = {}, int32_t signals = 1)
    {
        const size_t size = states.size();
        table.data = reinterpret_cast<DigitalTable::Data**>(DSNewHClr(uint32_t(8 + size)));
        (*table.data)->samples = int32_t(size) / signals;
        (*table.data)->signals = signals;
        for (size_t i = 0; i < size; i++)
            (*table.data)->states[i] = uint8_t(states[i] - '0');
        if (transitions.empty())
            return;
        table.transitions = reinterpret_cast<DigitalTable::Transitions**>(DSNewHClr(uint32_t(4 + 4 * transitions.size())));
        (*table.transitions)->count = int32_t(transitions.size());
        std::copy(transitions.begin(), transitions.end(), (*table.transitions)->samples);
    }
    ~Table() { DSDisposeHandle(table.data), DSDisposeHandle(table.transitions); }
    Table(const Table&) = delete;

    bool operator==(const Table& other) const
    {
        const int32_t answer = CmpDigitalTableData(84, &table, 84, &other.table);
        EXPECT_EQ(CmpDigitalTableData(84, &other.table, 84, &table), answer);
        return !answer;
    }
    bool Is(uint8_t value) const { return !CmpDigitalTableData(33, &value, 84, &table); }

    DigitalTable table{};
};

TEST(DigitalTables, AreEqualWhenEachSampleIs)
{
    EXPECT_TRUE(Table("") == Table(""));
    EXPECT_TRUE(Table("0011") == Table("0011"));
    EXPECT_FALSE(Table("0011") == Table("0010"));
    EXPECT_FALSE(Table("0011") == Table("001"));
    EXPECT_FALSE(Table("0011") == Table("0011", {}, 2));
    EXPECT_FALSE(Table("0") == Table(""));
    EXPECT_TRUE(Table("01", {0, 5}) == Table("000001"));
    EXPECT_FALSE(Table("01", {0, 5}) == Table("000011"));
    EXPECT_TRUE(Table("011", {0, 3, 5}) == Table("0011", {0, 1, 3, 5}));
    EXPECT_FALSE(Table("011", {0, 3, 5}) == Table("01", {0, 5}));
}

TEST(DigitalTables, AreTrueOrFalseWhenAllStatesAre)
{
    EXPECT_TRUE(Table("0330").Is(0) && Table("1441").Is(1));
    EXPECT_FALSE(Table("0330").Is(1) || Table("1442").Is(1) || Table("").Is(0) || Table("").Is(1));
}

TEST(DigitalTables, DamagedOnesAreEmpty)
{
    Table table("01");
    (*table.table.data)->samples = 1000000;
    EXPECT_TRUE(table == Table(""));
    Table shortList("011", {0});
    (*shortList.table.transitions)->count = 3;
    EXPECT_TRUE(shortList == Table("0"));
    EXPECT_TRUE(Table("0", {INT32_MAX}) == Table("00", {INT32_MAX, INT32_MAX}));  // the first table ends after one sample
    DebugLines lines;
    EXPECT_EQ(CmpDigitalTableData(84, &table.table, 10, &table.table), 1);
    EXPECT_EQ(lines.Take().size(), 1u);
}

}  // namespace
