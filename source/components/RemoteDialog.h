// A dialog of program code on its way to the person who controls the unit's panel from elsewhere.
#pragma once
#include "components/Forward.h"
#include "text/strings/LString.h"

struct ExecPostedProcRec;

struct RemoteDialog {
    DSHeader* caller = nullptr; // of the program that shows it
    LStrHandle message = nullptr;
    ConstPStr first = nullptr, second = nullptr;  // labels of the buttons, the first one being the default; null: the client's own, or no button
    bool asks = false;          // the person chooses; else he has only read it
    ExecPostedProcRec* record = nullptr;  // ends with the client's answer
    void** pending = nullptr;   // where its number is kept meanwhile: set before it is sent, since the answer clears it
    // Where the answer goes, unless the client goes without one. Either may be null.
    uint8_t* tookFirst = nullptr;
    int32_t* button = nullptr;
};
enum RemoteDialogState : int32_t { kNoRemotePanel, kDialogSent, kDialogNotSent };
