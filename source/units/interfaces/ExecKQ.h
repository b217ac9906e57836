// The interface through which execution uses program units. It is registered at the start.
#pragma once
#include "exec/interfaces/IExecKQ.h"

IExecKQ* GetExecKQ();
