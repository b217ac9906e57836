// Tells compiled program code about the processors, so that it can choose the size of parallel work. All outputs may be
// null.
#pragma once
#include "platform/OrNull.h"
#include <cstdint>

extern "C" {

void JQProcessorHierarchy(OrNull<uint32_t*> total, OrNull<uint32_t*> packages, OrNull<uint32_t*> coresOfPackage, OrNull<uint32_t*> threadsOfCore);
int32_t JQCurrProcessorID();
void JQDataCacheSizesForLevel(uint32_t levelNumber, OrNull<uint32_t*> size, OrNull<uint32_t*> lineSize);  // 0 if there is no such cache
uint32_t JQNumCacheLevels();

}
