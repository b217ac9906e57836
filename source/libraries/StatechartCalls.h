// Functions that statechart editors call by name. This engine has no such editor: each function returns at once,
// whatever its arguments are.
#pragma once
#include "core/MgErr.h"

#define STATECHART_CALLS(X) \
    X(SCLaunchTransConfigDlg) X(SCCanLaunchConfigDialog) X(SCBypassConfigDialogLock) X(SCRestoreConfigDialogLock) \
    X(SCRegisterDialogForNode) X(SCUnregisterDialogForNode) X(SCHasConfigDialog) X(SCGetConfigHilightColor) \
    X(SCErrWdwAddKQToList) X(SCErrWdwRemKQFromList) X(SCFindTriggerInit) X(SCInvalidateSearchResult) X(SCCorrectStub) \
    X(SCOrientLogicNode) X(SCDbgNewSessionID) X(SCDbgNewInstance) X(SCDbgViewGAWindow)

#define STATECHART_CALL(name) extern "C" MgErr name(...);
STATECHART_CALLS(STATECHART_CALL)
#undef STATECHART_CALL
