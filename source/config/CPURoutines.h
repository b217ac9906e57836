// What compiled program code asks about the processors, to size parallel work. Each output may be null.
#pragma once
#include "platform/OrNull.h"
#include <cstdint>

extern "C" {

void JQProcessorHierarchy(OrNull<uint32_t*> total, OrNull<uint32_t*> packages, OrNull<uint32_t*> coresOfPackage, OrNull<uint32_t*> threadsOfCore);
int32_t JQCurrProcessorID();
void JQDataCacheSizesForLevel(uint32_t levelNumber, OrNull<uint32_t*> size, OrNull<uint32_t*> lineSize);  // zeros: there is no such cache
uint32_t JQNumCacheLevels();

}
