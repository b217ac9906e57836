// Proxy callers: data spaces without code that represent outside code which calls a unit. The call
// record lies behind the header, followed by a value for each terminal. The header's callerWord
// refers to the data space that is called.
#pragma once
#include "exec/dataspace/DSHeader.h"

extern CodeProc gKQProxyCallerCodePtrs[kCodeProcs];  // shared by all proxy callers
void KQProxyInitCodePtrProc(DSHeader* header);

// For every kind of proxy. EmptyKQRetryProc and EmptyKQResumeProc return the element that runs the
// proxy from its start.
QElement* EmptyKQRetryProc(DSHeader* header);
QElement* EmptyKQResumeProc(DSHeader* header);
int32_t EmptyKQDisposeProc(DSHeader* header);
