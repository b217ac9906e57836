// A dialog that a program shows to the person who controls the unit's panel from another machine.
#pragma once
#include "components/Forward.h"
#include "text/strings/LString.h"

struct ExecPostedProcRec;

struct RemoteDialog {
    DSHeader* caller = nullptr;  // data space of the program that shows it
    LStrHandle message = nullptr;
    // Labels of the buttons; the first is the default. Null uses the client's own label, or shows no second
    // button.
    ConstPStr first = nullptr, second = nullptr;
    bool asks = false;          // true if the person must choose a button, false if the dialog is only to be read
    ExecPostedProcRec* record = nullptr;  // finished when the client answers
    // Receives the dialog's number while the answer is pending. Set before sending, because the answer clears it.
    void** pending = nullptr;
    // Receive the answer, unless the client disconnects without one. Either may be null.
    uint8_t* tookFirst = nullptr;
    int32_t* button = nullptr;
};
enum RemoteDialogState : int32_t { kNoRemotePanel, kDialogSent, kDialogNotSent };
