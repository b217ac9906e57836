// Stops all clocks of the engine until the end of the scope. The test moves them with AdvanceClock.
#pragma once
#include "platform/Clock.h"

struct HeldClock {
    HeldClock() { HoldClock(true); }
    ~HeldClock() { HoldClock(false); }
    HeldClock(const HeldClock&) = delete;
};
