// Sets up what application contexts need from the application, the linker and the classes. Call before the
// first context opens.
#pragma once
#include "core/MgErr.h"

MgErr ReadAppFacts();  // fills gAppFacts
MgErr StartLinker();
void StopLinker();
MgErr StartClasses();
void StopClasses();
