#include "app/callbacks/CallbackTable.h"
#include "services/vantrel/AdvancedFiles.h"
#include "services/vantrel/FileRefs.h"
#include "services/vantrel/Listing.h"
#include "services/vantrel/PropertyCalls.h"
#include "services/vantrel/Reader.h"
#include "services/vantrel/WaveformWriter.h"

const RTRoutine gencode::vnt::kRoutines[] = {
    /*   0 */ ROUTINE(VNTFileWrite),
    /*   1 */ ROUTINE(VNTFileRead),
    /*   2 */ ROUTINE(VNTFileOpen),
    /*   3 */ ROUTINE(VNTFileClose),
    /*   4 */ ROUTINE(VNTFileSetProperties),
    /*   5 */ ROUTINE(VNTFileGetProperties),
    /*   6 */ ROUTINE(VNTFileListContents),
    /*   7 */ ROUTINE(VNTFileFlush),
    /*   8 */ ROUTINE(VNTFileDefragment),
    /*   9 */ ROUTINE(VNTRefNumToPath),
    /*  10 */ ROUTINE(VNTFileRefnumToFileID),
    /*  11 */ ROUTINE(VNTAdvFileOpen),
    /*  12 */ ROUTINE(VNTSetChannelInfo),
    /*  13 */ ROUTINE(VNTReserveFileSpace),
    /*  14 */ ROUTINE(VNTConfigAsyncWriteOperations),
    /*  15 */ ROUTINE(VNTSetNextWritePos),
    /*  16 */ ROUTINE(VNTAdvFileSyncWrite),
    /*  17 */ ROUTINE(VNTConfigAsyncReadOperations),
    /*  18 */ ROUTINE(VNTStartAsyncRead),
    /*  19 */ ROUTINE(VNTAdvFileSyncRead),
    /*  20 */ ROUTINE(VNTStopAsyncRead),
    /*  21 */ ROUTINE(VNTGetAsynchronousWriteStatus),
    /*  22 */ ROUTINE(VNTAdvFileClose),
    /*  23 */ ROUTINE(VNTSetNextReadPos),
    /*  24 */ ROUTINE(VNTGetAsynchronousReadStatus),
    /*  25 */ ROUTINE(VNTAdvFileAsyncWrite),
    /*  26 */ ROUTINE(VNTAdvFileAsyncRead),
};
GENCODE_MODULE(VNTGencodeCallbacks, 46, vnt, 27)
