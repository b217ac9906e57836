#include "app/callbacks/CallbackTable.h"
#include "variables/io/IONodes.h"
#include "variables/nodes/NodeRoutines.h"
#include "variables/realtime/RTShared.h"

const RTRoutine gencode::sharedvariable::kRoutines[] = {
    /*   0 */ ROUTINE(SharedVariableInit),
    /*   1 */ ROUTINE(SharedVariableDataPointerInit),
    /*   2 */ ROUTINE(SharedVariableDispose),
    /*   3 */ ROUTINE(SharedVariableReserve),
    /*   4 */ ROUTINE(SharedVariableUnreserve),
    /*   5 */ ROUTINE(SharedVariableDataPointerAcquire),
    /*   6 */ ROUTINE(SharedVariableDataPointerRelease),
    /*   7 */ ROUTINE(SharedVariableProcsRead),
    /*   8 */ ROUTINE(SharedVariableProcsWrite),
    /*   9 */ AsRTRoutine(Guarded<&SharedVariableProcsGenErrorString, 0>),
    /*  10 */ ROUTINE(SharedVariableProcsReserve),
    /*  11 */ ROUTINE(SharedVariableProcsUnreserve),
    /*  12 */ ROUTINE(SharedVariableRTSharedReserve),
    /*  13 */ ROUTINE(SharedVariableRTSharedUnreserve),
    /*  14 */ AsRTRoutine(Guarded<&SharedVariableRTSharedGenErrorString, 0>),
    /*  15 */ ROUTINE(SharedVariableIndustrialInit),
    /*  16 */ ROUTINE(SharedVariableIndustrialDispose),
};
GENCODE_MODULE(SharedVariableCallbacks, 45, sharedvariable, 17)
