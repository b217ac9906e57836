// The language of the engine's texts, which is the language of its resource file. Set once, at start-up.
#pragma once
#include "core/Types.h"

int32_t GetJQLanguage();  // returns 0 for English
const char* GetJQLanguageName();
// number is 0 for English; Language.cpp has the other numbers. name has at most 255 characters.
void SetJQLanguage(int32_t number, const char* name);

// Both write 256 bytes. They give English for a language that the engine doesn't know.
void GetLanguageCode(int32_t language, PStr code);  // gives a code such as "de"; reports an unknown language
extern "C" void GetLangStr(PStr name);              // gives the name of the folders that hold this language's files
