#include "app/callbacks/CallbackTable.h"
#include "files/paths/PathFunctions.h"
#include "services/files/PathPrimitives.h"

const RTRoutine gencode::path::kRoutines[] = {
    /*   0 */ ROUTINE(FEmptyPath),
    /*   1 */ ROUTINE(FNotAPath),
    /*   2 */ ERR_ROUTINE(FTextToPath),
    /*   3 */ ROUTINE_OR(FPathCmpLexical, 1),
    /*   4 */ ROUTINE_OR(FIsAPath, 0),
    /*   5 */ ROUTINE_OR(FIsEmptyPath, 1),
    /*   6 */ ERR_ROUTINE(FPathToDSString),
    /*   7 */ ERR_ROUTINE(FStringToPath),
    /*   8 */ ERR_ROUTINE(FPTmpDir),
};
GENCODE_MODULE(PathGencodeCallbacks, 13, path, 9)
