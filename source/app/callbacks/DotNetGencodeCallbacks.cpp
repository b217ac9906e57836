/*
 * Lists the routines for calls of managed code, in the same form as the other tables. As dotnet
 * isn't in APP_GENCODE_MODULES, StartGencodeCallbacks never asks for this module, and its static
 * object isn't made there.
 */
#include "app/callbacks/CallbackTable.h"
#include "services/AutomationCalls.h"

const RTRoutine gencode::dotnet::kRoutines[] = {
    /*   0 */ BARE_ROUTINE(DotNetPropPushArgFunc),
    /*   1 */ BARE_ROUTINE(DotNetPropPopArgFunc),
    /*   2 */ BARE_ROUTINE(DotNetPropSetGet),
    /*   3 */ BARE_ROUTINE(DotNetReleaseInstance),
    /*   4 */ BARE_ROUTINE(DotNetInvokePopArgFunc),
    /*   5 */ BARE_ROUTINE(DotNetInvokePushArgFunc),
    /*   6 */ BARE_ROUTINE(DotNetInvokeMethod),
    /*   7 */ BARE_ROUTINE(DotNetInvokeConstructor),
    /*   8 */ BARE_ROUTINE(DotNetDownCast),
    /*   9 */ ERR_ROUTINE(DotNetSetErrorIOClust),
};
GENCODE_MODULE(DotNetGencodeCallbacks, 33, dotnet, 10)
