#include "units/CallerCalleeIter.h"
#include "units/UnitsFixture.h"

class CallerCalleeIterTest : public UnitsTest {
protected:
    std::unique_ptr<Gexon> m_unit = Unit(kStandardKQ), m_first = Unit(kStandardKQ), m_second = Unit(kStandardKQ);
};

TEST_F(CallerCalleeIterTest, SeesWhatIsAddedOnTheWay)
{
    ASSERT_EQ(m_unit->InsertCallee(m_first.get(), kListEnd), kNoErr);
    std::vector<Gexon*> seen;
    for (CalleeListIter it(m_unit.get()); Gexon* callee = it.GetKQ(); it.NextKQ()) {
        seen.push_back(callee);
        if (m_unit->CalleeIndex(m_second.get()) < 0) {
            ASSERT_EQ(m_unit->InsertCallee(m_second.get(), kListEnd), kNoErr);
        }
    }
    EXPECT_EQ(seen, (std::vector{m_first.get(), m_second.get()}));
}

TEST_F(CallerCalleeIterTest, PassesOverMissingUnits)
{
    for (Gexon* caller : {(Gexon*)nullptr, m_first.get(), (Gexon*)nullptr, m_second.get()})
        ASSERT_EQ(m_unit->InsertCaller(caller, kListEnd), kNoErr);
    CallerListIter all(m_unit.get()), present(m_unit.get(), true);
    EXPECT_EQ(all.GetKQ(), nullptr);
    EXPECT_EQ(all.CountKQs(), 4);
    EXPECT_EQ(all.GetNthKQ(3), m_second.get());
    EXPECT_EQ(present.GetKQ(), m_first.get());
    EXPECT_EQ(present.NextKQ(), m_second.get());
    EXPECT_EQ(present.NextKQ(), nullptr);
    EXPECT_EQ(present.Reset(), m_first.get());
    EXPECT_EQ(present.CountKQs(), 2);
    EXPECT_EQ(present.GetNthKQ(1), m_second.get());
    EXPECT_EQ(present.GetNthKQ(2), nullptr);
    EXPECT_EQ(m_lines.Take(), std::vector<DebugLine>());
    EXPECT_EQ(present.GetNthKQ(3), nullptr);
    EXPECT_EQ(present.GetNthKQ(-1), nullptr);
    EXPECT_EQ(m_lines.Take().size(), 2u);
}
