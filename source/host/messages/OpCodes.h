// The messages of the embedded-host protocol: their numbers, and the names under which they are logged. Some names stand for two
// messages, one in each direction.
#pragma once
#include <cstdint>

// CODE: a message that is logged under the name of its constant. CODE_AS: a message that is logged under another name. NAME: a number
// that is no longer used, but is still logged under a name.
// Messages from the development host:
#define HOST_OP_CODES(CODE, CODE_AS, NAME) \
    CODE(0, kNoOp) NAME(1, "kOpKnockKnock (obsolete)") CODE(2, kOpPing) CODE(3, kOpAttach) CODE(4, kOpDoRunCommand) \
    CODE(5, kOpDoResetCommand) CODE(6, kOpUserUpdateDCODisplay) CODE(7, kOpContinuousUpdate) CODE(8, kOpDownLoadImageError) \
    CODE(9, kOpDownLoadImage) CODE(10, kOpDownLoadJQLib) CODE(11, kOpDisconnect) CODE(12, kOpQuit) CODE(13, kOpCloseInstrument) \
    CODE(14, kOpReportHierInfo) CODE(15, kOpGetDCOVal) CODE(16, kOpCloseApp) CODE(17, kOpUpdateCloneMap) CODE(18, kOpCleanUpTestSet) \
    CODE(19, kOpCloseJQLib) CODE(20, kOpDownLoadJQSB) CODE(21, kOpDoFreeRun) CODE(22, kOpDSFPHeapStatus) CODE(23, kOpDSWindowStatus) \
    CODE(24, kOpSync) CODE(25, kOpAttachJQLib) CODE(26, kOpNodeFlag) CODE(27, kOpSetKQState) CODE(28, kOpSetDSNodeDBGFlagsFlag) \
    CODE(29, kOpUpdateStepDebugFlags) CODE(30, kOpEnQSSQ) CODE(31, kOpEnQRunQ) CODE(32, kOpDelQEFromHiliteList) CODE(33, kOpCanGo) \
    CODE(34, kOpCallGoProc) NAME(35, "kOpUnused...") CODE(36, kOpSetKQNoFreeRun) CODE(37, kOpResetKQ) CODE(38, kOpResume) \
    CODE(39, kOpDeQSSQ) CODE(40, kOpEmptyHiliteList) CODE(41, kOpSetAfterProbesState) CODE(42, kOpRetryCore) NAME(43, "kOpUnused4") \
    CODE(44, kOpEnqPrEQ) CODE(45, kOpSendAliasInfo) CODE(46, kOpSetOrClearKQFlags) CODE(47, kOpDeQNodeFlagEnQRunQ) \
    CODE(48, kOpEmptySSQAndEnQRunQ) CODE(49, kOpGetCallerForStepOut) CODE(50, kOpDSMemStats) CODE(51, kOpSetLoggingFlag) \
    CODE(52, kOpSetkqWindowFlag) CODE(53, kOpSetkqSuspendFlag) NAME(54, "kOpSetKQFlags (obsolete)") CODE(55, kOpSetPriorityAck) \
    NAME(56, "kOpSetKQRsrcModDate (obsolete)") NAME(57, "kOpUQSynchronizeAck (obsolete)") CODE(58, kOpFPHeapOpValueUpdate) \
    CODE(59, kOpDoDDOAttrCallDone) NAME(60, "kOpUpdateStripChartHistory (obsolete)") CODE(61, kOpDoReset) CODE(62, kOpSetSystemTime) \
    CODE(63, kOpDebuging) CODE(64, kOpDllImage) CODE(65, kOpFPDCOOpFlagsSet) CODE(66, kOpCodeSetAllDfltMsg) \
    CODE(67, kOpSetPTabCallFlags) CODE(68, kOpHJQReqHiliteFlags) CODE(69, kOpTurnProfileOn) CODE(70, kOpTurnProfileOff) \
    CODE(71, kOpHJQReqProfileData) CODE(72, kOpOneButtonAlertAck) CODE(73, kOpTwoButtonAlertAck) CODE(74, kOpDownLoadRequestAck) \
    CODE(75, kOpKQHasReferences) CODE(76, kOpDocMod) CODE(77, kOpPingReplyToEjq) CODE(78, kOpGetCfgInfo) CODE(79, kOpSendCfgInfo) \
    CODE(80, kOpGetEmbeddedPath) NAME(81, "kOpConfirmPassword (obsolete)") CODE(82, kOpGetEJQErrors) CODE(83, kOpClearEJQErrors) \
    CODE(84, kOpReleaseAppRes) CODE(85, kOpTestDLLLoadable) CODE_AS(86, kOpTransferFile, "kOpkOpTransferFile") \
    NAME(87, "kOpCheckEJQStartupApp (obsolete)") CODE(88, kOpClearChartHistory) NAME(89, "kOpClearIndicators (obsolete)") \
    CODE(90, kOpSignalFPActivity) CODE(91, kOpDownloadErrorList) CODE(92, kOpUpdateRemoteTagList) CODE(93, kOpControlKQ) \
    NAME(94, "kOpDbgDownLoadAck (obsolete)") NAME(95, "kOpRequestDbgKQs (obsolete)") CODE(96, kOpGetAPData) CODE(97, kOpRunSmartProbe) \
    CODE(98, kOpCodeDCODfltMsg) CODE(99, kOpStatechartFireRTExec) CODE(100, kOpStatechartConnectSess) \
    CODE(101, kOpStatechartDisconnectSess) CODE(102, kOpBeginDeployment) CODE(103, kOpEndDeployment) CODE(104, kOpDownloadManifest) \
    CODE(105, kOpRequestLinkObjImageAck) CODE(106, kOpRTransaction) CODE(107, kOpRAsyncMethod) CODE(108, kOpReportOSMemStatAck) \
    CODE(109, kOpRTxList)
// Messages to the development host:
#define TARGET_OP_CODES(CODE, CODE_AS, NAME) \
    CODE(1101, kOpNoOpEJQ) CODE(1102, kOpDownLoadJQLibAck) CODE(1103, kOpPingAck) CODE(1104, kOpDrawReservedKQ) \
    CODE(1105, kOpDoRunCommandAck) CODE(1106, kOpDisconnectAck) CODE(1107, kOpJQLibClosed) CODE(1108, kOpDoResetCommandAck) \
    CODE(1109, kOpUserUpdateDCODisplayAck) CODE(1110, kOpContinuousUpdateAck) CODE(1111, kOpNoUpdateAck) CODE(1112, kOpDownLoadAck) \
    CODE(1113, kOpCallResetCleanupProcs) CODE(1114, kOpScheduleUpdateDCODisplay) CODE(1115, kOpAttachJQLibAck) \
    CODE(1116, kOpCallCleanupProcs) CODE(1117, kOpAddHiliteKQ) CODE(1118, kOpKQStateInfo) CODE(1119, kOpQuitAck) \
    CODE(1120, kOpUpdateCloneMapAck) CODE(1121, kOpJQHierInfo) CODE(1122, kOpCloseAppAck) CODE(1123, kOpReleaseAppResAck) \
    CODE(1124, kOpCleanedUpTestSet) CODE(1125, kOpInstrumentClosed) CODE(1126, kOpAttachAck) CODE(1127, kOpDownLoadedJQSBAck) \
    CODE(1128, kOpDoFreeRunAck) CODE(1129, kOpSyncAck) CODE(1130, kOpDrawSetKQPaused) CODE(1131, kOpNodeFlagAck) \
    CODE(1132, kOpSetInstrStateAck) CODE(1133, kOpSetDSNodeDBGFlagsFlagsAck) CODE(1134, kOpUpdateStepDebugFlagsAck) \
    CODE(1135, kOpEnQSSQAck) CODE(1136, kOpAddQEtoHiliteList) NAME(1137, "kOpUnused2") CODE(1138, kOpEnQRunQAck) \
    CODE(1139, kOpDelQEFromHiliteListAck) NAME(1140, "kOpKQNotReservable (obsolete)") NAME(1141, "kOpReserve (obsolete)") \
    CODE(1142, kOpCanGoAck) CODE(1143, kOpCallGoProcAck) NAME(1144, "kOpUnused...") NAME(1145, "kOpUnused...") CODE(1146, kOpResetKQAck) \
    CODE(1147, kOpResumeAck) CODE(1148, kOpDeQSSQAck) CODE(1149, kOpEmptyHiliteListAck) CODE(1150, kOpDrawDbgStateButtons) \
    CODE(1151, kOpShowBreakObj) CODE_AS(1152, kOpSetAfterProbesStateAck, "kOpEnQRunQorPause (obsolete)") CODE(1153, kOpSetKQRetryingAck) \
    CODE(1154, kOpRetryCoreAck) CODE(1155, kOpSetKQResumingAck) CODE(1156, kOpSetKQIdle) NAME(1157, "kOpKQReservable (obsolete)") \
    CODE(1158, kOpUnreserve) CODE(1159, kOpDrawSetKQActive) CODE(1160, kOpSetKQSuspended) CODE(1161, kOpEnqPrEQAck) \
    NAME(1162, "kOpUnused") CODE(1163, kOpKQDebugInvalidateService) CODE(1164, kOpSetKQRunning) CODE(1165, kOpIncDecReservedCount) \
    CODE(1166, kOpDrawClearKQReserved) CODE(1167, kOpSetActiveFPWindowsToNonModal) CODE(1168, kOpDrawSetOrClearedSStep) \
    CODE_AS(1169, kOpSetOrClearKQFlagsEJQ, "kOpSetOrClearKQFlags") CODE(1170, kOpDrawSetKQBad) CODE(1171, kOpDoMultiDebugStep) \
    CODE(1172, kOpDeQNodeFlagEnQRunQAck) CODE(1173, kOpEmptySSQAndEnQRunQAck) CODE(1174, kOpGetCallerForStepOutAck) \
    NAME(1175, "kOpDSMemStatsAck (obsolete)") CODE(1176, kOpSetLoggingFlagAck) CODE(1177, kOpSetkqWindowFlagAck) \
    CODE(1178, kOpSetkqSuspendFlagAck) CODE(1179, kOpSetKQFlagsAck) CODE_AS(1180, kOpSetPriorityAckEJQ, "kOpSetPriorityAck") \
    NAME(1181, "kOpSetKQRsrcModDateAck (obsolete)") CODE(1182, kOpDSFPHeapStatusAck) CODE(1183, kOpUQSynchronize) \
    CODE(1184, kOpExecOpenFP) CODE(1185, kOpExecCloseFP) CODE(1186, kOpAutoProbeVal) CODE(1187, kOpDrawSetKQIdle) \
    CODE(1188, kOpDoDDOAttrCall) CODE(1189, kOpInitDisposeProtectedStripChartRec) CODE(1190, kOpAckOpCode) \
    NAME(1191, "kOpUpdateVectStripChartHistoryAck (obsolete)") CODE(1192, kOpDoResetAck) CODE(1193, kOpDllRequest) \
    CODE(1194, kOpOneButtonAlert) CODE(1195, kOpTwoButtonAlert) CODE(1196, kOpRJQRetProfileData) CODE(1197, kOpRJQRetHiliteFlags) \
    CODE(1198, kOpDownLoadRequest) CODE(1199, kOpKQHasReferencesAck) CODE(1200, kOpPingFromEJQ) CODE(1201, kOpInstrCloseRequest) \
    CODE(1202, kOpGetCfgInfoAck) CODE(1203, kOpGetEmbeddedPathAck) NAME(1204, "kOpConfirmPasswordAck (obsolete)") \
    CODE(1205, kOpGetEJQErrorsAck) CODE(1206, kOpClearEJQErrorsAck) CODE(1207, kOpTestDLLLoadableAck) \
    CODE_AS(1208, kOpTransferFileAck, "kOpkOpTransferFileAck") NAME(1209, "kOpCheckEJQStartupAppAck (obsolete)") \
    CODE(1210, kOpCloseInstrumentFailed) CODE(1211, kOpFPDSStatusUpdate) CODE(1212, kOpUpdateFPObserverStatus) \
    CODE(1213, kOpRequestErrorList) CODE(1214, kOpUpdateRemoteTagListAck) CODE(1215, kOpInsertSubPanelKQ) \
    CODE(1216, kOpDbgDownLoadImage) CODE(1217, kOpInvalAfterProbesButton) CODE(1218, kOpGetAPDataAck) CODE(1219, kOpRunSmartProbeAck) \
    CODE(1220, kOpWSQStatusUpdate) CODE(1221, kOpStatechartHilite) CODE(1222, kOpStatechartSyncDbg) CODE(1223, kOpStatechartAttachDbg) \
    CODE(1224, kOpStatechartUpProbe) CODE(1225, kOpStatechartSyncDbgNoOcc) CODE(1226, kOpDownloadManifestAck) \
    CODE(1227, kOpRequestLinkObjImage) CODE_AS(1228, kOpReportOSMemStatAckEJQ, "kOpReportOSMemStatAck")

#define OP_CONSTANT(number, constant, ...) constant = number,
#define NO_OP_CONSTANT(number, name)
enum RTOpCode : int32_t {
    HOST_OP_CODES(OP_CONSTANT, OP_CONSTANT, NO_OP_CONSTANT) kLastHostOpCode = 109,
    TARGET_OP_CODES(OP_CONSTANT, OP_CONSTANT, NO_OP_CONSTANT) kFirstTargetOpCode = 1101, kLastTargetOpCode = 1228,
};
#undef OP_CONSTANT
#undef NO_OP_CONSTANT

const char* GetOpCodeName(RTOpCode opCode);  // null if it has none
