// What the settings file says and the engine doesn't know. Most of it is misspelt, and what was meant doesn't hold.
#pragma once

void TellOfUnknownSettings();
void TellWhyNoProgramStarts();  // unless the settings say so
