// The files of the debug log. Callers must hold the lock of the debug tools, unless they are about to end the
// process.
#pragma once
#include "core/threads/StackChain.h"
#include "diagnostics/DebugTools.h"

// Renames the log of the last run, opens a new one, and reads the settings for logging.
void InitDbgLogFile(DbgInfoSettings* settings);
void ReadLogLimits(DbgInfoSettings* settings);  // reads only the settings that are plain numbers

// Writes the application's name and version and the time. description and rcs may be null.
void WriteDbgLogHeader(StringOutput* output, OrNull<const char*> description, OrNull<const char*> rcs);
// Prints the call stack. Function names are only included if `detail` is false.
void PrintStackCrawl(const StackChain& chain, StringOutput* output, bool detail);
