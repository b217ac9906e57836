// Buttons that return by themselves once the program has seen that they were pressed.
#include "engine/support/PanelClients.h"

namespace {

// Checks that a button which a program reads goes back to 0 by itself, and that each press counts
// once. SetUp loads clicks.kq and has it end after five presses. One test sets the button directly
// in the unit, the other one presses it as a connected client.
enum ClicksTerminal : int32_t { kButton, kEnough, kPresses };

class LatchedButtons : public PanelClientsOfTheEngine {
protected:
    void SetUp() override
    {
        PanelClientsOfTheEngine::SetUp();
        m_unit = Load("clicks.kq");
        m_unit->SetPurgeability(false);
        Set(m_unit, kEnough, kAll);
    }

    static constexpr int32_t kAll = 5;
    Gexon* m_unit = nullptr;
};

}  // namespace

TEST_F(LatchedButtons, CountOncePerPress)
{
    ASSERT_EQ(ContextRunKQ(m_unit, 0, false, 0), kNoErr);
    for (int32_t press = 1; press <= kAll; press++) {
        Set(m_unit, kButton, uint8_t(1));
        RunUntil([=, this] { return Get(m_unit, kPresses) == press; });
        EXPECT_EQ(Get<uint8_t>(m_unit, kButton), 0);
    }
    RunUntil([this] { return !IsActive(m_unit); });
    // The program has ended, so a press that was counted twice would show here.
    EXPECT_EQ(Get(m_unit, kPresses), kAll);
}

TEST_F(LatchedButtons, ReturnWhereTheyArePressed)
{
    PanelClient& viewer = Connect();
    const uint32_t ref = Show(viewer, "clicks.kq");
    TakeControlAndRun(viewer, ref);
    (void)HearUntil(viewer, kFPControlGranted);
    // The client must be told that the button is back at 0. Values of other controls, such as the
    // count, are skipped.
    for (int32_t press = 1; press <= kAll; press++) {
        viewer.SayOf(ref, kFPSetControlValues, "\1", {kButton, 1, 0});
        PanelClient::Message message;
        do
            message = HearUntil(viewer, kFPControlValue);
        while (message.header.args[0] != kButton);
        EXPECT_EQ(message.data, std::string(1, '\0'));
        RunUntil([=, this] { return Get(m_unit, kPresses) == press; });
    }
    RunUntil([this] { return !IsActive(m_unit); });
}
