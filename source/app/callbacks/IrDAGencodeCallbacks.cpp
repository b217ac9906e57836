/*
 * Answers each infrared call of a program with kProtocolErr, whatever its arguments.
 */
#include "app/callbacks/CallbackTable.h"
#include "net/NetErrors.h"

const RTRoutine gencode::irda::kRoutines[] = {
    /*   0 */ ANSWERING(IrdaCreateListener, kProtocolErr),
    /*   1 */ ANSWERING(IrdaDiscover, kProtocolErr),
    /*   2 */ ANSWERING(IrdaOpenConCover, kProtocolErr),
};
GENCODE_MODULE(IrDACallbacks, 35, irda, 3)
