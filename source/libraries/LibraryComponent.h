// The interface through which units, the linker and the server use libraries.
#pragma once
#include "linker/LinkerImports.h"
#include "platform/OutsideApi.h"

IJQLibrary* GetJQLibraryInterface();

CPP_API bool KQNotInAccessScope(OrNull<Gexon*> caller, OrNull<Gexon*> callee);  // true: the callee's library forbids the call
