#include "components/BeingClosed.h"
#include "platform/Clock.h"
#include <gtest/gtest.h>

// Each comparison takes 100 ms, as it may on a busy machine.
struct SlowKey {
    bool operator==(const SlowKey&) const
    {
        s_comparisons++;
        AdvanceClock(100);
        return true;
    }
    static inline int s_comparisons = 0;
};

TEST(BeingClosed, IsAwaitedForASecondOnAnyMachine)
{
    BeingClosed<SlowKey> closed;
    const BeingClosed<SlowKey>::Mark mark = closed.Begin({});
    closed.Await({});
    EXPECT_LE(SlowKey::s_comparisons, 10);
}
