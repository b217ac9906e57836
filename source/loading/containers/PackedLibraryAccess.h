// The loaded library that a name or a unit belongs to. Main thread.
#pragma once
#include "headless/interfaces/Forward.h"
#include <string>

class LinkObj;

LinkObj* FindLoadedPackedLibrary(const std::string& library, JQContext* context);  // by its file's name
bool IsKQHiddenInPackedLibrary(const Gexon* unit);                                 // it lies in one, and isn't exported
