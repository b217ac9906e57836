#include "app/callbacks/CallbackTable.h"
#include "net/NConn.h"
#include "net/TCPPrimitives.h"

const RTRoutine gencode::tcpudp::kRoutines[] = {
    /*   0 */ ERR_ROUTINE(NCStrToIPArray),
    /*   1 */ ERR_ROUTINE(NCIPToStr2),
    /*   2 */ ERR_ROUTINE(TCPWaitListenCover),
    /*   3 */ ERR_ROUTINE(TCPCloseConCover),
    /*   4 */ ERR_ROUTINE(TCPWriteCover),
    /*   5 */ ERR_ROUTINE(TCPOpenConCover),
    /*   6 */ ERR_ROUTINE(TCPOpenConCoverWithLookup),
    /*   7 */ ERR_ROUTINE(TCPReadCover),
    /*   8 */ ERR_ROUTINE(TCPCreateListenCover),
    /*   9 */ ERR_ROUTINE(TCPFinishWait),
    /*  10 */ ERR_ROUTINE(UDPReadCover),
    /*  11 */ ERR_ROUTINE(UDPWriteCover),
    /*  12 */ ERR_ROUTINE(UDPWriteCoverWithLookup),
    /*  13 */ ERR_ROUTINE(UDPOpenCover),
    /*  14 */ ERR_ROUTINE(UDPMOpenCover),
    /*  15 */ ERR_ROUTINE(NCClose),
};
GENCODE_MODULE(TCPUDPCallbacks, 11, tcpudp, 16)
