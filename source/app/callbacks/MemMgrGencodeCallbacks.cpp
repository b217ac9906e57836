#include "app/callbacks/CallbackTable.h"
#include <cstring>
#include "core/memory/MemoryManager.h"

const RTRoutine gencode::memmgr::kRoutines[] = {
    /*   0 */ ERR_ROUTINE(DSDisposeHandle),
    /*   1 */ ERR_ROUTINE(DSDisposePtr),
    /*   2 */ ROUTINE(DSNewHClr),
    /*   3 */ ROUTINE(DSNewPClr),
    /*   4 */ ROUTINE(ClearMem),
    /*   5 */ ROUTINE(SwapBlock),
    /*   6 */ BARE_ROUTINE(std::memmove),
};
GENCODE_MODULE(MemMgrGencodeCallbacks, 17, memmgr, 7)
