#include "app/callbacks/CallbackTable.h"

static const RTRoutine kRoutines[] = {
    /*   0 */ TO_COME(IVIAttributeDSTM),
    /*   1 */ TO_COME(IVIPrepareDowncastSesn),
    /*   2 */ TO_COME(IVICookieToSesnDSTM),
};
GENCODE_MODULE(IVICallbacks, 8, ivi, 3)
