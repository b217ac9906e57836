#include "app/callbacks/CallbackTable.h"
#include "core/signals/Occurrence.h"
#include "exec/systems/ESystem.h"

const RTRoutine gencode::occurrence::kRoutines[] = {
    /*   0 */ ROUTINE(Occur),
    /*   1 */ ROUTINE(AllocOccur),
    /*   2 */ ROUTINE(DeallocOccur),
    /*   3 */ ROUTINE(AllocOccurHdlr),
    /*   4 */ ROUTINE(DeallocOccurHdlr),
    /*   5 */ ROUTINE(CancelOnOccur),
    /*   6 */ ROUTINE(FireOccurHdlr),
    /*   7 */ ROUTINE(BindOccurHdlr),
    /*   8 */ ROUTINE(HandlerTimedOut),
    /*   9 */ ROUTINE(OnOccurrence),
    /*  10 */ ROUTINE(OnOccurrenceWithTimeoutForExec),
    /*  11 */ ROUTINE(OnOccurrenceAndOccurAtTimeForExec),
    /*  12 */ ROUTINE(AllocOccurHdlrStrict),
};
GENCODE_MODULE(OccurrenceGencodeCallbacks, 15, occurrence, 13)
