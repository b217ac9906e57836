// What application contexts need of the application and the linker, handed over before the first one opens.
#pragma once
#include "core/MgErr.h"

MgErr ReadAppFacts();  // fills gAppFacts
MgErr StartLinker();
void StopLinker();
MgErr StartClasses();
void StopClasses();
