// Which engine version wrote data, and whether that was before a change of their format. Versions of one branch
// are ordered as numbers. Branches ran side by side, though: what the older branch changed came to the newer one
// some builds later.
#pragma once
#include <cstdint>

constexpr uint32_t gJQAPIVersion = 0x10008000;  // what this engine writes

// Whether data of that version lack the change, and have to be converted.
bool VersionShouldMutate(uint32_t dataVersion, uint32_t changeVersion);
// The running branch's version that matches one of the branch before it; others as they are.
uint32_t GetBranchCompatibleVersion(uint32_t version);
