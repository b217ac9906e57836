/*
 * Lets programs ask about processors and caches; if the question for the current processor throws,
 * the answer is 0.
 */
#include "app/callbacks/CallbackTable.h"
#include "config/CPURoutines.h"

const RTRoutine gencode::cpuinfo::kRoutines[] = {
    /*   0 */ ROUTINE(JQProcessorHierarchy),
    /*   1 */ ROUTINE_OR(JQCurrProcessorID, 0),
    /*   2 */ ROUTINE(JQDataCacheSizesForLevel),
    /*   3 */ ROUTINE(JQNumCacheLevels),
};
GENCODE_MODULE(CPUInfoGencodeCallbacks, 47, cpuinfo, 4)
