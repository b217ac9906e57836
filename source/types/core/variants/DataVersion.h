// Compares the engine version that wrote data with the version that changed their format. Versions of one branch are
// ordered as numbers. Branches were developed side by side, though: a change in the older branch reached the newer
// one some builds later.
#pragma once
#include <cstdint>

constexpr uint32_t gJQAPIVersion = 0x10008000;  // the version that this engine writes

// Returns whether data of `dataVersion` were written before the change and must be converted.
bool VersionShouldMutate(uint32_t dataVersion, uint32_t changeVersion);
// Converts a version of the previous branch to the matching version of the current branch. Other versions are
// returned unchanged.
uint32_t GetBranchCompatibleVersion(uint32_t version);
