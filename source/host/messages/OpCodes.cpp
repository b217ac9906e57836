#include "host/messages/OpCodes.h"
#include <iterator>

static const char* const gMJQOpCodeName[] = {
    "kNoOp", "kOpKnockKnock (obsolete)", "kOpPing", "kOpAttach", "kOpDoRunCommand", "kOpDoResetCommand",
    "kOpUserUpdateDCODisplay", "kOpContinuousUpdate", "kOpDownLoadImageError", "kOpDownLoadImage", "kOpDownLoadJQLib",
    "kOpDisconnect", "kOpQuit", "kOpCloseInstrument", "kOpReportHierInfo", "kOpGetDCOVal", "kOpCloseApp",
    "kOpUpdateCloneMap", "kOpCleanUpTestSet", "kOpCloseJQLib", "kOpDownLoadJQSB", "kOpDoFreeRun", "kOpDSFPHeapStatus",
    "kOpDSWindowStatus", "kOpSync", "kOpAttachJQLib", "kOpNodeFlag", "kOpSetKQState", "kOpSetDSNodeDBGFlagsFlag",
    "kOpUpdateStepDebugFlags", "kOpEnQSSQ", "kOpEnQRunQ", "kOpDelQEFromHiliteList", "kOpCanGo", "kOpCallGoProc",
    "kOpUnused...", "kOpSetKQNoFreeRun", "kOpResetKQ", "kOpResume", "kOpDeQSSQ", "kOpEmptyHiliteList",
    "kOpSetAfterProbesState", "kOpRetryCore", "kOpUnused4", "kOpEnqPrEQ", "kOpSendAliasInfo", "kOpSetOrClearKQFlags",
    "kOpDeQNodeFlagEnQRunQ", "kOpEmptySSQAndEnQRunQ", "kOpGetCallerForStepOut", "kOpDSMemStats", "kOpSetLoggingFlag",
    "kOpSetkqWindowFlag", "kOpSetkqSuspendFlag", "kOpSetKQFlags (obsolete)", "kOpSetPriorityAck",
    "kOpSetKQRsrcModDate (obsolete)", "kOpUQSynchronizeAck (obsolete)", "kOpFPHeapOpValueUpdate",
    "kOpDoDDOAttrCallDone", "kOpUpdateStripChartHistory (obsolete)", "kOpDoReset", "kOpSetSystemTime", "kOpDebuging",
    "kOpDllImage", "kOpFPDCOOpFlagsSet", "kOpCodeSetAllDfltMsg", "kOpSetPTabCallFlags", "kOpHJQReqHiliteFlags",
    "kOpTurnProfileOn", "kOpTurnProfileOff", "kOpHJQReqProfileData", "kOpOneButtonAlertAck", "kOpTwoButtonAlertAck",
    "kOpDownLoadRequestAck", "kOpKQHasReferences", "kOpDocMod", "kOpPingReplyToEjq", "kOpGetCfgInfo", "kOpSendCfgInfo",
    "kOpGetEmbeddedPath", "kOpConfirmPassword (obsolete)", "kOpGetEJQErrors", "kOpClearEJQErrors", "kOpReleaseAppRes",
    "kOpTestDLLLoadable", "kOpkOpTransferFile", "kOpCheckEJQStartupApp (obsolete)", "kOpClearChartHistory",
    "kOpClearIndicators (obsolete)", "kOpSignalFPActivity", "kOpDownloadErrorList", "kOpUpdateRemoteTagList",
    "kOpControlKQ", "kOpDbgDownLoadAck (obsolete)", "kOpRequestDbgKQs (obsolete)", "kOpGetAPData", "kOpRunSmartProbe",
    "kOpCodeDCODfltMsg", "kOpStatechartFireRTExec", "kOpStatechartConnectSess", "kOpStatechartDisconnectSess",
    "kOpBeginDeployment", "kOpEndDeployment", "kOpDownloadManifest", "kOpRequestLinkObjImageAck", "kOpRTransaction",
    "kOpRAsyncMethod", "kOpReportOSMemStatAck", "kOpRTxList",
};
static_assert(std::size(gMJQOpCodeName) == kLastHostOpCode + 1);

static const char* const gEJQOpCodeName[] = {
    "kOpNoOpEJQ", "kOpDownLoadJQLibAck", "kOpPingAck", "kOpDrawReservedKQ", "kOpDoRunCommandAck", "kOpDisconnectAck",
    "kOpJQLibClosed", "kOpDoResetCommandAck", "kOpUserUpdateDCODisplayAck", "kOpContinuousUpdateAck", "kOpNoUpdateAck",
    "kOpDownLoadAck", "kOpCallResetCleanupProcs", "kOpScheduleUpdateDCODisplay", "kOpAttachJQLibAck",
    "kOpCallCleanupProcs", "kOpAddHiliteKQ", "kOpKQStateInfo", "kOpQuitAck", "kOpUpdateCloneMapAck", "kOpJQHierInfo",
    "kOpCloseAppAck", "kOpReleaseAppResAck", "kOpCleanedUpTestSet", "kOpInstrumentClosed", "kOpAttachAck",
    "kOpDownLoadedJQSBAck", "kOpDoFreeRunAck", "kOpSyncAck", "kOpDrawSetKQPaused", "kOpNodeFlagAck",
    "kOpSetInstrStateAck", "kOpSetDSNodeDBGFlagsFlagsAck", "kOpUpdateStepDebugFlagsAck", "kOpEnQSSQAck",
    "kOpAddQEtoHiliteList", "kOpUnused2", "kOpEnQRunQAck", "kOpDelQEFromHiliteListAck",
    "kOpKQNotReservable (obsolete)", "kOpReserve (obsolete)", "kOpCanGoAck", "kOpCallGoProcAck", "kOpUnused...",
    "kOpUnused...", "kOpResetKQAck", "kOpResumeAck", "kOpDeQSSQAck", "kOpEmptyHiliteListAck", "kOpDrawDbgStateButtons",
    "kOpShowBreakObj", "kOpEnQRunQorPause (obsolete)", "kOpSetKQRetryingAck", "kOpRetryCoreAck", "kOpSetKQResumingAck",
    "kOpSetKQIdle", "kOpKQReservable (obsolete)", "kOpUnreserve", "kOpDrawSetKQActive", "kOpSetKQSuspended",
    "kOpEnqPrEQAck", "kOpUnused", "kOpKQDebugInvalidateService", "kOpSetKQRunning", "kOpIncDecReservedCount",
    "kOpDrawClearKQReserved", "kOpSetActiveFPWindowsToNonModal", "kOpDrawSetOrClearedSStep", "kOpSetOrClearKQFlags",
    "kOpDrawSetKQBad", "kOpDoMultiDebugStep", "kOpDeQNodeFlagEnQRunQAck", "kOpEmptySSQAndEnQRunQAck",
    "kOpGetCallerForStepOutAck", "kOpDSMemStatsAck (obsolete)", "kOpSetLoggingFlagAck", "kOpSetkqWindowFlagAck",
    "kOpSetkqSuspendFlagAck", "kOpSetKQFlagsAck", "kOpSetPriorityAck", "kOpSetKQRsrcModDateAck (obsolete)",
    "kOpDSFPHeapStatusAck", "kOpUQSynchronize", "kOpExecOpenFP", "kOpExecCloseFP", "kOpAutoProbeVal",
    "kOpDrawSetKQIdle", "kOpDoDDOAttrCall", "kOpInitDisposeProtectedStripChartRec", "kOpAckOpCode",
    "kOpUpdateVectStripChartHistoryAck (obsolete)", "kOpDoResetAck", "kOpDllRequest", "kOpOneButtonAlert",
    "kOpTwoButtonAlert", "kOpRJQRetProfileData", "kOpRJQRetHiliteFlags", "kOpDownLoadRequest", "kOpKQHasReferencesAck",
    "kOpPingFromEJQ", "kOpInstrCloseRequest", "kOpGetCfgInfoAck", "kOpGetEmbeddedPathAck",
    "kOpConfirmPasswordAck (obsolete)", "kOpGetEJQErrorsAck", "kOpClearEJQErrorsAck", "kOpTestDLLLoadableAck",
    "kOpkOpTransferFileAck", "kOpCheckEJQStartupAppAck (obsolete)", "kOpCloseInstrumentFailed", "kOpFPDSStatusUpdate",
    "kOpUpdateFPObserverStatus", "kOpRequestErrorList", "kOpUpdateRemoteTagListAck", "kOpInsertSubPanelKQ",
    "kOpDbgDownLoadImage", "kOpInvalAfterProbesButton", "kOpGetAPDataAck", "kOpRunSmartProbeAck", "kOpWSQStatusUpdate",
    "kOpStatechartHilite", "kOpStatechartSyncDbg", "kOpStatechartAttachDbg", "kOpStatechartUpProbe",
    "kOpStatechartSyncDbgNoOcc", "kOpDownloadManifestAck", "kOpRequestLinkObjImage", "kOpReportOSMemStatAck",
};
static_assert(std::size(gEJQOpCodeName) == kLastTargetOpCode - kFirstTargetOpCode + 1);

const char* GetOpCodeName(int32_t opCode)
{
    if (opCode >= 0 && opCode <= kLastHostOpCode)
        return gMJQOpCodeName[opCode];
    if (opCode > kFirstTargetOpCode && opCode <= kLastTargetOpCode)  // the first has a text, but no name
        return gEJQOpCodeName[opCode - kFirstTargetOpCode];
    return nullptr;
}
