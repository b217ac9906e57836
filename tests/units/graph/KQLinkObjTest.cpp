#include "units/graph/UnitsWithData.h"

class KQLinkObjTest : public UnitsWithData {};

TEST_F(KQLinkObjTest, TheProbesOfAUnitBelongToIt)
{
    Gexon *const unit = UnitOf(UnitWithData("Unit")), *const probe = Unit("Probe");
    unit->m_instrState |= kKQDebugCapable;
    unit->m_execution.dataBlock->Header()->probeUnits = probe;
    const AutoLinkObjFlags mark(1, AutoLinkObjFlags::kTransient);
    EXPECT_EQ(unit->m_linkObj->MarkApp(mark.Mask(), 0), 2u);
    EXPECT_TRUE(probe->m_linkObj->HasFlags(mark.Mask()));
    unit->m_execution.dataBlock->Header()->probeUnits = nullptr;
}
