// The data spaces of the trace, by small numbers, and the events about them. A tool reads what the numbers mean from descriptions
// that the log ends with.
#pragma once
#include "core/MgErr.h"

struct DSHeader;
struct QElement;

[[nodiscard]] MgErr InitTracedSpaces();
void UninitTracedSpaces();

void AddTracedSpace(DSHeader* header);     // unless it has a number, or units aren't traced. Any thread; so below
void RemoveTracedSpace(DSHeader* header);  // its description goes to the log, if that is on
void ForgetTracedSpaces();
void LogTracedSpaces();                    // the descriptions of all

extern int32_t gLogKQEvents;  // the log is on

// On the threads that run the units.
void TraceSuspension(const QElement* clump);
void TraceResumption(const QElement* clump);
void TraceExit(const QElement* callee);
