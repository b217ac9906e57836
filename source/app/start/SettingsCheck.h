// Tells the user of settings that have no effect.
#pragma once
#include <string>

void TellOfUnknownSettings();  // most are misspelt
void TellOfBadSetting(const std::string& name, const std::string& explanation);  // also of what doesn't happen because of it
void TellWhyNoProgramStarts();  // says nothing if the settings ask for no program
