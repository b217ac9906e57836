// Compiled units use GPIB boards and image drivers.
#include "engine/support/RunningEngine.h"
#include "external/Installed.h"
#include "instruments/ImageSessions.h"
#include "support/Texts.h"

using BoardsRunTest = RunningEngine;

// The unit checks itself: it receives the cookie of a camera session registered here, and its
// terminal 3 gives the line of a failed check, or 0 if there was none.
TEST_F(BoardsRunTest, RoutinesHaveTheirPlaces)
{
    InstallModule("camera.out");
    uint32_t cookie = 0;
    ASSERT_EQ(OculRegisterNewSesn(PText("camera"), 0, 7, &cookie), kNoErr);
    Gexon* const unit = Load("boards.kq");
    Set(unit, 2, cookie);
    RunToEnd(unit);
    EXPECT_EQ(Get(unit, 3), 0) << "a check failed in the program; this is its line";
    RemoveUnit(unit);
}
