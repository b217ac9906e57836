// Which names are those of resource files: the application's extension lists say so.
#pragma once
#include "files/paths/PathRef.h"

// The file type by the name's extension, 0 when there is none.
QuadChar HasRezExt(OrNull<ConstPath> path);
QuadChar PStrHasRezExt(ConstPStr name);
// Cuts the name before its last dot; the number of characters cut. With a type other than 0 only an extension of it.
int32_t PStrStripRezExt(PStr nameInOut, QuadChar typeOrAny);
MgErr PStrAppendRezExt(PStr nameInOut, QuadChar typeOrNone);  // cut at 255 characters
