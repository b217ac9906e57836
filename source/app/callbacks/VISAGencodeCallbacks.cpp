#include "app/callbacks/CallbackTable.h"
#include "instruments/visa/VisaAttributes.h"
#include "instruments/visa/VisaCommands.h"
#include "instruments/visa/VisaEvents.h"
#include "instruments/visa/VisaOpening.h"
#include "instruments/visa/VisaReferences.h"
#include "instruments/visa/VisaRegisters.h"
#include "instruments/visa/VisaSearch.h"
#include "instruments/visa/VisaTransfers.h"
#include "instruments/visa/VisaTurns.h"
#include "instruments/visa/VisaUSB.h"
#include "instruments/visa/VisaWindow.h"

const RTRoutine gencode::visa::kRoutines[] = {
    /*   0 */ ERR_ROUTINE(VNewSesn),
    /*   1 */ ERR_ROUTINE(VDisposeSesn),
    /*   2 */ ERR_ROUTINE(VCookieToSesn),
    /*   3 */ ERR_ROUTINE(SesnToCookieDSTM),
    /*   4 */ ERR_ROUTINE(VisaFindRsrc),
    /*   5 */ ERR_ROUTINE(VisaClose),
    /*   6 */ ERR_ROUTINE(VisaSetAttribute),
    /*   7 */ ERR_ROUTINE(VisaGetAttribute),
    /*   8 */ ERR_ROUTINE(VisaStatusDesc),
    /*   9 */ ERR_ROUTINE(VisaEnableEvent),
    /*  10 */ ERR_ROUTINE(VisaDisableEvent),
    /*  11 */ ERR_ROUTINE(VisaDiscardEvents),
    /*  12 */ ERR_ROUTINE(VisaWaitOnEvent),
    /*  13 */ ERR_ROUTINE(VisaRead),
    /*  14 */ ERR_ROUTINE(VisaWrite),
    /*  15 */ ERR_ROUTINE(VisaAssertTrigger),
    /*  16 */ ERR_ROUTINE(VisaReadSTB),
    /*  17 */ ERR_ROUTINE(VisaClear),
    /*  18 */ ERR_ROUTINE(VisaInXX),
    /*  19 */ ERR_ROUTINE(VisaInXXEx),
    /*  20 */ ERR_ROUTINE(VisaOutXX),
    /*  21 */ ERR_ROUTINE(VisaOutXXEx),
    /*  22 */ ERR_ROUTINE(VisaMapAddress),
    /*  23 */ ERR_ROUTINE(VisaMapAddressEx),
    /*  24 */ ERR_ROUTINE(VisaUnmapAddress),
    /*  25 */ ERR_ROUTINE(VisaPeekXX),
    /*  26 */ ERR_ROUTINE(VisaPokeXX),
    /*  27 */ ROUTINE(VisaAccess),
    /*  28 */ ERR_ROUTINE(VisaMInXX),
    /*  29 */ ERR_ROUTINE(VisaMInXXEx),
    /*  30 */ ERR_ROUTINE(VisaMOutXX),
    /*  31 */ ERR_ROUTINE(VisaMOutXXEx),
    /*  32 */ ERR_ROUTINE(VisaLock),
    /*  33 */ ERR_ROUTINE(VisaUnlock),
    /*  34 */ ERR_ROUTINE(VisaMemAlloc),
    /*  35 */ ERR_ROUTINE(VisaMemAllocEx),
    /*  36 */ ERR_ROUTINE(VisaMemFree),
    /*  37 */ ERR_ROUTINE(VisaMemFreeEx),
    /*  38 */ ERR_ROUTINE(VisaSetBuf),
    /*  39 */ ERR_ROUTINE(VisaFlush),
    /*  40 */ ERR_ROUTINE(VisaMove),
    /*  41 */ ERR_ROUTINE(VisaMoveEx),
    /*  42 */ ERR_ROUTINE(VisaGPIBREN),
    /*  43 */ ERR_ROUTINE(VisaCommandQuery),
    /*  44 */ ERR_ROUTINE(VisaOpen),
    /*  45 */ ERR_ROUTINE(VisaAssertIntSig),
    /*  46 */ ERR_ROUTINE(VisaAssertUtilSig),
    /*  47 */ ERR_ROUTINE(VisaMapTrigger),
    /*  48 */ ERR_ROUTINE(VisaUnMapTrigger),
    /*  49 */ ERR_ROUTINE(VisaReadToFile),
    /*  50 */ ERR_ROUTINE(VisaWriteFromFile),
    /*  51 */ ERR_ROUTINE(VisaGpibCommand),
    /*  52 */ ERR_ROUTINE(VisaGpibControlAtn),
    /*  53 */ ERR_ROUTINE(VisaGpibPassControl),
    /*  54 */ ERR_ROUTINE(VisaGpibSIC),
    /*  55 */ ERR_ROUTINE(VisaCallNeedsUnitAccess),
    /*  56 */ ERR_ROUTINE(VisaUSBCtrlIn),
    /*  57 */ ERR_ROUTINE(VisaUSBCtrlOut),
};
GENCODE_MODULE(VISACallbacks, 7, visa, 58)
