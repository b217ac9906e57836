// The default value of a class that is named by its file.
#pragma once
#include "classes/objects/UDClassInst.h"
#include "files/paths/PathRef.h"
#include "linker/graph/LoadState.h"
#include "platform/OutsideApi.h"

// Loads the class and returns its default value. Any thread may call. After an error *value is the
// default value of the class from which all others are derived; but if the engine ends during the
// call, *value doesn't change. loadOptions are 32-bit masks, as LoadStateFlagsFromMask takes them.
OUTSIDE_API extern "C" MgErr JQClassDefaultInstanceFromPath(ConstPath path, uint32_t appRef, int32_t loadOptions, UDClassInstPtr* value);
