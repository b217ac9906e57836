#include "remotecall/client/ForeignRefs.h"
#include <gtest/gtest.h>

// All engines count their events from the same number, so equal numbers of two engines mean different events.
TEST(ForeignRefs, GoBackOnlyToTheEngineThatGaveThem)
{
    constexpr uint32_t kEvent = 0x00300000, kIP = 0x0A000001;
    const ForeignRefs::Engine engines[] = {{kIP, 3363}, {kIP, 3364}, {kIP + 1, 3363}};
    ForeignRefs refs;
    for (const ForeignRefs::Engine& giver : engines) {
        const uint32_t here = refs.Received(giver, kEvent);
        EXPECT_EQ(refs.Received(giver, kEvent), here);
        for (const ForeignRefs::Engine& receiver : engines)
            EXPECT_EQ(refs.Sent(receiver, here), receiver == giver ? kEvent : 0);
    }
}
