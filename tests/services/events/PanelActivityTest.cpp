#include "services/events/PanelActivity.h"
#include "components/IEditor.h"
#include "components/IFrontPanelExec.h"
#include "core/threads/ThEvent.h"
#include "exec/panel/StatusLock.h"
#include <atomic>
#include <gtest/gtest.h>
#include <optional>
#include <thread>

namespace {

struct Panels : IEditor, IFrontPanelExec {
    Panels()
    {
        Component<IEditor>::Provide(this);
        Component<IFrontPanelExec>::Provide(this);
    }
    ~Panels()
    {
        Component<IEditor>::Provide(nullptr);
        Component<IFrontPanelExec>::Provide(nullptr);
    }
    bool IsBoolTracking(DSHeader*, int32_t control) override { return control == 5; }
    MgErr QueueUpdate(DSHeader*, int32_t, int32_t, UpdateKind) override { return updates++, kNoErr; }

    int32_t updates = 0;
};

struct LatchCase {
    const char* name;
    uint32_t modes;
    int32_t control;
    uint8_t hasTransferData, updatePending;
    uint8_t value, changedOnPanel, updates;  // the expected state afterwards
};
class LatchedBool : public testing::TestWithParam<LatchCase> {};

}  // namespace

TEST_P(LatchedBool, GoesBackWhenItWasRead)
{
    const LatchCase& c = GetParam();
    Panels panels;
    FPDCOStatus status{};
    status.hasTransferData = c.hasTransferData;
    status.updatePending = c.updatePending;
    uint8_t data[] = {9, 9, 9, 9};
    EXPECT_EQ(LatchedBoolTxDataHasBeenRead(nullptr, 1, &status, 1, 2, c.control, data, c.modes, 1), kNoErr);
    EXPECT_EQ(data[3], c.value);
    EXPECT_EQ(status.changedOnPanel, c.changedOnPanel);
    EXPECT_EQ(panels.updates, c.updates);
}

// At this moment, the panel may be about to write the button's value.
TEST(LatchedBoolLock, WaitsForThePanel)
{
    FPDCOStatus status{};
    uint8_t value = 1;
    std::atomic<bool> isBack = false;
    std::optional<StatusLock> panel(&status);
    std::thread program([&] {
        EXPECT_EQ(LatchedBoolTxDataHasBeenRead(nullptr, 1, &status, 0, 0, 1, &value, 1, 0), kNoErr);
        isBack = true;
    });
    ThSleep(20);
    EXPECT_FALSE(isBack);
    EXPECT_EQ(value, 1);
    panel.reset();
    program.join();
    EXPECT_EQ(value, 0);
}

INSTANTIATE_TEST_SUITE_P(Panel, LatchedBool, testing::Values(
    LatchCase{"RestsAlready",  0, 1, 0, 0, 9, 0, 0}, LatchCase{"RestsPressed", 3, 1, 0, 0, 9, 0, 0},
    LatchCase{"Released",      1, 1, 0, 0, 0, 1, 1}, LatchCase{"PressedAgain", 2, 1, 0, 0, 1, 1, 1},
    LatchCase{"PanelKnows",    1, 1, 1, 0, 0, 1, 0}, LatchCase{"PanelAsks",    1, 1, 1, 1, 0, 1, 1},
    LatchCase{"StillHeld",     1, 5, 0, 0, 9, 1, 0}),
    [](const auto& info) { return info.param.name; });
