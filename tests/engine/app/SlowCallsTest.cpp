// The main loop releases resources of ended programs. It must not wait when a device or server is slow to answer such a call.
#include "components/SlowCalls.h"
#include "core/threads/ThEvent.h"
#include "core/threads/ThThread.h"
#include "engine/support/RunningEngine.h"
#include <atomic>
#include <memory>

class SlowCallsOfTheMainLoop : public RunningEngine {};

TEST_F(SlowCallsOfTheMainLoop, KeepNeitherItNorEachOther)
{
    struct State {
        std::atomic<bool> hangs = true, hasReturned = false, isNextMade = false, wasOnMainLoop = false;
    };
    const auto state = std::make_shared<State>();
    MakeSlowCall([state] {
        state->wasOnMainLoop = ThIsStartUpThread();
        constexpr int32_t kMost = 20'000;  // a limit, as the call would block the main loop for ever if it ran there
        for (int32_t ms = 0; state->hangs && ms < kMost; ms++)
            ThSleep(1);
        state->hasReturned = true;
    });
    EXPECT_FALSE(state->hasReturned);
    MakeSlowCall([state] { state->isNextMade = true; });
    for (LongWait wait; !state->isNextMade && wait.GoesOn();)
        ThSleep(1);
    EXPECT_TRUE(state->isNextMade);
    EXPECT_FALSE(state->hasReturned);
    EXPECT_FALSE(state->wasOnMainLoop);
    state->hangs = false;
    for (LongWait wait; !state->hasReturned && wait.GoesOn();)
        ThSleep(1);
    EXPECT_TRUE(state->hasReturned);
}
