// Whether a unit can be called in another one's place, and what people are told when it can't.
#pragma once
#include "types/core/descriptors/TDR.h"
#include <string>

// Both are connector panes. The reason is appended to the text, in one sentence.
bool CheckFunctionTypeCompatibility(const TDR& expected, const TDR& actual, std::string* reasonsInOut);
