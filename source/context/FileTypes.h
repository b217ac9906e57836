// Who opens files of which type, when somebody asks the application to open one. On the main loop's thread.
#pragma once
#include "core/Types.h"
#include "files/paths/PathRef.h"

class JQContext;

using OpenFileProc = MgErr (*)(const PathRef& file, JQContext* context, int16_t flags);

// kArgErr, reported: the type has one already. The start hands them over.
[[nodiscard]] MgErr RegisterFileTypeHandler(QuadChar type, OpenFileProc open);  // types: "JQIN" and the like, as in loading/OpenInstrument.cpp
MgErr UnregisterFileTypeHandler(QuadChar type, OpenFileProc open);  // kArgErr: it is not that type's
OpenFileProc FindFileTypeHandler(QuadChar type);                    // null: nobody opens such files
