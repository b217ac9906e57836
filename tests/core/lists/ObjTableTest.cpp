#include "core/lists/ObjTable.h"
#include "core/Temporarily.h"
#include <gtest/gtest.h>
#include <vector>

namespace {

// A table of 4 rows with 8 slots; only row 1 exists.
class ObjTableTest : public testing::Test {
protected:
    ObjTableTest()
    {
        for (uint32_t i = 0; i < 8; i++)
            m_row[i] = AddressOf(&m_row[(i + 1) % 8]);
        Register(&m_object, 8 + 3);
    }

    static uint32_t AddressOf(const void* p) { return uint32_t(reinterpret_cast<uintptr_t>(p)); }
    void Register(ObjTableObject* object, uint32_t number)
    {
        object->number = number;
        m_row[number % 8] = AddressOf(object);
        ObjTableNoteNumber(object);
    }

    uint32_t m_row[8];
    uint32_t* m_rows[4] = {nullptr, m_row};
    const Temporarily<uint32_t**> m_table{&gObjTable, m_rows};
    const Temporarily<int32_t> m_height{&gObjTableHeightLog2, 2}, m_width{&gObjTableWidthLog2, 3};
    ObjTableObject m_object{};
};

TEST_F(ObjTableTest, OneMarkAtATime)
{
    EXPECT_EQ(ObjTableTryMark(&m_object), 1);
    EXPECT_EQ(ObjTableTryMark(&m_object), 0);
    ObjTableUnmark(&m_object);
    EXPECT_EQ(m_row[3], AddressOf(&m_object));
    EXPECT_EQ(ObjTableTryMark(&m_object), 1);
    m_row[3] |= kObjTableRemoving;
    ObjTableUnmark(&m_object);
    EXPECT_EQ(m_row[3], AddressOf(&m_object) | kObjTableRemoving);
    EXPECT_EQ(ObjTableTryMark(&m_object), 0);
}

TEST_F(ObjTableTest, ObjectsWithoutASlotAreRefused)
{
    ObjTableObject other{20};  // belongs to a row that doesn't exist
    ObjTableNoteNumber(&other);
    EXPECT_EQ(ObjTableTryMark(&other), 0);
    ObjTableUnmark(&other);
    gObjTable = nullptr;
    EXPECT_EQ(ObjTableTryMark(&m_object), 0);
    ObjTableUnmark(&m_object);
}

// Callers may pass any number as a refnum. The table must not read from such an address, nor change.
TEST_F(ObjTableTest, RefnumsThatAreNoObjectChangeNothing)
{
    // The worst case: slot 1 holds a link to slot 2, and that address is noted under slot 1's number.
    auto* link = reinterpret_cast<ObjTableObject*>(m_row[1]);
    link->number = 8 + 1;
    ObjTableNoteNumber(link);

    const std::vector<uint32_t> before(m_row, m_row + 8);
    for (uint32_t refnum : {0u, 1u, 4u, 0xFFFFFFFCu, m_row[1], AddressOf(&m_object) + 1, AddressOf(&m_object) + 2})
        EXPECT_EQ(ObjTableTryMark(reinterpret_cast<void*>(refnum)), 0) << refnum;
    EXPECT_EQ(std::vector<uint32_t>(m_row, m_row + 8), before);
}

}  // namespace
