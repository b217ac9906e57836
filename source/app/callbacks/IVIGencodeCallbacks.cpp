/*
 * Ties IVI attribute and session calls in programs to their routines; exceptions come back as
 * error codes.
 */
#include "app/callbacks/CallbackTable.h"
#include "instruments/ivi/IVIAttributes.h"
#include "instruments/ivi/IVIDowncast.h"

const RTRoutine gencode::ivi::kRoutines[] = {
    /*   0 */ ERR_ROUTINE(IVIAttributeDSTM),
    /*   1 */ ERR_ROUTINE(IVIPrepareDowncastSesn),
    /*   2 */ ERR_ROUTINE(IVICookieToSesnDSTM),
};
GENCODE_MODULE(IVICallbacks, 8, ivi, 3)
