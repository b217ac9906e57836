/*
 * Checks the unit queries that execution code makes through the IExecKQ interface: answers for a
 * null unit, the kind of a clone, marks on callers and the layout of the connector pane. The units
 * are built directly, and the interface is asked about them by pointer.
 */
#include "units/interfaces/ExecKQ.h"
#include "components/ICallerCalleeListIter.h"
#include "types/kinds/numbers/TDBasicNumeric.h"
#include "types/kinds/containers/TDFunction.h"
#include "units/KQKinds.h"
#include "units/UnitsFixture.h"

class ExecKQTest : public UnitsTest {
protected:
    IExecKQ& m_units = *GetExecKQ();
};

TEST_F(ExecKQTest, AnswersForAMissingUnit)
{
    EXPECT_EQ(m_units.GetDSHeader(nullptr), nullptr);
    EXPECT_EQ(m_units.GetInstrState(nullptr), KQInstrState());
    EXPECT_EQ(m_units.GetLinkObjWatcherForKQ(nullptr), nullptr);
    m_units.DeleteLinkObjWatcher(nullptr);
}

TEST_F(ExecKQTest, TakesAClonesKindOfUnitFromItsOriginal)
{
    StandardKQ original(Named({"Unit"}));
    StandardKQ clone(original, Named({"Unit", "1"}));
    clone.m_flags3 = kKQClone;
    clone.m_clone.original = &original;
    EXPECT_FALSE(m_units.IsSystemKQ(&clone));
    // Set after the clone was made, so the clone cannot have copied it; the true answer below has
    // to come through m_clone.original.
    original.m_persistFlags2 = kKQSystem;
    EXPECT_TRUE(m_units.IsSystemKQ(&clone));
    EXPECT_FALSE(m_units.IsADialogResourceKQ(&clone));  // the unit is of another kind
}

TEST_F(ExecKQTest, MarksTheCallersOfAUnit)
{
    const auto callee = Unit(kStandardKQ), caller = Unit(kStandardKQ, "Caller");
    ASSERT_EQ(callee->InsertCaller(caller.get(), kListEnd), kNoErr);
    m_units.SetKQRerunConstProcMaskForAllCallers(callee.get());
    EXPECT_EQ(m_units.GetInstrState(caller.get()), kKQRerunConstants);
    // The mark goes to the caller alone; the callee that was named keeps a clear state.
    EXPECT_EQ(m_units.GetInstrState(callee.get()), KQInstrState());
    m_units.SetKQRerunConstProcMask(caller.get(), false);
    EXPECT_EQ(m_units.GetInstrState(caller.get()), KQInstrState());

    ICallerCalleeListIter* const callers = m_units.GetCallerListIter(callee.get(), true);
    EXPECT_EQ(callers->GetKQ(), caller.get());
    callers->Dispose();
}

TEST_F(ExecKQTest, CountsTheTerminalsOfThePane)
{
    const auto unit = Unit(kStandardKQ);
    TDWFunction pane(nullptr);
    pane << GetiL() << GetfD();
    unit->SetCPTM(TDRFunction(pane));
    EXPECT_EQ(m_units.CPTMNumParams(unit.get()), 2);
    // Parameters count from 0: index 1 is the double, hence 8 bytes, while the int32 at index 0
    // would take 4.
    EXPECT_EQ(m_units.CPTMParamDataSize(unit.get(), 1), 8);
}
