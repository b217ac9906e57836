#include "app/callbacks/CallbackTable.h"

static const RTRoutine kRoutines[] = {
    /*   0 */ TO_COME(NCStrToIPArray),
    /*   1 */ TO_COME(NCIPToStr2),
    /*   2 */ TO_COME(TCPWaitListenCover),
    /*   3 */ TO_COME(TCPCloseConCover),
    /*   4 */ TO_COME(TCPWriteCover),
    /*   5 */ TO_COME(TCPOpenConCover),
    /*   6 */ TO_COME(TCPOpenConCoverWithLookup),
    /*   7 */ TO_COME(TCPReadCover),
    /*   8 */ TO_COME(TCPCreateListenCover),
    /*   9 */ TO_COME(TCPFinishWait),
    /*  10 */ TO_COME(UDPReadCover),
    /*  11 */ TO_COME(UDPWriteCover),
    /*  12 */ TO_COME(UDPWriteCoverWithLookup),
    /*  13 */ TO_COME(UDPOpenCover),
    /*  14 */ TO_COME(UDPMOpenCover),
    /*  15 */ TO_COME(NCClose),
};
GENCODE_MODULE(TCPUDPCallbacks, 11, tcpudp, 16)
