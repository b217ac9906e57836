#include "services/events/PanelActivity.h"
#include "components/IEditor.h"
#include "components/IFrontPanelExec.h"
#include <gtest/gtest.h>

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
    uint8_t pending, needsUpdate;
    uint8_t value, isRead, updates;  // afterwards
};
class LatchedBool : public testing::TestWithParam<LatchCase> {};

}  // namespace

TEST_P(LatchedBool, GoesBackWhenItWasRead)
{
    const LatchCase& c = GetParam();
    Panels panels;
    BoolLatch latch{0, c.pending, c.needsUpdate, 0, nullptr};
    ASSERT_EQ(ThMutexCreate(&latch.lock, nullptr), kNoErr);
    uint8_t data[] = {9, 9, 9, 9};
    EXPECT_EQ(LatchedBoolTxDataHasBeenRead(nullptr, 1, &latch, 1, 2, c.control, data, c.modes, 1), kNoErr);
    EXPECT_EQ(data[3], c.value);
    EXPECT_EQ(latch.isRead, c.isRead);
    EXPECT_EQ(panels.updates, c.updates);
    ThMutexDestroy(latch.lock);
}

INSTANTIATE_TEST_SUITE_P(Panel, LatchedBool, testing::Values(
    LatchCase{"RestsAlready",  0, 1, 0, 0, 9, 0, 0}, LatchCase{"RestsPressed", 3, 1, 0, 0, 9, 0, 0},
    LatchCase{"Released",      1, 1, 0, 0, 0, 1, 1}, LatchCase{"PressedAgain", 2, 1, 0, 0, 1, 1, 1},
    LatchCase{"PanelKnows",    1, 1, 1, 0, 0, 1, 0}, LatchCase{"PanelAsks",    1, 1, 1, 1, 0, 1, 1},
    LatchCase{"StillHeld",     1, 5, 0, 0, 9, 1, 0}),
    [](const auto& info) { return info.param.name; });
