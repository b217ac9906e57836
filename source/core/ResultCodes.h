// Converts error codes to results of interface operations, and back. Several codes share one result, so converting
// back may give a different code.
#pragma once
#include "core/IUnknown.h"

int32_t MgErrToHResult(MgErr err);
MgErr HResultToMgErr(int32_t result);  // kNoErr for every success; kFailureErr for an unknown failure
