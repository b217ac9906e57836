// The numbers of FPGA resources, which the library of that hardware gives. Any thread may call.
#pragma once
#include "core/Types.h"

int32_t GetResourceIndex(char* name);      // -1: there is no such library
int32_t ReleaseResourceIndex(char* name);  // the same, else 0
