// Program units as execution reaches them. The start provides it.
#pragma once
#include "exec/interfaces/IExecKQ.h"

IExecKQ* GetExecKQ();
