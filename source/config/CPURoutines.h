// What compiled program code asks about the processors, to size parallel work. Each output may be null.
#pragma once
#include <cstdint>

extern "C" {

void JQProcessorHierarchy(uint32_t* total, uint32_t* packages, uint32_t* coresOfPackage, uint32_t* threadsOfCore);
int32_t JQCurrProcessorID();
void JQDataCacheSizesForLevel(uint32_t level, uint32_t* size, uint32_t* lineSize);  // zeros: there is no such cache
uint32_t JQNumCacheLevels();

}
