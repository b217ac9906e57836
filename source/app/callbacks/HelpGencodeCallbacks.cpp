/*
 * Answers calls about help windows with 0, and online help with kNotSupportedErr.
 */
#include "app/callbacks/CallbackTable.h"
#include "core/MgErr.h"

const RTRoutine gencode::help::kRoutines[] = {
    /*   0 */ ANSWERING(ControlHelpWindow, 0),
    /*   1 */ ANSWERING(GetHelpWindowStatus, 0),
    /*   2 */ ANSWERING(ControlOnlineHelp, kNotSupportedErr),
};
GENCODE_MODULE(HelpCallbacks, 28, help, 3)
