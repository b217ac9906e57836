// A log of what ran when, for whoever looks for the reason of a failure: the setting "statusLogPath" names its file, and
// "writeToStatusLogFile" turns it off. On the main loop's thread.
#pragma once
#include "core/Types.h"

// A line, formatted as SPrintf does it; at most 1000 bytes. The first one of a run moves the former log to ".bk".
void RecordStatusPrintf(const char* format, ...);  // as of SPrintf: %p is a PStr
void RecordStatusPStr(ConstPStr line);  // only when the setting "numStatusItemsToLog" asks for such lines
void EndStatusLog();                     // the next line begins a new run
