// What editors of statecharts call by name. There is none here: each answers at once, whatever it is given.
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
