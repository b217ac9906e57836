// A viewer sends back the refnums on its panel, also when only a number beside them was changed.
#include "engine/support/PanelClients.h"
#include "exec/panel/PanelData.h"

namespace {

class PanelRefs : public PanelClientsOfTheEngine {
protected:
    void TearDown() override
    {
        for (Gexon* const program : m_programs) {
            EXPECT_EQ(ContextResetKQ(program->m_execution.DataBlock(), 0), kNoErr);
            RunUntil([=] { return !IsActive(program); });
            RemoveUnit(program);
        }
        PanelClientsOfTheEngine::TearDown();
    }
    // Runs a program that has an event of its own, and returns that event.
    uint32_t EventOf(const char* program)
    {
        Gexon* const unit = m_programs.emplace_back(Load("offers.kq", program));
        EXPECT_EQ(ContextRunKQ(unit, 0, false, 0), kNoErr);
        uint32_t event = 0;
        RunUntil([&] { return (event = Get<uint32_t>(unit, 0)) != 0; });
        return event;
    }

private:
    std::vector<Gexon*> m_programs;
};

}  // namespace

TEST_F(PanelRefs, LeadToWhatIsShown)
{
    enum { kEvent, kError };
    Gexon* const unit = Load("rings.kq");
    unit->SetPurgeability(false);
    const uint32_t shown = EventOf("one.kq"), other = EventOf("two.kq");
    PanelClient& viewer = Connect();
    const uint32_t ref = Show(viewer, "rings.kq");
    viewer.SayOf(ref, kFPRequestControl);
    (void)HearUntil(viewer, kFPControlGranted);
    for (const uint32_t sent : {shown, other}) {
        uint32_t set = shown;
        EXPECT_EQ(SwapOperateValue(unit->m_execution.DataBlock()->Header(), kEvent, &set), kNoErr);
        EXPECT_EQ(DCOOperateValueChanged(unit->m_execution.DataBlock()->Header(), kEvent, true), kNoErr);
        viewer.SayOf(ref, kFPSetControlValues, Word(sent), {kEvent, sizeof sent, 0});
        viewer.Say(kFPPing);
        (void)HearUntil(viewer, kFPPingReply);
        EXPECT_EQ(Get<uint32_t>(unit, kEvent), sent == shown ? shown : 0u);
    }
}
