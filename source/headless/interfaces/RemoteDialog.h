// A dialog of program code on its way to the person who controls the unit's panel from elsewhere.
#pragma once
#include "headless/interfaces/Forward.h"
#include "text/strings/LString.h"

struct ExecPostedProcRec;

struct RemoteDialog {
    DSHeader* caller;           // of the program that shows it
    LStrHandle message;
    ConstPStr first, second;    // labels of the buttons, the first one being the default; null: the client's own, or no button
    bool asks;                  // the person chooses; else he has only read it
    ExecPostedProcRec* record;  // ends with the client's answer
    void** pending;             // where the request is kept meanwhile: set before it is sent, since the answer clears it
    // Where the answer goes, unless the client goes without one. Either may be null.
    uint8_t* tookFirst;
    int32_t* button;
};
enum RemoteDialogState : int32_t { kNoRemotePanel, kDialogSent, kDialogNotSent };
