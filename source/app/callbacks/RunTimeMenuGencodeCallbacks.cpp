#include "app/callbacks/CallbackTable.h"

static const RTRoutine kRoutines[] = {
    /*   0 */ TO_COME(RTMGetMenuSelection),
    /*   1 */ TO_COME(RTMGetMenuItemInfo),
    /*   2 */ TO_COME(RTMGetMenuShortcutInfo),
    /*   3 */ TO_COME(RTMAddMenuSelOccur),
    /*   4 */ TO_COME(RTMGetCurKQsMenu),
};
GENCODE_MODULE(RunTimeMenuGencodeCallbacks, 29, menu, 5)
