// The marks that the debugger sets in running units, and what happens when a run reaches them.
#pragma once
#include "exec/interfaces/IDebuggee.h"

IDebuggee* GetDebuggee();  // one for all data spaces; registered as a component at start-up

// If true, the highlight state is kept in queue elements instead of nodes.
extern bool gNewStyleNodeDebug;
