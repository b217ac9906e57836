// Dialogs that program code shows: to whoever controls the unit's panel from elsewhere, else as an alert of the host.
#pragma once
#include "core/ServiceRegistry.h"
#include "exec/posted/ExecPostedProc.h"

struct DialogPB {
    uint32_t occurrence, resumption;
    QElement* clump;
    ExecPostedProcRec* record;
    void* pending;  // the number of the question to a remote client, until it is answered
};
struct NButtonDialogPB : DialogPB {
    LStrHandle message, first, second;  // no label: the usual one
    uint8_t* result;                    // of two buttons: 1 for the first one. It may be null
};
struct KnownNButtonDialogPB : DialogPB {
    int32_t parameter;
    int32_t dialog;  // 0 is the only one
    int32_t result;
};

// Each takes its block. 0: the dialog is over; 1: a remote client will answer.
int32_t OneButtonDialogEventProc(void* nButtonDialogPB);
int32_t TwoButtonDialogEventProc(void* nButtonDialogPB);
int32_t KnownNBDialogEventProc(void* knownNButtonDialogPB);

IServiceObject* GetDialogService();  // makes them known to compiled code
