// Charts that get one waveform at a time.
#include "engine/support/EchoViewers.h"

// Runs swells.kq and joins the waveforms from the chart's updates, which must equal the three
// expected ones in order, without a gap or a repetition.
TEST_F(PanelClientsOfTheEngine, SeeEachWaveformThatAChartGets)
{
    enum { kSwellingWave = 1, kWavesDrawn = 3, kTable = 12 };
    Gexon* const unit = Load("swells.kq");
    unit->SetPurgeability(false);
    PanelClient& viewer = Connect();
    const uint32_t ref = Show(viewer, "swells.kq");
    TakeControlAndRun(viewer, ref);
    std::string expected, drawn;
    for (uint32_t i = 0; i < kWavesDrawn; i++)
        expected += echoes::Wave(i, 100 + 2 * i);
    while (drawn.size() < expected.size()) {
        const PanelClient::Message message = HearUntil(viewer, kFPControlValue);
        const uint32_t length = message.header.args[1], charts = message.header.args[2];
        // Updates of other controls, and those that bring nothing for a chart, don't count.
        if (message.header.args[0] != kSwellingWave || !charts)
            continue;
        // The chart's part follows a table of 12 bytes and the value itself; its first two words
        // aren't samples.
        const std::string chart = message.data.substr(kTable + length);
        drawn += chart.substr(2 * sizeof(uint32_t));
    }
    EXPECT_EQ(drawn, expected);
    RunUntil([=] { return !IsActive(unit); });
}
