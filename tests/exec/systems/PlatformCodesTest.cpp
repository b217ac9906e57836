/*
 * Checks which code belongs to a pair of operating system and processor, with 0 for pairs that
 * have none, and which codes are known as those of hosts.
 */
#include "exec/systems/PlatformCodes.h"
#include <gtest/gtest.h>

TEST(PlatformCodes, NameTheCodeOfATarget)
{
    EXPECT_EQ(GetPlatformCodeForTarget(kOSVxWorks, kCPUPowerPC), MakeQuadChar("POWE"));
    EXPECT_EQ(GetPlatformCodeForTarget(kOSVxWorks, kCPUX86), 0u);
    EXPECT_EQ(GetPlatformCodeForTarget(kOSWin64, kCPUX86), GetPlatformCodeForTarget(kOSWin64, kCPUX64));
    EXPECT_EQ(GetPlatformCodeForTarget(kOSInvalid, kCPUInvalid), 0u);
}

TEST(PlatformCodes, ThisTargetIsNoHost)
{
    EXPECT_EQ(IsKnownHostPlatformCode(MakeQuadChar("ARM ")), 1);
    EXPECT_EQ(IsKnownHostPlatformCode(0x41524D00), 0);
    EXPECT_EQ(IsKnownHostPlatformCode(MakeQuadChar("POWE")), 0);
}
