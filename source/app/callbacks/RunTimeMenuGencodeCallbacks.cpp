#include "app/callbacks/CallbackTable.h"
#include "app/interfaces/SmallExports.h"

const RTRoutine gencode::menu::kRoutines[] = {
    /*   0 */ ANSWERING(RTMGetMenuSelection, kNotSupportedErr),
    /*   1 */ ANSWERING(RTMGetMenuItemInfo, kNotSupportedErr),
    /*   2 */ ANSWERING(RTMGetMenuShortcutInfo, kNotSupportedErr),
    /*   3 */ ANSWERING(RTMAddMenuSelOccur, kNotSupportedErr),
    /*   4 */ ERR_ROUTINE(RTMGetCurKQsMenu),
};
GENCODE_MODULE(RunTimeMenuGencodeCallbacks, 29, menu, 5)
