#include "app/callbacks/CallbackTable.h"
#include "files/paths/PathFunctions.h"
#include "services/files/PathPrimitives.h"

const RTRoutine gencode::path::kRoutines[] = {
    /*   0 */ ROUTINE(FEmptyPath),
    /*   1 */ ROUTINE(FNotAPath),
    /*   2 */ ROUTINE(FTextToPath),
    /*   3 */ ROUTINE(FPathCmpLexical),
    /*   4 */ ROUTINE(FIsAPath),
    /*   5 */ ROUTINE(FIsEmptyPath),
    /*   6 */ ROUTINE(FPathToDSString),
    /*   7 */ ROUTINE(FStringToPath),
    /*   8 */ ROUTINE(FPTmpDir),
};
GENCODE_MODULE(PathGencodeCallbacks, 13, path, 9)
