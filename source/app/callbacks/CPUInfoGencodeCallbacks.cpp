#include "app/callbacks/CallbackTable.h"

static const RTRoutine kRoutines[] = {
    /*   0 */ TO_COME(JQProcessorHierarchy),
    /*   1 */ TO_COME(JQCurrProcessorID),
    /*   2 */ TO_COME(JQDataCacheSizesForLevel),
    /*   3 */ TO_COME(JQNumCacheLevels),
};
GENCODE_MODULE(CPUInfoGencodeCallbacks, 47, cpuinfo, 4)
