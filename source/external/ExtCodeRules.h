// What loaded code may do and be called, for this folder.
#pragma once
#include "core/Types.h"
#include <string>

extern int32_t gAllowUndefinedSymbols;  // an object is linked even if something that it calls is missing

bool MayUnloadExtCode();

// Names come from resources and compiled code, and lead to a file: they may not lead to another folder.
bool IsBareFileName(const std::string& text);
