#include "exec/panel/DCOTransfer.h"
#include "loading/UnitTesting.h"

namespace {

class RunUnitTest : public UnitTest {
protected:
    static constexpr int32_t kStep = 0, kTotal = 1;  // of addone

    static void SetStep(Gexon* unit, int32_t value)
    {
        EXPECT_EQ(WriteDCOTransferData(unit->m_execution.dataBlock->Header(), kStep, &value, kTransferPanel, nullptr, nullptr, 0), kNoErr);
    }
    static int32_t Total(Gexon* unit)
    {
        int32_t value = -1;
        EXPECT_EQ(ReadDCOTransferData(unit->m_execution.dataBlock->Header(), kTotal, &value, kTransferAlways, nullptr, nullptr), kNoErr);
        return value;
    }
};

}  // namespace

TEST_F(RunUnitTest, TurnsInputsIntoOutputsAndIsIdleAgain)
{
    JQContext* context = Open("Cell");
    Gexon* const unit = MustLoad("addone.kq", context);
    for (const int32_t step : {41, -1}) {
        SetStep(unit, step);
        ASSERT_EQ(ContextRunKQ(unit, 0, 0, 0), kNoErr) << testing::PrintToString(m_lines.Take());
        EXPECT_EQ(ContextRunKQ(unit, 0, 0, 0), kKQWrongStateErr);
        FinishRuns({unit});
        EXPECT_EQ(Total(unit), step + 1);
        EXPECT_EQ(unit->m_execution.GetKQExecState(), uint32_t(kKQIdle));
    }
    Remove(unit);
    CloseJQContextObj(&context);
}
