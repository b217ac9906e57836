// Recognises resource files by their names' extensions, using the application's extension lists.
#pragma once
#include "files/paths/PathRef.h"

extern "C" {

// Return the file type for the name's extension, or 0.
QuadChar HasRezExt(OrNull<ConstPath> path);
QuadChar PStrHasRezExt(ConstPStr name);
// Removes the last extension from the name, and returns the number of characters removed. If typeOrAny isn't 0,
// removes only an extension of that type.
int32_t PStrStripRezExt(PStr nameInOut, QuadChar typeOrAny);
MgErr PStrAppendRezExt(PStr nameInOut, QuadChar typeOrNone);  // the result is cut at 255 characters

}
