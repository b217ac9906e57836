/*
 * Answers each Bluetooth call of a program with kProtocolErr, whatever its arguments, without
 * touching any device.
 */
#include "app/callbacks/CallbackTable.h"
#include "net/NetErrors.h"

const RTRoutine gencode::bluetooth::kRoutines[] = {
    /*   0 */ ANSWERING(BtCreateListener, kProtocolErr),
    /*   1 */ ANSWERING(BtDiscoverCover, kProtocolErr),
    /*   2 */ ANSWERING(BtOpenConCover, kProtocolErr),
};
GENCODE_MODULE(BluetoothCallbacks, 40, bluetooth, 3)
