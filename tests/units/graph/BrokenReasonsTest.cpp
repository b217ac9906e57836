#include "units/graph/BrokenReasons.h"
#include "units/graph/UnitsWithData.h"

class BrokenReasonsTest : public UnitsWithData {};

TEST_F(BrokenReasonsTest, ThereIsOneForUnitsThatCallEachOther)
{
    Gexon *const first = UnitOf(UnitWithData("A")), *const second = UnitOf(UnitWithData("B"));
    Calls("A>B B>A");
    for (Gexon* unit : {first, second})
        unit->SetExecState(kKQBad, false);
    std::vector<std::string> reasons;
    EXPECT_EQ(GetKQBrokenReasons(first, &reasons), kNoErr);
    ASSERT_EQ(reasons.size(), 1u);
    EXPECT_TRUE(reasons[0].starts_with("A "));
}
