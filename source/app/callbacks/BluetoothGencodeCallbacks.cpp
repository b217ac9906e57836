#include "app/callbacks/CallbackTable.h"

static const RTRoutine kRoutines[] = {
    /*   0 */ TO_COME(BtCreateListener),
    /*   1 */ TO_COME(BtDiscoverCover),
    /*   2 */ TO_COME(BtOpenConCover),
};
GENCODE_MODULE(BluetoothCallbacks, 40, bluetooth, 3)
