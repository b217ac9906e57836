#include "app/callbacks/CallbackTable.h"
#include "services/queues/Notifiers.h"
#include "services/queues/Queues.h"

const RTRoutine gencode::qn::kRoutines[] = {
    /*   0 */ ROUTINE(InitRelaunchData),
    /*   1 */ ROUTINE(UninitRelaunchData),
    /*   2 */ ROUTINE(NotifierObtain),
    /*   3 */ ROUTINE(NotifierRelease1),
    /*   4 */ ROUTINE(NotifierStatus),
    /*   5 */ ROUTINE(NotifierSend),
    /*   6 */ ROUTINE(NotifierWait),
    /*   7 */ ROUTINE(NotifierWaitWithHist),
    /*   8 */ ROUTINE(SetSeqNumIntoSeqCountMap),
    /*   9 */ ROUTINE(UninitSeqCountMap),
    /*  10 */ ROUTINE(NotifierWaitMany),
    /*  11 */ ROUTINE(NotifierWaitManyWithHist),
    /*  12 */ ROUTINE(NotifierCancel),
    /*  13 */ ROUTINE(NotifierTimeout),
    /*  14 */ ROUTINE(NotifierSpecialTimeoutForMultiple),
    /*  15 */ ROUTINE(QueueObtain),
    /*  16 */ ROUTINE(QueueRelease1),
    /*  17 */ ROUTINE(QueueStatus),
    /*  18 */ ROUTINE(QueueEnqueue),
    /*  19 */ ROUTINE(QueueLossyEnqueue),
    /*  20 */ ROUTINE(QueuePreview),
    /*  21 */ ROUTINE(QueueDequeue),
    /*  22 */ ROUTINE(QueueFlush),
    /*  23 */ ROUTINE(QueueTimeoutRead),
    /*  24 */ ROUTINE(QueueTimeoutWrite),
};
GENCODE_MODULE(QueueNotifierGencodeCallbacks, 34, qn, 25)
