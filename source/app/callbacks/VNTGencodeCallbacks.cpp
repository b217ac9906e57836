#include "app/callbacks/CallbackTable.h"
#include "services/vantrel/AdvancedFiles.h"
#include "services/vantrel/FileRefs.h"
#include "services/vantrel/Listing.h"
#include "services/vantrel/PropertyCalls.h"
#include "services/vantrel/Reader.h"
#include "services/vantrel/WaveformWriter.h"

const RTRoutine gencode::vnt::kRoutines[] = {
    /*   0 */ ERR_ROUTINE(VNTFileWrite),
    /*   1 */ ERR_ROUTINE(VNTFileRead),
    /*   2 */ ERR_ROUTINE(VNTFileOpen),
    /*   3 */ ERR_ROUTINE(VNTFileClose),
    /*   4 */ ERR_ROUTINE(VNTFileSetProperties),
    /*   5 */ ERR_ROUTINE(VNTFileGetProperties),
    /*   6 */ ERR_ROUTINE(VNTFileListContents),
    /*   7 */ ERR_ROUTINE(VNTFileFlush),
    /*   8 */ ERR_ROUTINE(VNTFileDefragment),
    /*   9 */ ERR_ROUTINE(VNTRefNumToPath),
    /*  10 */ ERR_ROUTINE(VNTFileRefnumToFileID),
    /*  11 */ ERR_ROUTINE(VNTAdvFileOpen),
    /*  12 */ ERR_ROUTINE(VNTSetChannelInfo),
    /*  13 */ ERR_ROUTINE(VNTReserveFileSpace),
    /*  14 */ ERR_ROUTINE(VNTConfigAsyncWriteOperations),
    /*  15 */ ERR_ROUTINE(VNTSetNextWritePos),
    /*  16 */ ERR_ROUTINE(VNTAdvFileSyncWrite),
    /*  17 */ ERR_ROUTINE(VNTConfigAsyncReadOperations),
    /*  18 */ ERR_ROUTINE(VNTStartAsyncRead),
    /*  19 */ ERR_ROUTINE(VNTAdvFileSyncRead),
    /*  20 */ ERR_ROUTINE(VNTStopAsyncRead),
    /*  21 */ ERR_ROUTINE(VNTGetAsynchronousWriteStatus),
    /*  22 */ ERR_ROUTINE(VNTAdvFileClose),
    /*  23 */ ERR_ROUTINE(VNTSetNextReadPos),
    /*  24 */ ERR_ROUTINE(VNTGetAsynchronousReadStatus),
    /*  25 */ ERR_ROUTINE(VNTAdvFileAsyncWrite),
    /*  26 */ ERR_ROUTINE(VNTAdvFileAsyncRead),
};
GENCODE_MODULE(VNTGencodeCallbacks, 46, vnt, 27)
