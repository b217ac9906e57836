// Shows dialogs for program code. If a remote client controls the unit's panel, it shows the dialog.
// Otherwise the host shows an alert.
#pragma once
#include "core/ServiceRegistry.h"
#include "exec/posted/ExecPostedProc.h"

struct DialogPB {
    uint32_t occurrence, resumption;
    QElement* clump;
    ExecPostedProcRec* record;
    void* pending;  // number of the question sent to a remote client, until it answers
};
struct NButtonDialogPB : DialogPB {
    LStrHandle message, first, second;  // a button without a label gets the usual one
    uint8_t* result;                    // with two buttons: 1 if the first one was pressed; may be null
};
struct KnownNButtonDialogPB : DialogPB {
    int32_t parameter;
    int32_t dialog;  // always 0, the only known dialog
    int32_t result;
};

// Each takes the parameter block named by its argument. Returns 0 if the dialog is over, and 1 if a remote
// client will answer later.
int32_t OneButtonDialogEventProc(void* nButtonDialogPB);
int32_t TwoButtonDialogEventProc(void* nButtonDialogPB);
int32_t KnownNBDialogEventProc(void* knownNButtonDialogPB);

IServiceObject* GetDialogService();  // registers the dialog functions for compiled code
