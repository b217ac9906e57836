// Memory where code can run (platform/Processor.h), for whoever loads some. Lacking it counts like any other memory.
// CodeMemoryDispose gives it back.
#pragma once
#include <cstdint>

void* NewCodeMemory(uint32_t size);  // cleared. Null: there is no room
