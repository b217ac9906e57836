// Rules for loading and naming outside code, used only in this folder.
#pragma once
#include "core/Types.h"
#include <string>

extern int32_t gAllowUndefinedSymbols;  // if not 0, an object is linked even if it needs missing symbols

bool MayUnloadExtCode();

// Returns true if text is a file name without a folder. Names in resources and compiled code must pass this
// check, so that they can't lead to a file in another folder.
bool IsBareFileName(const std::string& text);
