// A log of what ran and when, for finding the cause of a failure. The setting "statusLogPath" names the file,
// and "writeToStatusLogFile" turns the log off. Call on the thread of the main loop.
#pragma once
#include "core/Types.h"

// Writes a line of at most 1000 bytes, formatted as by SPrintf: %p is a PStr. The first line of a run renames
// the previous log to ".bk".
void RecordStatusPrintf(const char* format, ...);
void RecordStatusPStr(ConstPStr line);  // does nothing unless the setting "numStatusItemsToLog" is on
void EndStatusLog();                     // the next line starts a new log
