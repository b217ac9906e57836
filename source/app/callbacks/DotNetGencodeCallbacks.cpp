#include "app/callbacks/CallbackTable.h"

static const RTRoutine kRoutines[] = {
    /*   0 */ TO_COME(DotNetPropPushArgFunc),
    /*   1 */ TO_COME(DotNetPropPopArgFunc),
    /*   2 */ TO_COME(DotNetPropSetGet),
    /*   3 */ TO_COME(DotNetReleaseInstance),
    /*   4 */ TO_COME(DotNetInvokePopArgFunc),
    /*   5 */ TO_COME(DotNetInvokePushArgFunc),
    /*   6 */ TO_COME(DotNetInvokeMethod),
    /*   7 */ TO_COME(DotNetInvokeConstructor),
    /*   8 */ TO_COME(DotNetDownCast),
    /*   9 */ TO_COME(DotNetSetErrorIOClust),
};
GENCODE_MODULE(DotNetGencodeCallbacks, 33, dotnet, 10)
