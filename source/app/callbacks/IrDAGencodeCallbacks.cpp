#include "app/callbacks/CallbackTable.h"

static const RTRoutine kRoutines[] = {
    /*   0 */ TO_COME(IrdaCreateListener),
    /*   1 */ TO_COME(IrdaDiscover),
    /*   2 */ TO_COME(IrdaOpenConCover),
};
GENCODE_MODULE(IrDACallbacks, 35, irda, 3)
