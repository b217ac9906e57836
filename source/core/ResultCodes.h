// The engine's errors as results of interface operations, and back. Neither way undoes the other: several codes share one.
#pragma once
#include "core/IUnknown.h"

int32_t MgErrToHResult(MgErr err);
MgErr HResultToMgErr(int32_t result);  // kNoErr for every success; kFailureErr for failures it does not know
