#include "app/callbacks/CallbackTable.h"
#include "net/NConn.h"
#include "net/TCPPrimitives.h"

const RTRoutine gencode::tcpudp::kRoutines[] = {
    /*   0 */ ROUTINE(NCStrToIPArray),
    /*   1 */ ROUTINE(NCIPToStr2),
    /*   2 */ ROUTINE(TCPWaitListenCover),
    /*   3 */ ROUTINE(TCPCloseConCover),
    /*   4 */ ROUTINE(TCPWriteCover),
    /*   5 */ ROUTINE(TCPOpenConCover),
    /*   6 */ ROUTINE(TCPOpenConCoverWithLookup),
    /*   7 */ ROUTINE(TCPReadCover),
    /*   8 */ ROUTINE(TCPCreateListenCover),
    /*   9 */ ROUTINE(TCPFinishWait),
    /*  10 */ ROUTINE(UDPReadCover),
    /*  11 */ ROUTINE(UDPWriteCover),
    /*  12 */ ROUTINE(UDPWriteCoverWithLookup),
    /*  13 */ ROUTINE(UDPOpenCover),
    /*  14 */ ROUTINE(UDPMOpenCover),
    /*  15 */ ROUTINE(NCClose),
};
GENCODE_MODULE(TCPUDPCallbacks, 11, tcpudp, 16)
