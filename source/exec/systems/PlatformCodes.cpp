/*
 * Looks up the code for a pair of system and processor in one constant table, and tests codes
 * against a second, separate list.
 */
#include "exec/systems/PlatformCodes.h"
#include <algorithm>

struct Platform {
    JQAppCPUTarget cpu;
    JQAppOSTarget os;
    QuadChar code;
};
// A code doesn't identify one target: kOSWin64 gives "wx64" with kCPUX86 and with kCPUX64.
static constexpr Platform kPlatforms[] = {
    {kCPUPowerPC, kOSVxWorks, MakeQuadChar("POWE")}, {kCPUPowerPC, kOSCarbon, MakeQuadChar("POWX")},
    {kCPUX86, kOSWin32, MakeQuadChar("i386")},       {kCPUX86, kOSPharLap, MakeQuadChar("i386")},
    {kCPUX86, kOSLinux, MakeQuadChar("ux86")},       {kCPUX86, kOSCarbon, MakeQuadChar("m386")},
    {kCPUX86, kOSWin64, MakeQuadChar("wx64")},       {kCPUSparc, kOSSolaris1, MakeQuadChar("sprc")},
    {kCPUSparc, kOSSolaris2, MakeQuadChar("sprc")},  {kCPUARM, kOSLinux, MakeQuadChar("ARM ")},
    {kCPUX64, kOSWin64, MakeQuadChar("wx64")},
};

// Kept apart from the table above: "sprc" is only there, "PWNT" only here.
static constexpr QuadChar kHosts[] = {
    MakeQuadChar("i386"), MakeQuadChar("wx64"), MakeQuadChar("ux86"), MakeQuadChar("m386"), MakeQuadChar("PWNT"),
    MakeQuadChar("axwn"), MakeQuadChar("axlx"), MakeQuadChar("axdu"), MakeQuadChar("ARM "),
};

QuadChar GetPlatformCodeForTarget(JQAppOSTarget os, JQAppCPUTarget cpu)
{
    // Both fields must match, as kOSCarbon alone could mean "POWX" or "m386".
    auto platform = std::ranges::find_if(kPlatforms, [=](const Platform& p) { return p.os == os && p.cpu == cpu; });
    return platform == std::end(kPlatforms) ? 0 : platform->code;
}

int32_t IsKnownHostPlatformCode(QuadChar platform) { return std::ranges::find(kHosts, platform) != std::end(kHosts); }
