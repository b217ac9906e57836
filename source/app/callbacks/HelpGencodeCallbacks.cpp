#include "app/callbacks/CallbackTable.h"
#include "core/MgErr.h"

static const RTRoutine kRoutines[] = {
    /*   0 */ ANSWERING(ControlHelpWindow, 0),
    /*   1 */ ANSWERING(GetHelpWindowStatus, 0),
    /*   2 */ ANSWERING(ControlOnlineHelp, kNotSupportedErr),
};
GENCODE_MODULE(HelpCallbacks, 28, help, 3)
