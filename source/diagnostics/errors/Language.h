// The language of the engine's texts: that of its resource file. Set once, at the start.
#pragma once
#include "core/Types.h"

int32_t GetJQLanguage();  // 0: English
const char* GetJQLanguageName();
// number: 0: English. The others stand in Language.cpp.
void SetJQLanguage(int32_t number, const char* name);  // name: at most 255 characters

// Both write 256 bytes, and say English for a language that the engine doesn't know.
void GetLanguageCode(int32_t language, PStr code);  // such as "de"; reports an unknown one
extern "C" void GetLangStr(PStr name);              // of the folders with this language's files
