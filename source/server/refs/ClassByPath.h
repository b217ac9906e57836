// A value of a class whose file somebody names.
#pragma once
#include "classes/objects/UDClassInst.h"
#include "files/paths/PathRef.h"
#include "linker/graph/LoadState.h"
#include "platform/OutsideApi.h"

// Loads the class and gives its default value, to any thread. After an error the value is one of the class that all others
// descend from; when the engine ends meanwhile, it stays. Options as 32-bit masks have them.
OUTSIDE_API extern "C" MgErr JQClassDefaultInstanceFromPath(ConstPath path, uint32_t appRef, int32_t loadOptions, UDClassInstPtr* value);
