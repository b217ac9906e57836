// Gets and releases the numbers of FPGA resources from the library for that hardware. Any thread may call.
#pragma once
#include "core/Types.h"

int32_t GetResourceIndex(char* name);      // returns -1 if the library isn't installed
int32_t ReleaseResourceIndex(char* name);  // returns 0, or -1 if the library isn't installed
