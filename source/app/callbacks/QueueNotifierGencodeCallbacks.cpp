#include "app/callbacks/CallbackTable.h"
#include "services/queues/Notifiers.h"
#include "services/queues/Queues.h"

const RTRoutine gencode::qn::kRoutines[] = {
    /*   0 */ ROUTINE_OR(InitRelaunchData, 0),
    /*   1 */ ROUTINE_OR(UninitRelaunchData, 0),
    /*   2 */ ERR_ROUTINE(NotifierObtain),
    /*   3 */ ERR_ROUTINE(NotifierRelease1),
    /*   4 */ ERR_ROUTINE(NotifierStatus),
    /*   5 */ ERR_ROUTINE(NotifierSend),
    /*   6 */ ERR_ROUTINE(NotifierWait),
    /*   7 */ ERR_ROUTINE(NotifierWaitWithHist),
    /*   8 */ ROUTINE_OR(SetSeqNumIntoSeqCountMap, 0),
    /*   9 */ ROUTINE_OR(UninitSeqCountMap, 0),
    /*  10 */ ERR_ROUTINE(NotifierWaitMany),
    /*  11 */ ERR_ROUTINE(NotifierWaitManyWithHist),
    /*  12 */ ERR_ROUTINE(NotifierCancel),
    /*  13 */ ERR_ROUTINE(NotifierTimeout),
    /*  14 */ ERR_ROUTINE(NotifierSpecialTimeoutForMultiple),
    /*  15 */ ERR_ROUTINE(QueueObtain),
    /*  16 */ ERR_ROUTINE(QueueRelease1),
    /*  17 */ ERR_ROUTINE(QueueStatus),
    /*  18 */ ERR_ROUTINE(QueueEnqueue),
    /*  19 */ ERR_ROUTINE(QueueLossyEnqueue),
    /*  20 */ ERR_ROUTINE(QueuePreview),
    /*  21 */ ERR_ROUTINE(QueueDequeue),
    /*  22 */ ERR_ROUTINE(QueueFlush),
    /*  23 */ ERR_ROUTINE(QueueTimeoutRead),
    /*  24 */ ERR_ROUTINE(QueueTimeoutWrite),
};
GENCODE_MODULE(QueueNotifierGencodeCallbacks, 34, qn, 25)
