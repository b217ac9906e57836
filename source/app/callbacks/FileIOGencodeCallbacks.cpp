/*
 * Ties the slot numbers for file and path calls in compiled programs to the routines of the file
 * services. A program sees a failure as an error code, also when the routine has thrown, because
 * ERR_ROUTINE turns the exception into its code. The module made at the end is what the registry
 * gets at start-up.
 */
#include "app/callbacks/CallbackTable.h"
#include "services/files/ByteStreams.h"
#include "services/files/Datalogs.h"
#include "services/files/FileFacts.h"
#include "services/files/FilePositions.h"
#include "services/files/Folders.h"
#include "services/files/PathPrimitives.h"
#include "services/strings/FileNodes.h"

// Slot 24 answers a question instead of reporting an error, so after an exception it gives 0 and
// not a code that could be read as a yes. Slots 18 and 35 lead to the same routine: a change to
// FPTypeAndCreator reaches programs that use either number, and neither line may be dropped as a
// duplicate.
const RTRoutine gencode::fileio::kRoutines[] = {
    /*   0 */ ERR_ROUTINE(FPAccessRights),
    /*   1 */ ERR_ROUTINE(FPArrToPath),
    /*   2 */ ERR_ROUTINE(FPBuildPath),
    /*   3 */ ERR_ROUTINE(RTFPClose),
    /*   4 */ ERR_ROUTINE(FPCopy),
    /*   5 */ ERR_ROUTINE(FPEOF),
    /*   6 */ ERR_ROUTINE(FPFlush),
    /*   7 */ ERR_ROUTINE(FPDefaultFolder),
    /*   8 */ ERR_ROUTINE(FPListFolder),
    /*   9 */ ERR_ROUTINE(FPMove),
    /*  10 */ ERR_ROUTINE(RTFPOpen),
    /*  11 */ ERR_ROUTINE(FPPathToArr),
    /*  12 */ ERR_ROUTINE(FPPathType),
    /*  13 */ ERR_ROUTINE(FPRefnumToPath),
    /*  14 */ ERR_ROUTINE(FPSeek),
    /*  15 */ ERR_ROUTINE(FPStripPath),
    /*  16 */ ERR_ROUTINE(FPKQPath),
    /*  17 */ ERR_ROUTINE(FPKQLib),
    /*  18 */ ERR_ROUTINE(FPTypeAndCreator),
    /*  19 */ ERR_ROUTINE(FPOpenFilePrim),
    /*  20 */ ERR_ROUTINE(FPReadBinary),
    /*  21 */ ERR_ROUTINE(FPReadDatalog),
    /*  22 */ ERR_ROUTINE(DoFilScanfNode),
    /*  23 */ ERR_ROUTINE(DoFilPrintfNode),
    /*  24 */ ROUTINE_OR(FPIsARefnumDSP, 0),
    /*  25 */ ERR_ROUTINE(FPCreateFolder),
    /*  26 */ ERR_ROUTINE(FPGetVolumeInfo),
    /*  27 */ ERR_ROUTINE(FPSetNumRecords),
    /*  28 */ ERR_ROUTINE(FPDeleteWithContents),
    /*  29 */ ERR_ROUTINE(FPReadText),
    /*  30 */ ERR_ROUTINE(FPWriteBinary),
    /*  31 */ ERR_ROUTINE(FPWriteDatalog),
    /*  32 */ ERR_ROUTINE(FPWriteText),
    /*  33 */ ERR_ROUTINE(FPInfo),
    /*  34 */ ERR_ROUTINE(FPGetOrSetFileSize),
    /*  35 */ ERR_ROUTINE(FPTypeAndCreator),
    /*  36 */ ERR_ROUTINE(FPDenyAccess),
};
GENCODE_MODULE(FileIOCallbacks, 12, fileio, 37)
