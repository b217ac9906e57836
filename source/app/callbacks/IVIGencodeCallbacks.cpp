#include "app/callbacks/CallbackTable.h"
#include "instruments/ivi/IVIAttributes.h"
#include "instruments/ivi/IVIDowncast.h"

const RTRoutine gencode::ivi::kRoutines[] = {
    /*   0 */ ROUTINE(IVIAttributeDSTM),
    /*   1 */ ROUTINE(IVIPrepareDowncastSesn),
    /*   2 */ ROUTINE(IVICookieToSesnDSTM),
};
GENCODE_MODULE(IVICallbacks, 8, ivi, 3)
