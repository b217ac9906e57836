// Allocates memory in which loaded code can run (platform/Processor.h). A failure counts like that of any other
// allocation. Free the memory with CodeMemoryDispose.
#pragma once
#include <cstdint>

void* NewCodeMemory(uint32_t size);  // filled with zero; null if there is no room
