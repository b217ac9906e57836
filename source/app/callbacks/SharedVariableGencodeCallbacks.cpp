#include "app/callbacks/CallbackTable.h"
#include "variables/io/IONodes.h"
#include "variables/nodes/NodeRoutines.h"
#include "variables/realtime/RTShared.h"

const RTRoutine gencode::sharedvariable::kRoutines[] = {
    /*   0 */ ERR_ROUTINE(SharedVariableInit),
    /*   1 */ ERR_ROUTINE(SharedVariableDataPointerInit),
    /*   2 */ ERR_ROUTINE(SharedVariableDispose),
    /*   3 */ ERR_ROUTINE(SharedVariableReserve),
    /*   4 */ ERR_ROUTINE(SharedVariableUnreserve),
    /*   5 */ ERR_ROUTINE(SharedVariableDataPointerAcquire),
    /*   6 */ ERR_ROUTINE(SharedVariableDataPointerRelease),
    /*   7 */ ERR_ROUTINE(SharedVariableProcsRead),
    /*   8 */ ERR_ROUTINE(SharedVariableProcsWrite),
    /*   9 */ ROUTINE_OR(SharedVariableProcsGenErrorString, 0),
    /*  10 */ ERR_ROUTINE(SharedVariableProcsReserve),
    /*  11 */ ERR_ROUTINE(SharedVariableProcsUnreserve),
    /*  12 */ ROUTINE(SharedVariableRTSharedReserve),
    /*  13 */ ERR_ROUTINE(SharedVariableRTSharedUnreserve),
    /*  14 */ ROUTINE_OR(SharedVariableRTSharedGenErrorString, 0),
    /*  15 */ ERR_ROUTINE(SharedVariableIndustrialInit),
    /*  16 */ ERR_ROUTINE(SharedVariableIndustrialDispose),
};
GENCODE_MODULE(SharedVariableCallbacks, 45, sharedvariable, 17)
