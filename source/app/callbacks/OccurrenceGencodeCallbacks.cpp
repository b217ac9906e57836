#include "app/callbacks/CallbackTable.h"
#include "core/signals/Occurrence.h"
#include "exec/systems/ESystem.h"

const RTRoutine gencode::occurrence::kRoutines[] = {
    /*   0 */ ERR_ROUTINE(Occur),
    /*   1 */ ROUTINE(AllocOccur),
    /*   2 */ ERR_ROUTINE(DeallocOccur),
    /*   3 */ ROUTINE(AllocOccurHdlr),
    /*   4 */ ERR_ROUTINE(DeallocOccurHdlr),
    /*   5 */ ERR_ROUTINE(CancelOnOccur),
    /*   6 */ ERR_ROUTINE(FireOccurHdlr),
    /*   7 */ ERR_ROUTINE(BindOccurHdlr),
    /*   8 */ ROUTINE_OR(HandlerTimedOut, 0),
    /*   9 */ ERR_ROUTINE(OnOccurrence),
    /*  10 */ ERR_ROUTINE(OnOccurrenceWithTimeoutForExec),
    /*  11 */ ERR_ROUTINE(OnOccurrenceAndOccurAtTimeForExec),
    /*  12 */ ROUTINE(AllocOccurHdlrStrict),
};
GENCODE_MODULE(OccurrenceGencodeCallbacks, 15, occurrence, 13)
