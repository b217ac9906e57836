// Checks whether one unit can be called instead of another, and explains to the user why not.
#pragma once
#include "types/core/descriptors/TDR.h"
#include <string>

// Both types are connector panes. If they are not compatible, appends the reasons to *reasonsInOut as one sentence.
bool CheckFunctionTypeCompatibility(const TDR& expected, const TDR& actual, std::string* reasonsInOut);
