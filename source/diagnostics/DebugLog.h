// The files that messages are kept in. Whoever writes holds the lock of the debug tools, or is about to end the process.
#pragma once
#include "core/threads/StackChain.h"
#include "diagnostics/DebugTools.h"

// Moves the log of the run before aside, opens that of this run, and reads what the settings say about logging.
void InitDbgLogFile(DbgInfoSettings* settings);
void ReadLogLimits(DbgInfoSettings* settings);  // the plain ones of these settings

// What runs here, and when. description and rcs may be null.
void WriteDbgLogHeader(StringOutput* output, OrNull<const char*> description, OrNull<const char*> rcs);
// detail 0: names of functions, too.
void PrintStackCrawl(const StackChain& chain, StringOutput* output, bool detail);
