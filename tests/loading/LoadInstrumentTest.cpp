#include "loading/UnitTesting.h"

using LoadInstrumentTest = UnitTest;

TEST_F(LoadInstrumentTest, MakesAUnitOfAFile)
{
    JQContext* context = Open("Cell");
    MgErr err = kNoErr;
    Gexon* const unit = Load("addone.kq", context, &err);
    ASSERT_EQ(err, kNoErr) << testing::PrintToString(m_lines.Take());
    ASSERT_TRUE(unit);
    EXPECT_EQ(unit->Kind(), kStandardKQ);
    EXPECT_EQ(FindKQByIdentity(unit->m_identity), unit);
    EXPECT_TRUE(unit->m_execution.codeBlock && unit->m_execution.dataBlock);
    Remove(unit);
    CloseJQContextObj(&context);
}
