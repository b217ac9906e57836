/*
 * Checks from where on the points of a chart are sent to a host. Send hands the packet builder the
 * position reached so far, and the builder moves it on; clearing a chart reaches the same list
 * through the Protocol fake and sets it back.
 */
#include "panels/updates/ExtraDCOInfo.h"
#include "components/IRTProtocol.h"
#include "exec/panel/DisplayPacket.h"
#include "panels/units/DSPackage.h"
#include "support/ChartedKQ.h"
#include "support/DebugLines.h"

namespace {

// Keeps what would have been sent to a host about the charts.
struct Protocol : IRTProtocol {
    void EJQClearChartHistoryXValue(DataSpace* dataSpace, int32_t element, int32_t chart) override
    {
        (void)sent.ResetPreviousXValue(dataSpace, element, chart);
    }
    EJQExtraDCOInfoList sent;
};

class SentCharts : public testing::Test {
protected:
    SentCharts() { Component<IRTProtocol>::Provide(&m_protocol); }
    ~SentCharts() override { Component<IRTProtocol>::Provide(nullptr); }

    uint32_t Send()
    {
        // The span refers to the list's own storage, so what the packet builder writes into it is
        // still there for the next Send.
        const std::span<uint32_t> sent = m_protocol.sent.GetPreviousXValues(m_unit.dataSpace, 0);
        DisplayPacket packet;
        EXPECT_EQ(BuildPacketForOpScheduleUpdateDCODisplay(m_unit.dataSpace, 0, 0, sent, &packet), kNoErr);
        return sent[0];
    }

    Charted m_unit;
    Protocol m_protocol;
};

}  // namespace

TEST_F(SentCharts, GoOnWhereTheHostIs)
{
    m_unit.Write({1, 2, 3});
    EXPECT_EQ(Send(), 3u);
    m_unit.Write({4});
    EXPECT_EQ(Send(), 4u);
    EXPECT_TRUE(m_protocol.sent.GetPreviousXValues(m_unit.dataSpace, 1).empty());
}

TEST_F(SentCharts, BeginAgainWhenTheyAreCleared)
{
    DebugLines lines;
    m_unit.Write({1, 2, 3});
    EXPECT_EQ(Send(), 3u);
    EXPECT_EQ(ClearChartHistoryOfDCO(m_unit.dataSpace, 0, 1), kArgErr);
    EXPECT_EQ(ClearChartHistoryOfDCO(m_unit.dataSpace, 1, 0), kArgErr);
    // Both calls fail, but only the one for the missing element logs a line.
    EXPECT_EQ(lines.Take(), (std::vector<DebugLine>{{kDWarn, "dcoIdx out of bounds"}}));
    EXPECT_EQ(m_unit.Chart().history.filled, 3);
    ASSERT_EQ(ClearChartHistoryOfDCO(m_unit.dataSpace, 0, 0), kNoErr);
    EXPECT_EQ(m_unit.Chart().history.filled, 0);
    m_unit.Write({9});
    // The count starts anew: one point since the clearing gives 1, whereas it went on from 3 to 4
    // in the test above.
    EXPECT_EQ(Send(), 1u);
}
