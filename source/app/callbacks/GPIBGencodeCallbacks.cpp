#include "app/callbacks/CallbackTable.h"
#include "instruments/gpib/GPIBBoards.h"

static const RTRoutine kRoutines[] = {
    /*   0 */ TO_COME(ParseAddressString),
    /*   1 */ TO_COME(ParseMiscString),
    /*   2 */ ROUTINE(GPIBUnitAccess),
    /*   3 */ TO_COME(TradGPIBWrite),
    /*   4 */ TO_COME(TradGPIBRead),
    /*   5 */ TO_COME(TradGPIBClr),
    /*   6 */ TO_COME(TradGPIBTrg),
    /*   7 */ TO_COME(TradGPIBWait),
    /*   8 */ TO_COME(TradGPIBStatus),
    /*   9 */ TO_COME(TradGPIBSPoll),
    /*  10 */ TO_COME(TradGPIBMisc),
    /*  11 */ TO_COME(TradGPIBInit),
    /*  12 */ TO_COME(GPIB4882),
    /*  13 */ TO_COME(GPIB4882WaitSRQ),
    /*  14 */ TO_COME(MakeAddress),
    /*  15 */ TO_COME(SetGPIBTimeout),
};
GENCODE_MODULE(GPIBCallbacks, 6, gpib, 16)
