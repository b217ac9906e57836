#include "app/callbacks/CallbackTable.h"

static const RTRoutine kRoutines[] = {
    /*   0 */ TO_COME(ControlHelpWindow),
    /*   1 */ TO_COME(GetHelpWindowStatus),
    /*   2 */ TO_COME(ControlOnlineHelp),
};
GENCODE_MODULE(HelpCallbacks, 28, help, 3)
