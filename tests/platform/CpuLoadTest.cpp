/*
 * Checks that the shares read as zero until the load monitor is initialised and add up to 100
 * afterwards; the second round repeats this after uninitialising.
 */
#include "platform/CpuLoad.h"
#include <gtest/gtest.h>

TEST(CpuLoad, IsToldWhileTheMonitorRuns)
{
    for (int i = 0; i < 2; i++) {
        CPUUsage usage{1, 1, 1, 1, 1};
        ThreadTimeGetPrioritizedCPUUsage(&usage);
        EXPECT_EQ(usage.idle + usage.normal, 0);
        CPULoadMonitorInit();
        for (int reading = 0; reading < 2; reading++) {
            ThreadTimeGetPrioritizedCPUUsage(&usage);
            EXPECT_DOUBLE_EQ(usage.idle + usage.normal, 100);
            EXPECT_GE(usage.idle, 0);
        }
        CPULoadMonitorUnInit();
    }
}
