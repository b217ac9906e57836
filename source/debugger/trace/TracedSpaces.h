// Numbers the data spaces in the trace, and logs events about them. The log ends with descriptions from which a tool learns
// what the numbers mean.
#pragma once
#include "core/MgErr.h"

struct DSHeader;
struct QElement;

[[nodiscard]] MgErr InitTracedSpaces();
void UninitTracedSpaces();

// Numbers a data space, unless it has a number or units aren't traced. Any thread may call this and the functions that
// follow.
void AddTracedSpace(DSHeader* header);
void RemoveTracedSpace(DSHeader* header);  // writes its description to the log, if that is on
void ForgetTracedSpaces();
void LogTracedSpaces();                    // writes the descriptions of all data spaces

extern int32_t gLogKQEvents;  // not 0 while the log is on

// Called on the threads that run the units.
void TraceSuspension(const QElement* clump);
void TraceResumption(const QElement* clump);
void TraceExit(const QElement* callee);
