// What the debugger has marked in running units, and what happens there.
#pragma once
#include "exec/interfaces/IDebuggee.h"

IDebuggee* GetDebuggee();  // one for all data spaces; the start provides it as the component

// Queue elements carry the highlight state instead of nodes.
extern bool gNewStyleNodeDebug;
