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
    /*   0 */ ROUTINE(VNewSesn),
    /*   1 */ ROUTINE(VDisposeSesn),
    /*   2 */ ROUTINE(VCookieToSesn),
    /*   3 */ ROUTINE(SesnToCookieDSTM),
    /*   4 */ ROUTINE(VisaFindRsrc),
    /*   5 */ ROUTINE(VisaClose),
    /*   6 */ ROUTINE(VisaSetAttribute),
    /*   7 */ ROUTINE(VisaGetAttribute),
    /*   8 */ ROUTINE(VisaStatusDesc),
    /*   9 */ ROUTINE(VisaEnableEvent),
    /*  10 */ ROUTINE(VisaDisableEvent),
    /*  11 */ ROUTINE(VisaDiscardEvents),
    /*  12 */ ROUTINE(VisaWaitOnEvent),
    /*  13 */ ROUTINE(VisaRead),
    /*  14 */ ROUTINE(VisaWrite),
    /*  15 */ ROUTINE(VisaAssertTrigger),
    /*  16 */ ROUTINE(VisaReadSTB),
    /*  17 */ ROUTINE(VisaClear),
    /*  18 */ ROUTINE(VisaInXX),
    /*  19 */ ROUTINE(VisaInXXEx),
    /*  20 */ ROUTINE(VisaOutXX),
    /*  21 */ ROUTINE(VisaOutXXEx),
    /*  22 */ ROUTINE(VisaMapAddress),
    /*  23 */ ROUTINE(VisaMapAddressEx),
    /*  24 */ ROUTINE(VisaUnmapAddress),
    /*  25 */ ROUTINE(VisaPeekXX),
    /*  26 */ ROUTINE(VisaPokeXX),
    /*  27 */ ROUTINE(VisaAccess),
    /*  28 */ ROUTINE(VisaMInXX),
    /*  29 */ ROUTINE(VisaMInXXEx),
    /*  30 */ ROUTINE(VisaMOutXX),
    /*  31 */ ROUTINE(VisaMOutXXEx),
    /*  32 */ ROUTINE(VisaLock),
    /*  33 */ ROUTINE(VisaUnlock),
    /*  34 */ ROUTINE(VisaMemAlloc),
    /*  35 */ ROUTINE(VisaMemAllocEx),
    /*  36 */ ROUTINE(VisaMemFree),
    /*  37 */ ROUTINE(VisaMemFreeEx),
    /*  38 */ ROUTINE(VisaSetBuf),
    /*  39 */ ROUTINE(VisaFlush),
    /*  40 */ ROUTINE(VisaMove),
    /*  41 */ ROUTINE(VisaMoveEx),
    /*  42 */ ROUTINE(VisaGPIBREN),
    /*  43 */ ROUTINE(VisaCommandQuery),
    /*  44 */ ROUTINE(VisaOpen),
    /*  45 */ ROUTINE(VisaAssertIntSig),
    /*  46 */ ROUTINE(VisaAssertUtilSig),
    /*  47 */ ROUTINE(VisaMapTrigger),
    /*  48 */ ROUTINE(VisaUnMapTrigger),
    /*  49 */ ROUTINE(VisaReadToFile),
    /*  50 */ ROUTINE(VisaWriteFromFile),
    /*  51 */ ROUTINE(VisaGpibCommand),
    /*  52 */ ROUTINE(VisaGpibControlAtn),
    /*  53 */ ROUTINE(VisaGpibPassControl),
    /*  54 */ ROUTINE(VisaGpibSIC),
    /*  55 */ ROUTINE(VisaCallNeedsUnitAccess),
    /*  56 */ ROUTINE(VisaUSBCtrlIn),
    /*  57 */ ROUTINE(VisaUSBCtrlOut),
};
GENCODE_MODULE(VISACallbacks, 7, visa, 58)
