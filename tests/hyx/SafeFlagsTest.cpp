/*
 * Tests single bits in a set wider than 32 bits, and that each flag is one shared object however
 * often it is requested.
 */
#include "hyx/SafeFlags.h"
#include <gtest/gtest.h>

TEST(SafeFlags, TestsOneBitOfMany)
{
    const CPUFeatures features(0x4180000000);  // bits 31, 32 and 38
    EXPECT_TRUE(features & CPUFeatures::SafeFlagsGlobal<31>());
    EXPECT_TRUE(features & CPUFeatures::SafeFlagsGlobal<38>());
    EXPECT_FALSE(features & CPUFeatures::SafeFlagsGlobal<37>());
    EXPECT_EQ(&CPUFeatures::SafeFlagsGlobal<31>(), &CPUFeatures::SafeFlagsGlobal<31>());
}
