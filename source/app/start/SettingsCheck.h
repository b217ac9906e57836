// Reports settings in the settings file that the engine doesn't know. Most are misspelt, so they have no
// effect.
#pragma once

void TellOfUnknownSettings();
void TellWhyNoProgramStarts();  // says nothing if the settings ask for no program
