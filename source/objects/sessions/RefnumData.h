// What flattened refnums of library-defined types begin with: where their class can be found again.
#pragma once
#include "objects/sessions/GenClass.h"

// A class of which only data tell is registered without its procedures unless its library is there and names them.
[[nodiscard]] MgErr GMRegisterClassFromFlatInfo(const TDROMId& id, int32_t convention, const std::string& library, const std::string& provider);
