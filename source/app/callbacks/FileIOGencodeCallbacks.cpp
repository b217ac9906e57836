#include "app/callbacks/CallbackTable.h"
#include "services/files/ByteStreams.h"
#include "services/files/Datalogs.h"
#include "services/files/FileFacts.h"
#include "services/files/FilePositions.h"
#include "services/files/Folders.h"
#include "services/files/PathPrimitives.h"
#include "services/strings/FileNodes.h"

const RTRoutine gencode::fileio::kRoutines[] = {
    /*   0 */ ROUTINE(FPAccessRights),
    /*   1 */ ROUTINE(FPArrToPath),
    /*   2 */ ROUTINE(FPBuildPath),
    /*   3 */ ROUTINE(RTFPClose),
    /*   4 */ ROUTINE(FPCopy),
    /*   5 */ ROUTINE(FPEOF),
    /*   6 */ ROUTINE(FPFlush),
    /*   7 */ ROUTINE(FPDefaultFolder),
    /*   8 */ ROUTINE(FPListFolder),
    /*   9 */ ROUTINE(FPMove),
    /*  10 */ ROUTINE(RTFPOpen),
    /*  11 */ ROUTINE(FPPathToArr),
    /*  12 */ ROUTINE(FPPathType),
    /*  13 */ ROUTINE(FPRefnumToPath),
    /*  14 */ ROUTINE(FPSeek),
    /*  15 */ ROUTINE(FPStripPath),
    /*  16 */ ROUTINE(FPKQPath),
    /*  17 */ ROUTINE(FPKQLib),
    /*  18 */ ROUTINE(FPTypeAndCreator),
    /*  19 */ ROUTINE(FPOpenFilePrim),
    /*  20 */ ROUTINE(FPReadBinary),
    /*  21 */ ROUTINE(FPReadDatalog),
    /*  22 */ ROUTINE(DoFilScanfNode),
    /*  23 */ ROUTINE(DoFilPrintfNode),
    /*  24 */ ROUTINE(FPIsARefnumDSP),
    /*  25 */ ROUTINE(FPCreateFolder),
    /*  26 */ ROUTINE(FPGetVolumeInfo),
    /*  27 */ ROUTINE(FPSetNumRecords),
    /*  28 */ ROUTINE(FPDeleteWithContents),
    /*  29 */ ROUTINE(FPReadText),
    /*  30 */ ROUTINE(FPWriteBinary),
    /*  31 */ ROUTINE(FPWriteDatalog),
    /*  32 */ ROUTINE(FPWriteText),
    /*  33 */ ROUTINE(FPInfo),
    /*  34 */ ROUTINE(FPGetOrSetFileSize),
    /*  35 */ ROUTINE(FPTypeAndCreator),
    /*  36 */ ROUTINE(FPDenyAccess),
};
GENCODE_MODULE(FileIOCallbacks, 12, fileio, 37)
