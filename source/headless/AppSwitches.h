// Switches that clients may change for the whole application. Use them on the main thread only.
#pragma once
#include "files/paths/PathRef.h"

inline constinit int32_t gZCompressLevel = 6;                 // compression level of zlib, 0 to 9
inline constinit int32_t gSuppressUpdateNamePreflight = 0;    // if not 0, members of a library may be renamed without checking their files
inline constinit Path gPathDefaultErrorHandlerKQ = nullptr;   // unit that receives errors that no other code handles; null if none
