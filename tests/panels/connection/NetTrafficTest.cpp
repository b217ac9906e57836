/*
 * Checks how bytes noted by the second are added up into intervals, how far back they are kept and
 * what is left after a long silence.
 */
#include "panels/connection/NetTraffic.h"
#include <gtest/gtest.h>

using Bytes = std::vector<uint32_t>;

TEST(NetTraffic, IsAddedUpByIntervals)
{
    NetTraffic traffic;
    EXPECT_EQ(traffic.Since(0, 500, 5).start, 500u) << "without traffic the interval must begin now";
    traffic.Add(10, 100);
    traffic.Add(20, 100);
    traffic.Add(5, 107);
    const NetTraffic::Load all = traffic.Since(0, 500, 5);
    EXPECT_EQ(all.start, 100u);
    // Counted from 100 in steps of 5, seconds 100 to 104 give 10 + 20 = 30 and seconds 105 to 109
    // give 5.
    EXPECT_EQ(all.bytes, (Bytes{30, 5}));
    EXPECT_EQ(traffic.Since(101, 500, 5).bytes, Bytes{5});
    EXPECT_TRUE(traffic.Since(108, 500, 5).bytes.empty());
}

TEST(NetTraffic, IsKeptForTheLastSeconds)
{
    NetTraffic traffic;
    for (uint32_t second = 1; second <= 300; second++)
        traffic.Add(1, second);
    const NetTraffic::Load load = traffic.Since(0, 300, 1);
    // 240 seconds are kept, so with 300 as the last one the first is 61.
    EXPECT_EQ(load.start, 61u);
    EXPECT_EQ(load.bytes, Bytes(240, 1));
}

TEST(NetTraffic, OfAClientWhoHardlySaysAnythingIsThatOfADay)
{
    NetTraffic traffic;
    traffic.Add(1, 1000000);
    traffic.Add(2, 2000000);
    EXPECT_EQ(traffic.Since(0, 2000001, 1).bytes, Bytes{2});
}
