// Functions that open files when the application is asked to open one, by the file's type. Call only on the main
// loop's thread.
#pragma once
#include "core/Types.h"
#include "files/paths/PathRef.h"

class JQContext;

using OpenFileProc = MgErr (*)(const PathRef& file, JQContext* context, int16_t flags);

// Called by the start of the engine. Types are texts such as "JQIN" (see loading/OpenInstrument.cpp). Returns
// kArgErr, and reports it, if the type has a function already.
[[nodiscard]] MgErr RegisterFileTypeHandler(QuadChar type, OpenFileProc open);
MgErr UnregisterFileTypeHandler(QuadChar type, OpenFileProc open);  // returns kArgErr if the type has another function
OpenFileProc FindFileTypeHandler(QuadChar type);                    // null if there is none
