// The messages of the embedded-host protocol, by number. Those named twice exist in both directions.
#pragma once
#include <cstdint>

enum HostOpCode : int32_t {  // from the development host
    kNoOp = 0, kOpPing = 2, kOpAttach, kOpDoRunCommand, kOpDoResetCommand, kOpUserUpdateDCODisplay,
    kOpContinuousUpdate, kOpDownLoadImageError, kOpDownLoadImage, kOpDownLoadJQLib, kOpDisconnect, kOpQuit,
    kOpCloseInstrument, kOpReportHierInfo, kOpGetDCOVal, kOpCloseApp, kOpUpdateCloneMap, kOpCleanUpTestSet,
    kOpCloseJQLib, kOpDownLoadJQSB, kOpDoFreeRun, kOpDSFPHeapStatus, kOpDSWindowStatus, kOpSync, kOpAttachJQLib,
    kOpNodeFlag, kOpSetKQState, kOpSetDSNodeDBGFlagsFlag, kOpUpdateStepDebugFlags, kOpEnQSSQ, kOpEnQRunQ,
    kOpDelQEFromHiliteList, kOpCanGo, kOpCallGoProc, kOpSetKQNoFreeRun = 36, kOpResetKQ, kOpResume, kOpDeQSSQ,
    kOpEmptyHiliteList, kOpSetAfterProbesState, kOpRetryCore, kOpEnqPrEQ = 44, kOpSendAliasInfo, kOpSetOrClearKQFlags,
    kOpDeQNodeFlagEnQRunQ, kOpEmptySSQAndEnQRunQ, kOpGetCallerForStepOut, kOpDSMemStats, kOpSetLoggingFlag,
    kOpSetkqWindowFlag, kOpSetkqSuspendFlag, kOpSetPriorityAck = 55, kOpFPHeapOpValueUpdate = 58, kOpDoDDOAttrCallDone,
    kOpDoReset = 61, kOpSetSystemTime, kOpDebuging, kOpDllImage, kOpFPDCOOpFlagsSet, kOpCodeSetAllDfltMsg,
    kOpSetPTabCallFlags, kOpHJQReqHiliteFlags, kOpTurnProfileOn, kOpTurnProfileOff, kOpHJQReqProfileData,
    kOpOneButtonAlertAck, kOpTwoButtonAlertAck, kOpDownLoadRequestAck, kOpKQHasReferences, kOpDocMod,
    kOpPingReplyToEjq, kOpGetCfgInfo, kOpSendCfgInfo, kOpGetEmbeddedPath, kOpGetEJQErrors = 82, kOpClearEJQErrors,
    kOpReleaseAppRes, kOpTestDLLLoadable, kOpTransferFile, kOpClearChartHistory = 88, kOpSignalFPActivity = 90,
    kOpDownloadErrorList, kOpUpdateRemoteTagList, kOpControlKQ, kOpGetAPData = 96, kOpRunSmartProbe, kOpCodeDCODfltMsg,
    kOpStatechartFireRTExec, kOpStatechartConnectSess, kOpStatechartDisconnectSess, kOpBeginDeployment,
    kOpEndDeployment, kOpDownloadManifest, kOpRequestLinkObjImageAck, kOpRTransaction, kOpRAsyncMethod,
    kOpReportOSMemStatAck, kOpRTxList,
    kLastHostOpCode = 109,
};

enum TargetOpCode : int32_t {  // to it
    kOpNoOpEJQ = 1101, kOpDownLoadJQLibAck, kOpPingAck, kOpDrawReservedKQ, kOpDoRunCommandAck, kOpDisconnectAck,
    kOpJQLibClosed, kOpDoResetCommandAck, kOpUserUpdateDCODisplayAck, kOpContinuousUpdateAck, kOpNoUpdateAck,
    kOpDownLoadAck, kOpCallResetCleanupProcs, kOpScheduleUpdateDCODisplay, kOpAttachJQLibAck, kOpCallCleanupProcs,
    kOpAddHiliteKQ, kOpKQStateInfo, kOpQuitAck, kOpUpdateCloneMapAck, kOpJQHierInfo, kOpCloseAppAck,
    kOpReleaseAppResAck, kOpCleanedUpTestSet, kOpInstrumentClosed, kOpAttachAck, kOpDownLoadedJQSBAck, kOpDoFreeRunAck,
    kOpSyncAck, kOpDrawSetKQPaused, kOpNodeFlagAck, kOpSetInstrStateAck, kOpSetDSNodeDBGFlagsFlagsAck,
    kOpUpdateStepDebugFlagsAck, kOpEnQSSQAck, kOpAddQEtoHiliteList, kOpEnQRunQAck = 1138, kOpDelQEFromHiliteListAck,
    kOpCanGoAck = 1142, kOpCallGoProcAck, kOpResetKQAck = 1146, kOpResumeAck, kOpDeQSSQAck, kOpEmptyHiliteListAck,
    kOpDrawDbgStateButtons, kOpShowBreakObj, kOpSetAfterProbesStateAck, kOpSetKQRetryingAck, kOpRetryCoreAck, kOpSetKQResumingAck,
    kOpSetKQIdle, kOpUnreserve = 1158, kOpDrawSetKQActive, kOpSetKQSuspended, kOpEnqPrEQAck,
    kOpKQDebugInvalidateService = 1163, kOpSetKQRunning, kOpIncDecReservedCount, kOpDrawClearKQReserved,
    kOpSetActiveFPWindowsToNonModal, kOpDrawSetOrClearedSStep, kOpSetOrClearKQFlagsEJQ, kOpDrawSetKQBad,
    kOpDoMultiDebugStep, kOpDeQNodeFlagEnQRunQAck, kOpEmptySSQAndEnQRunQAck, kOpGetCallerForStepOutAck,
    kOpSetLoggingFlagAck = 1176, kOpSetkqWindowFlagAck, kOpSetkqSuspendFlagAck, kOpSetKQFlagsAck, kOpSetPriorityAckEJQ,
    kOpDSFPHeapStatusAck = 1182, kOpUQSynchronize, kOpExecOpenFP, kOpExecCloseFP, kOpAutoProbeVal, kOpDrawSetKQIdle,
    kOpDoDDOAttrCall, kOpInitDisposeProtectedStripChartRec, kOpAckOpCode, kOpDoResetAck = 1192, kOpDllRequest,
    kOpOneButtonAlert, kOpTwoButtonAlert, kOpRJQRetProfileData, kOpRJQRetHiliteFlags, kOpDownLoadRequest,
    kOpKQHasReferencesAck, kOpPingFromEJQ, kOpInstrCloseRequest, kOpGetCfgInfoAck, kOpGetEmbeddedPathAck,
    kOpGetEJQErrorsAck = 1205, kOpClearEJQErrorsAck, kOpTestDLLLoadableAck, kOpTransferFileAck,
    kOpCloseInstrumentFailed = 1210, kOpFPDSStatusUpdate, kOpUpdateFPObserverStatus, kOpRequestErrorList,
    kOpUpdateRemoteTagListAck, kOpInsertSubPanelKQ, kOpDbgDownLoadImage, kOpInvalAfterProbesButton, kOpGetAPDataAck,
    kOpRunSmartProbeAck, kOpWSQStatusUpdate, kOpStatechartHilite, kOpStatechartSyncDbg, kOpStatechartAttachDbg,
    kOpStatechartUpProbe, kOpStatechartSyncDbgNoOcc, kOpDownloadManifestAck, kOpRequestLinkObjImage,
    kOpReportOSMemStatAckEJQ,
    kFirstTargetOpCode = 1101, kLastTargetOpCode = 1228,
};

const char* GetOpCodeName(int32_t opCode);  // null: none
