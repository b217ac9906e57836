// Proxy callers: data spaces without code that stand in for whoever calls a unit from outside. Their call record lies behind
// the header, and behind it a value for each terminal; the header's caller word names the data space that they call.
#pragma once
#include "exec/dataspace/DSHeader.h"

extern CodeProc gKQProxyCallerCodePtrs[kCodeProcs];  // which all of them share
void KQProxyInitCodePtrProc(DSHeader* header);

// For every kind of proxy: the element that runs it from its start.
QElement* EmptyKQRetryProc(DSHeader* header);
QElement* EmptyKQResumeProc(DSHeader* header);
int32_t EmptyKQDisposeProc(DSHeader* header);
