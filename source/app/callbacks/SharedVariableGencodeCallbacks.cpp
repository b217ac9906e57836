#include "app/callbacks/CallbackTable.h"

static const RTRoutine kRoutines[] = {
    /*   0 */ TO_COME(SharedVariableInit),
    /*   1 */ TO_COME(SharedVariableDataPointerInit),
    /*   2 */ TO_COME(SharedVariableDispose),
    /*   3 */ TO_COME(SharedVariableReserve),
    /*   4 */ TO_COME(SharedVariableUnreserve),
    /*   5 */ TO_COME(SharedVariableDataPointerAcquire),
    /*   6 */ TO_COME(SharedVariableDataPointerRelease),
    /*   7 */ TO_COME(SharedVariableProcsRead),
    /*   8 */ TO_COME(SharedVariableProcsWrite),
    /*   9 */ TO_COME(SharedVariableProcsGenErrorString),
    /*  10 */ TO_COME(SharedVariableProcsReserve),
    /*  11 */ TO_COME(SharedVariableProcsUnreserve),
    /*  12 */ TO_COME(SharedVariableRTSharedReserve),
    /*  13 */ TO_COME(SharedVariableRTSharedUnreserve),
    /*  14 */ TO_COME(SharedVariableRTSharedGenErrorString),
    /*  15 */ TO_COME(SharedVariableIndustrialInit),
    /*  16 */ TO_COME(SharedVariableIndustrialDispose),
};
GENCODE_MODULE(SharedVariableCallbacks, 45, sharedvariable, 17)
