// What clients may change for the whole application, as the folders that obey it see it. Main thread.
#pragma once
#include "files/paths/PathRef.h"

inline constinit int32_t gZCompressLevel = 6;                 // 0 to 9, as zlib counts
inline constinit int32_t gSuppressUpdateNamePreflight = 0;    // members of a library may be renamed without a look at their files
inline constinit Path gPathDefaultErrorHandlerKQ = nullptr;   // the unit that gets errors which nobody handles; null: none
