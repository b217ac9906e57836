/*
 * Ties the slot numbers for GPIB calls in compiled programs to the instrument routines. Each entry
 * uses ROUTINE, so if one throws, the program gets null or nothing back and no error code. A
 * routine that has to report a failure must therefore do so itself, before it returns.
 */
#include "app/callbacks/CallbackTable.h"
#include "instruments/gpib/GPIBBoards.h"
#include "instruments/gpib/GPIBCalls.h"
#include "instruments/gpib/GPIBStrings.h"

const RTRoutine gencode::gpib::kRoutines[] = {
    /*   0 */ ROUTINE(ParseAddressString),
    /*   1 */ ROUTINE(ParseMiscString),
    /*   2 */ ROUTINE(GPIBUnitAccess),
    /*   3 */ ROUTINE(TradGPIBWrite),
    /*   4 */ ROUTINE(TradGPIBRead),
    /*   5 */ ROUTINE(TradGPIBClr),
    /*   6 */ ROUTINE(TradGPIBTrg),
    /*   7 */ ROUTINE(TradGPIBWait),
    /*   8 */ ROUTINE(TradGPIBStatus),
    /*   9 */ ROUTINE(TradGPIBSPoll),
    /*  10 */ ROUTINE(TradGPIBMisc),
    /*  11 */ ROUTINE(TradGPIBInit),
    /*  12 */ ROUTINE(GPIB4882),
    /*  13 */ ROUTINE(GPIB4882WaitSRQ),
    /*  14 */ ROUTINE(MakeAddress),
    /*  15 */ ROUTINE(SetGPIBTimeout),
};
GENCODE_MODULE(GPIBCallbacks, 6, gpib, 16)
