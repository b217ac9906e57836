#include "app/callbacks/CallbackTable.h"
#include "app/events/EventLoop.h"
#include "app/start/QuitPath.h"
#include "classes/callbacks/ClassCallbacks.h"
#include "core/RandomGen.h"
#include "core/lists/Sorting.h"
#include "core/times/Clock.h"
#include "data/arrays/ArrayEdit.h"
#include "data/arrays/ArrayReorder.h"
#include "data/arrays/ArrayResize.h"
#include "data/arrays/Matrix.h"
#include "data/interfaces/ArrayCallbacks.h"
#include "data/space/DataSpaceOps.h"
#include "data/space/LockFlat.h"
#include "data/space/TypeCast.h"
#include "data/variants/VariantPrimitives.h"
#include "data/waveforms/DynamicDataFixup.h"
#include "data/waveforms/MeasureClasses.h"
#include "data/waveforms/SignalArrays.h"
#include "data/waveforms/WaveObjects.h"
#include "debugger/profiler/KQProfiler.h"
#include "diagnostics/DebugTools.h"
#include "diagnostics/FailureReports.h"
#include "exec/ClumpCode.h"
#include "exec/calls/Callers.h"
#include "exec/calls/ResetList.h"
#include "exec/calls/SubKQCalls.h"
#include "exec/calls/SubrCalls.h"
#include "exec/charts/ChartWriters.h"
#include "exec/cleanup/RefCleanup.h"
#include "exec/dataspace/CProcs.h"
#include "exec/panel/DCOTransfer.h"
#include "exec/posted/ExecPostedProc.h"
#include "exec/running/ExternalCallers.h"
#include "exec/systems/BackgroundExec.h"
#include "exec/systems/ESystem.h"
#include "exec/systems/ExecThreadLoop.h"
#include "exec/systems/UnitAccess.h"
#include "external/DeviceManager.h"
#include "external/FPGAResources.h"
#include "gencode/FixedPointRoutines.h"
#include "gencode/GeneratedCodeProfiler.h"
#include "components/IAppServerExec.h"
#include "host/RTEmbEditor.h"
#include "instruments/ImageSessions.h"
#include "objects/sessions/GMSession.h"
#include "panels/asking/FPAsyncRef.h"
#include "panels/updates/UpdateQueue.h"
#include "server/calls/CallByReference.h"
#include "server/refs/KQRef.h"
#include "server/objects/JQObjRef.h"
#include "server/posted/PostedRefs.h"
#include "server/ProjRef.h"
#include "services/errors/ErrorClusters.h"
#include "services/events/EventNode.h"
#include "services/events/EventTypes.h"
#include "services/events/PanelActivity.h"
#include "services/events/UserEvents.h"
#include "services/external/ExtFuncCalls.h"
#include "services/external/ExtFuncParams.h"
#include "services/fifos/RTFifos.h"
#include "services/files/FileFacts.h"
#include "services/files/FileOpening.h"
#include "services/probes/ToProbeString.h"
#include "services/references/DataValueRefs.h"
#include "services/scripts/ScriptNodes.h"
#include "services/strings/NumberStrings.h"
#include "services/strings/RegularExpressions.h"
#include "services/strings/SpreadsheetStrings.h"
#include "services/strings/StringPieces.h"
#include "services/strings/TimeValues.h"
#include "services/timedloops/TimedLoops.h"
#include "services/waveforms/DigitalTables.h"
#include "text/LocaleInfo.h"
#include "text/numbers/NumericSupport.h"
#include "text/times/TimeManager.h"
#include "text/times/TimeRoutines.h"
#include "types/core/TypeRoutines.h"
#include "types/core/variants/JqVariantInterface.h"
#include "types/kinds/containers/ArrayData.h"
#include "types/kinds/containers/DataCopy.h"
#include "variables/feeds/FeedRoutines.h"
#include "variables/objects/Search.h"
#include "variables/objects/StreamCallbacks.h"
#include "variables/objects/TagOpen.h"
#include "variables/objects/VariableCallbacks.h"
#include "variables/realtime/RTGlobal.h"

// Programs pass truth values as numbers.
static int32_t CompareRefObjNames(const RefObject* a, const RefObject* b, int32_t caseSensitive, int32_t reverse)
{
    return ResourceObjNameCmp(a, b, caseSensitive != 0, reverse != 0);
}
static int32_t CompareRefObjNameWithText(const RefObject* object, LStrHandle text, int32_t caseSensitive, int32_t reverse)
{
    return ResourceObjNameStrCmp(object, text, caseSensitive != 0, reverse != 0);
}
static int32_t CompareRefObjNameWithPStr(const RefObject* object, ConstPStr text, int32_t caseSensitive, int32_t reverse)
{
    return ResourceObjNameSubStrCmp(object, text, caseSensitive != 0, reverse != 0);
}
static int32_t RefObjNameLength(const RefObject* object, int32_t reallyUnnamedOnly) { return ResourceObjNameLengthEx(object, reallyUnnamedOnly != 0); }

const RTRoutine gencode::legacy::kRoutines[] = {
    /*   0 */ RESERVED,
    /*   1 */ RESERVED,
    /*   2 */ RESERVED,
    /*   3 */ RESERVED,
    /*   4 */ RESERVED,
    /*   5 */ RESERVED,
    /*   6 */ RESERVED,
    /*   7 */ BARE_ROUTINE(PPCAsmF64ToU32),
    /*   8 */ BARE_ROUTINE(StdKQEntryHelper),
    /*   9 */ BARE_ROUTINE(StdKQExitHelper),
    /*  10 */ ROUTINE(CopyRsrcObjNameToStr),
    /*  11 */ ROUTINE(FindRefObj),
    /*  12 */ ROUTINE(CpyCvtSessionArrayToUDRefnumArrayDSTM),
    /*  13 */ ROUTINE(CpyCvtUDRefnumArrayToSessionArrayDSTM),
    /*  14 */ ROUTINE(CpyCvtStrArrayToUDRefnumArrayDSTM),
    /*  15 */ ROUTINE(CpyCvtUDRefnumArrayToStrArrayDSTM),
    /*  16 */ ROUTINE(CompareRefObjNames),
    /*  17 */ ROUTINE(CompareRefObjNameWithText),
    /*  18 */ ROUTINE(CompareRefObjNameWithPStr),
    /*  19 */ ROUTINE(OculGetAttribute),
    /*  20 */ ROUTINE(OculSetAttribute),
    /*  21 */ ANSWERING(ProgRetrieveRun, 0),
    /*  22 */ ROUTINE(KQEntrance),
    /*  23 */ ROUTINE(PooledKQEntrance),
    /*  24 */ BARE_ROUTINE(EnQRunQ),
    /*  25 */ BARE_ROUTINE(CondSchedClmp),
    /*  26 */ ROUTINE(KQExit),
    /*  27 */ ROUTINE(WriteDCOTransferData),
    /*  28 */ BARE_ROUTINE(EnqPrRunQ),
    /*  29 */ ROUTINE(RemQEKQEntry),
    /*  30 */ ROUTINE(UnitAccess),
    /*  31 */ ROUTINE(ExecPostedProcRecPost),
    /*  32 */ ROUTINE(InitAllocProfStats),
    /*  33 */ ROUTINE(GetSetJQInfo),
    /*  34 */ ROUTINE(QueueUpdate),
    /*  35 */ ROUTINE(SubrKQEntrance),
    /*  36 */ ROUTINE(SubrKQExit),
    /*  37 */ ROUTINE(RealWait),
    /*  38 */ ROUTINE(KQNormalInitCProcsHelper),
    /*  39 */ ROUTINE(WriteFlatTransferData),
    /*  40 */ ROUTINE(WriteFlatHandleTransferData),
    /*  41 */ ROUTINE(ReadFlatTransferData),
    /*  42 */ ROUTINE(ReadFlatHandleTransferData),
    /*  43 */ ROUTINE(KQCodeFailure),
    /*  44 */ ROUTINE(NormalKQInitProc),
    /*  45 */ ROUTINE(NormalKQDisposeProc),
    /*  46 */ ROUTINE(NormalKQLoadProc),
    /*  47 */ ROUTINE(KQEnt),
    /*  48 */ ROUTINE(RTSetCleanupProc),
    /*  49 */ ROUTINE(FlagAnxiousDeallocVarProc),
    /*  50 */ ANSWERING(OpenSubWindow, 0),
    /*  51 */ ROUTINE(Write2DStripChartHistoryData),
    /*  52 */ ROUTINE(WriteNonFlatVectChartHistoryData),
    /*  53 */ ROUTINE(WriteVectStripChartHistoryDataUID),
    /*  54 */ ROUTINE(ReadDCOTransferData),
    /*  55 */ ROUTINE(LatchedBoolTxDataHasBeenRead),
    /*  56 */ ROUTINE(InitDisposeProtectedStripChartRec),
    /*  57 */ ROUTINE(WriteJQGlobal),
    /*  58 */ ROUTINE(ResetToDefaultDataDSTM),
    /*  59 */ ROUTINE(GetCallChain),
    /*  60 */ ROUTINE(SetErrorIOClust),
    /*  61 */ ROUTINE(SetErrorIOClustFromRsrc),
    /*  62 */ ROUTINE(SetErrorIOClustWithArg),
    /*  63 */ BARE_ROUTINE(DBPrintf),
    /*  64 */ ROUTINE(StopHere),
    /*  65 */ ROUTINE(DevOpen),
    /*  66 */ ROUTINE(DevWrtRd),
    /*  67 */ ROUTINE(DevCtrlStat),
    /*  68 */ ROUTINE(DevAbort),
    /*  69 */ ROUTINE(LockFlat),
    /*  70 */ ROUTINE(UnlockUnflat),
    /*  71 */ ROUTINE(CountDSHandlesDSTM),
    /*  72 */ ROUTINE(FlattenInLStrDSTM),
    /*  73 */ ROUTINE(UnFlattenFromLStrDSTM),
    /*  74 */ ROUTINE(TypeCast),
    /*  75 */ ROUTINE(FlatArrayResize),
    /*  76 */ ROUTINE(FlatVectorResize),
    /*  77 */ ROUTINE(FlatHandleResize),
    /*  78 */ ROUTINE(ArrayResizeDSTM),
    /*  79 */ ROUTINE(VectorResizeRT),
    /*  80 */ ROUTINE(SetArraySizeDSTM),
    /*  81 */ ROUTINE(DeflateDataDSTM),
    /*  82 */ ROUTINE(DeflateSubDataDSTM),
    /*  83 */ ROUTINE(InflateDefDataDSTM),
    /*  84 */ ROUTINE(ConvertNum),
    /*  85 */ ROUTINE(LStrToXStr),
    /*  86 */ ROUTINE(XStrToLStr),
    /*  87 */ ROUTINE(LStrToInnerLStrXStr),
    /*  88 */ ROUTINE(InnerLStrXStrToLStr),
    /*  89 */ ROUTINE(CopyDataDSTM),
    /*  90 */ ROUTINE(CopyLStr),
    /*  91 */ ROUTINE(CopySString),
    /*  92 */ ROUTINE(CopyPath),
    /*  93 */ ROUTINE(CopyFlatArray),
    /*  94 */ ROUTINE(CopyFlatPreallocArray),
    /*  95 */ ROUTINE(CopyBndFixString),
    /*  96 */ ROUTINE(CopySBndFixString),
    /*  97 */ ROUTINE(CopyConvertMeasureData),
    /*  98 */ ROUTINE(GetComVTable),
    /*  99 */ ROUTINE(JqVariantCompare),
    /* 100 */ ROUTINE(JqVariantCopy),
    /* 101 */ ROUTINE(JqVariantIsEmpty),
    /* 102 */ ROUTINE(JqVariantSetToEmpty),
    /* 103 */ ROUTINE(ConvertFlatGDataToJqVariant),
    /* 104 */ ROUTINE(ConvertJqVariantToFlatGData),
    /* 105 */ ROUTINE(ConvertGDataToJqVariantExec),
    /* 106 */ ROUTINE(SwapGDataWithJqVariant),
    /* 107 */ ROUTINE(ConvertJqVariantToGDataExec),
    /* 108 */ ROUTINE(SwapJqVariantWithGData),
    /* 109 */ ROUTINE(JqVariantSetAttribute),
    /* 110 */ ROUTINE(JqVariantGetAttribute),
    /* 111 */ ROUTINE(JqVariantAttributeDestroy),
    /* 112 */ ROUTINE(JqVariantGetAllAttributes),
    /* 113 */ ROUTINE(QSort2),
    /* 114 */ ROUTINE(NArrayElts),
    /* 115 */ ROUTINE(NSubArrayElts),
    /* 116 */ ROUTINE(RotateArray),
    /* 117 */ ROUTINE(RotateSubArray),
    /* 118 */ ROUTINE(ReshapeArray),
    /* 119 */ ROUTINE(ReshapeSubArray),
    /* 120 */ ROUTINE(TransposeArray),
    /* 121 */ ROUTINE(ReverseArray),
    /* 122 */ ROUTINE(ArrayToTable),
    /* 123 */ ROUTINE(TableToArray),
    /* 124 */ ROUTINE(InitArray),
    /* 125 */ ROUTINE(InsertIntoArray),
    /* 126 */ ROUTINE(DeleteFromArray),
    /* 127 */ ROUTINE(MilliSecs),
    /* 128 */ ROUTINE(TimeInSecs),
    /* 129 */ ROUTINE(ATime128ToJQDateRec),
    /* 130 */ ROUTINE(JQDateRecToATime128),
    /* 131 */ ROUTINE(DateLStr),
    /* 132 */ ROUTINE(TimeLStr),
    /* 133 */ ROUTINE(FormatDateTimeString),
    /* 134 */ ANSWERING(StringInBVTagList, 0),
    /* 135 */ ROUTINE(WIsAtRootLevel),
    /* 136 */ ROUTINE(InflateDefDataForCINDSTM),
    /* 137 */ ROUTINE(RandomGen),
    /* 138 */ ROUTINE(RandomGenWithState),
    /* 139 */ ROUTINE(RandomGenInitState),
    /* 140 */ ROUTINE(JQShutDown),
    /* 141 */ ROUTINE(ScriptNodeExec),
    /* 142 */ ROUTINE(ScriptNodeCleanup),
    /* 143 */ ROUTINE(ScriptNodeInitServer),
    /* 144 */ ROUTINE(RTFeedlinkRefOpen),
    /* 145 */ ROUTINE(RTFeedlinkRefClose),
    /* 146 */ ROUTINE(RTFeedlinkRefRead),
    /* 147 */ ROUTINE(RTFeedlinkRefWrite),
    /* 148 */ ROUTINE(JQObjUIDGetImplicitControlRef),
    /* 149 */ ROUTINE(KQRefPrepNativeCall),
    /* 150 */ ROUTINE(CBRPrepareCall),
    /* 151 */ ROUTINE(CBRHandleNonStomperCallingStomper),
    /* 152 */ ROUTINE(KQRefFinishNativeCall),
    /* 153 */ BARE_ROUTINE(*kReleaseJQAppRef),
    /* 154 */ BARE_ROUTINE(*kReleaseKQRef),
    /* 155 */ ROUTINE(KQRefPtrRelease),
    /* 156 */ BARE_ROUTINE(*kReleaseJQObjRef),
    /* 157 */ ROUTINE(KillJQObjAsyncRef),
    /* 158 */ ROUTINE(PostKQRefRelease),
    /* 159 */ ROUTINE(SetArraySzAndInflateNewEltDSTM),
    /* 160 */ ROUTINE(GetDSFromRef),
    /* 161 */ ROUTINE(SignalFPActivity),
    /* 162 */ ROUTINE(ErrorOutOccurred),
    /* 163 */ ROUTINE(EventNodeRTInit),
    /* 164 */ ROUTINE(GetEventRTData),
    /* 165 */ ROUTINE(EventNodeDoneProcessing),
    /* 166 */ ANSWERING(SetEventNodeVariantData, kNotSupportedErr),
    /* 167 */ ROUTINE(FlattenJQXMLDSTM),
    /* 168 */ ROUTINE(UnFlattenJQXMLDSTM),
    /* 169 */ ROUTINE(KillFPAsyncRef),
    /* 170 */ ROUTINE(ExtFuncWrapper),
    /* 171 */ ROUTINE(VectorSwapReplaceElt),
    /* 172 */ ROUTINE(GMCookieToSesn),
    /* 173 */ ROUTINE(GMRegisterSesn),
    /* 174 */ ROUTINE(MergeSignalsRT),
    /* 175 */ ROUTINE(SplitSignalsRT),
    /* 176 */ ROUTINE(GMRegisterRCGenSessionInfoViaClassDef),
    /* 177 */ ROUTINE(GMOpenSesn),
    /* 178 */ ROUTINE(GMAddRCGenEventInfo),
    /* 179 */ ROUTINE(ConvertTime),
    /* 180 */ ROUTINE(CmpTime),
    /* 181 */ ROUTINE(AddAbsTime),
    /* 182 */ ROUTINE(SubAbsTime),
    /* 183 */ ROUTINE(GetCurrentATime128),
    /* 184 */ ROUTINE(SetErrorIOClustWithArgAndSrc),
    /* 185 */ ROUTINE(CmpDigitalTableData),
    /* 186 */ ROUTINE(CopyConvertDynamicData),
    /* 187 */ ROUTINE(FeedlinkGetProperty),
    /* 188 */ ROUTINE(FeedlinkSetProperty),
    /* 189 */ ROUTINE(GetPendingEventRTInfo),
    /* 190 */ ROUTINE(DynEventAllocRegInfo),
    /* 191 */ ROUTINE(DynEventCheckRegInfo),
    /* 192 */ ROUTINE(DynEventFreeRegInfo),
    /* 193 */ ROUTINE(DynEventRegister),
    /* 194 */ ROUTINE(UserEventCreate),
    /* 195 */ ROUTINE(UserEventDestroy),
    /* 196 */ ROUTINE(UserEventPost),
    /* 197 */ ROUTINE(PrimitiveDDTFixup),
    /* 198 */ ROUTINE(StartNewExtraESystem),
    /* 199 */ ROUTINE(StopExtraESystem),
    /* 200 */ ROUTINE(GetKQRefForStatKQRef),
    /* 201 */ ROUTINE(KQRefDestroyMessage),
    /* 202 */ ROUTINE(DynEventAllocGUIDInfo),
    /* 203 */ ROUTINE(EventToEventTypeEnum),
    /* 204 */ ROUTINE(PlugInDDOGenCodeCallBack),
    /* 205 */ ROUTINE(ScheduleWait),
    /* 206 */ ROUTINE(TimedLoopReserveUnreserveProc),
    /* 207 */ ROUTINE(TimedLoopActivateAlarm),
    /* 208 */ ROUTINE(TimedLoopDeActivateAlarm),
    /* 209 */ ROUTINE(TimedLoopAbortAlarm),
    /* 210 */ ROUTINE(TimedLoopIOScanUpdate),
    /* 211 */ ROUTINE(CompareJQObjRefs),
    /* 212 */ ROUTINE(CompareKQRefs),
    /* 213 */ ROUTINE(CompareJQAppRefs),
    /* 214 */ ROUTINE(JQObjGetThisAppRef),
    /* 215 */ ROUTINE(JQObjGetThisKQRef),
    /* 216 */ ROUTINE(UDClassInstCopy),
    /* 217 */ ROUTINE(UDClassInstSeparateFromDefaultDefault),
    /* 218 */ ROUTINE(DataContainingUDClassInstSeparateFromDefaultDefault),
    /* 219 */ ROUTINE(UDClassInstCompareDowncast),
    /* 220 */ ROUTINE(UDClassInstDeflate),
    /* 221 */ ROUTINE(UDClassInstResetForZeroIteration),
    /* 222 */ ROUTINE(UDClassInstNotEqualTest),
    /* 223 */ ROUTINE(UDClassInstCompare),
    /* 224 */ ROUTINE(UDClassInstGetDispatchIndex),
    /* 225 */ ROUTINE(UDClassInstGetDispatchReservedDSH),
    /* 226 */ ROUTINE(GetOfstOfOneLvlDataOfstForOMUDClass),
    /* 227 */ ROUTINE(RTSetCleanupProcForKQRefs),
    /* 228 */ ROUTINE(MakeTDRFromDSTM),
    /* 229 */ ROUTINE(ClearTDR),
    /* 230 */ RESERVED,
    /* 231 */ BARE_ROUTINE(*kReleaseProjRef),
    /* 232 */ ROUTINE(SetErrorIOClustWithRsrcAndParamBlock),
    /* 233 */ ROUTINE(SetErrorIOClustWithRsrcAndErrString),
    /* 234 */ ROUTINE(SetErrorIOClustForPropNode),
    /* 235 */ ROUTINE(CompareProjRefs),
    /* 236 */ ROUTINE(RegExpReplace),
    /* 237 */ ROUTINE(DataNodeSpecialCopy),
    /* 238 */ ROUTINE(LocaleAwareStringArraySort),
    /* 239 */ RESERVED,
    /* 240 */ ROUTINE(ConvertSystemStringToUTF8),
    /* 241 */ ROUTINE(ConvertUTF8StringToSystem),
    /* 242 */ ROUTINE(GMDisposeSesnInternal),
    /* 243 */ ROUTINE(GMDisposeSesnPrivate),
    /* 244 */ ROUTINE(StatKQRefReserve),
    /* 245 */ ROUTINE(ExtFuncCBWrapper),
    /* 246 */ ROUTINE(ExtFuncDynLibWrapper),
    /* 247 */ ROUTINE(ExtFuncParamSizeWrapper),
    /* 248 */ ROUTINE(ExtFuncParamCheckGuardWrapper),
    /* 249 */ ROUTINE(ExtFuncParamSrcGuardWrapper),
    /* 250 */ ROUTINE(ExtFuncParamSrcCheckGuardWrapper),
    /* 251 */ ROUTINE(RTFIFOSysInit),
    /* 252 */ ROUTINE(RTFIFOReset),
    /* 253 */ ROUTINE(RTFIFOUnreserve),
    /* 254 */ ROUTINE(RTFIFOCreate),
    /* 255 */ ROUTINE(RTFIFORead),
    /* 256 */ ROUTINE(RTFIFOWrite),
    /* 257 */ ROUTINE(RTFIFODelete),
    /* 258 */ ROUTINE(RTFIFOReadArray),
    /* 259 */ ROUTINE(RTFIFOWriteArray),
    /* 260 */ ROUTINE(RTFIFOReadWaveform),
    /* 261 */ ROUTINE(RTFIFOWriteWaveform),
    /* 262 */ ANSWERING(SceneGraphProcessUpdateQueue, 0),
    /* 263 */ ROUTINE(CompareSceneRefs),
    /* 264 */ ROUTINE(GetVariantPtrIfValid),
    /* 265 */ ROUTINE(IndexArrayInterface),
    /* 266 */ ROUTINE(InsertIntoArrayInterface),
    /* 267 */ ROUTINE(CopyArrayInterfaceToInterface),
    /* 268 */ ROUTINE(CopyArrayInterfaceToHandle),
    /* 269 */ ROUTINE(CopyArrayHandleToInterface),
    /* 270 */ ROUTINE(ResizeArrayInterface),
    /* 271 */ ROUTINE(GetArrayInterfaceDataPtr),
    /* 272 */ ROUTINE(GetArrayInterfaceDimSize),
    /* 273 */ ROUTINE(SetFileIOErrorText),
    /* 274 */ ROUTINE(NewDataValueReference),
    /* 275 */ ROUTINE(DeleteDataValueReference),
    /* 276 */ ROUTINE(DataValueReferenceLock),
    /* 277 */ ROUTINE(DataValueReferenceUnlock),
    /* 278 */ ROUTINE(DataValueReferenceCancelLock),
    /* 279 */ ROUTINE(DataValueStoreDSInit),
    /* 280 */ ROUTINE(DataValueReferenceCheckValidityOfDowncast),
    /* 281 */ ROUTINE(FlatArrayInterfaceResize),
    /* 282 */ ROUTINE(ArrayInterfaceResizeDSTM),
    /* 283 */ ROUTINE(GetArraySpecifier),
    /* 284 */ ROUTINE(RTBuildMatrixAppendElem_Real),
    /* 285 */ ROUTINE(RTBuildMatrixAppendElem_Complex),
    /* 286 */ ROUTINE(RTBuildMatrixAppendVector_Real),
    /* 287 */ ROUTINE(RTBuildMatrixAppendVector_Complex),
    /* 288 */ ROUTINE(RTBuildMatrixAppendMatrix_Real),
    /* 289 */ ROUTINE(RTBuildMatrixAppendMatrix_Complex),
    /* 290 */ ROUTINE(RTGetMatrixDiagonal_Real),
    /* 291 */ ROUTINE(RTGetMatrixDiagonal_Complex),
    /* 292 */ ROUTINE(RTGetMatrixElement_Real),
    /* 293 */ ROUTINE(RTGetMatrixElement_Complex),
    /* 294 */ ROUTINE(RTGetMatrixElements_Real),
    /* 295 */ ROUTINE(RTGetMatrixElements_Complex),
    /* 296 */ ROUTINE(RTGetSubmatrix_Real),
    /* 297 */ ROUTINE(RTGetSubmatrix_Complex),
    /* 298 */ ROUTINE(RTSetMatrixDiagonal_Real),
    /* 299 */ ROUTINE(RTSetMatrixDiagonal_Complex),
    /* 300 */ ROUTINE(RTSetMatrixDiagonalVector_Real),
    /* 301 */ ROUTINE(RTSetMatrixDiagonalVector_Complex),
    /* 302 */ ROUTINE(RTSetMatrixDiagonalScalar_Real),
    /* 303 */ ROUTINE(RTSetMatrixDiagonalScalar_Complex),
    /* 304 */ ROUTINE(RTSetMatrixElement_Real),
    /* 305 */ ROUTINE(RTSetMatrixElement_Complex),
    /* 306 */ ROUTINE(RTSetMatrixElements_Real),
    /* 307 */ ROUTINE(RTSetMatrixElements_Complex),
    /* 308 */ ROUTINE(RTSetSubmatrixScalar_Real),
    /* 309 */ ROUTINE(RTSetSubmatrixScalar_Complex),
    /* 310 */ ROUTINE(RTSetSubmatrix_Real),
    /* 311 */ ROUTINE(RTSetSubmatrix_Complex),
    /* 312 */ ROUTINE(RTResizeMatrix_Real),
    /* 313 */ ROUTINE(RTResizeMatrix_Complex),
    /* 314 */ ROUTINE(RTTransposeMatrix_Real),
    /* 315 */ ROUTINE(RTTransposeMatrix_Complex),
    /* 316 */ ROUTINE(RTFXPDiv32by16),
    /* 317 */ ROUTINE(RTFXPDiv64by32),
    /* 318 */ ROUTINE(RTFXPDiv64by64),
    /* 319 */ ROUTINE(RTMakeStrTDR),
    /* 320 */ ROUTINE(RTStrToNumTDR),
    /* 321 */ ROUTINE(RTFXPFloat32ToFXP),
    /* 322 */ ROUTINE(RTFXPFloat64ToFXP),
    /* 323 */ ROUTINE(RTFXPFloatExtToFXP),
    /* 324 */ ROUTINE(ConvertJQDataToInterface),
    /* 325 */ ROUTINE(ConvertInterfaceToJQData),
    /* 326 */ ROUTINE(ReleaseInterfaceToData),
    /* 327 */ ROUTINE(SetInterfaceDataPtr),
    /* 328 */ ROUTINE(RTFXPSqrt),
    /* 329 */ ANSWERING(DTT_TraceUserString, kNotInThisSystemErr),
    /* 330 */ ROUTINE(GlobalVariableRTGlobalReserve),
    /* 331 */ ROUTINE(GlobalVariableRTGlobalUnreserve),
    /* 332 */ ROUTINE(SharedVariableDynamicReadCallback),
    /* 333 */ ROUTINE(SharedVariableDynamicWriteCallback),
    /* 334 */ ROUTINE(SharedVariableDynamicOpenCallback),
    /* 335 */ ROUTINE(SharedVariableDynamicFinishSyncOpenCallback),
    /* 336 */ ROUTINE(CopyArrayFixedSizeDSTM),
    /* 337 */ RESERVED,
    /* 338 */ RESERVED,
    /* 339 */ RESERVED,
    /* 340 */ RESERVED,
    /* 341 */ RESERVED,
    /* 342 */ ROUTINE(GMCookieAndClassToSesn),
    /* 343 */ ROUTINE(GMRegisterRCGenSessionInfoWithParent),
    /* 344 */ ROUTINE(NewUniquifiedRefObj),
    /* 345 */ ROUTINE(GMCloseSesn),
    /* 346 */ ROUTINE(GetToProbeString),
    /* 347 */ ROUTINE(GMOpenSesnWithClassDef),
    /* 348 */ ROUTINE(GMRegisterCleanupForCleanOnIdleWithKQ),
    /* 349 */ ROUTINE(NormalKQReserveUnReserveProc),
    /* 350 */ ROUTINE(RTBuildMatrixAppendElem_ComplexReal),
    /* 351 */ ROUTINE(RTBuildMatrixAppendVector_ComplexReal),
    /* 352 */ ROUTINE(RTBuildMatrixAppendMatrix_ComplexReal),
    /* 353 */ RESERVED,
    /* 354 */ ROUTINE(GetVariableObjRef),
    /* 355 */ ROUTINE(ResourceObjNameLength),
    /* 356 */ ROUTINE(GeneratedCodeProfiler::InitCallback),
    /* 357 */ ROUTINE(GeneratedCodeProfiler::BeginCallback),
    /* 358 */ ROUTINE(GeneratedCodeProfiler::EndCallback),
    /* 359 */ ROUTINE(IsAdaptiveInplaceness),
    /* 360 */ ROUTINE(GetSubKQCallClass),
    /* 361 */ ROUTINE(AcquireDSStaticProc),
    /* 362 */ ROUTINE(ReleaseDSStaticProc),
    /* 363 */ ROUTINE(GMCookieAndClassToSesnExt),
    /* 364 */ ROUTINE(GetResourceIndex),
    /* 365 */ ROUTINE(ReleaseResourceIndex),
    /* 366 */ ROUTINE(SharedVariableDynamicSearchCallback),
    /* 367 */ ROUTINE(TimedLoopLoadLibrary),
    /* 368 */ ROUTINE(TimedLoopUnloadLibrary),
    /* 369 */ ROUTINE(LinkStreamCallback),
    /* 370 */ ROUTINE(CreateStreamCallback),
    /* 371 */ ANSWERING(UnlinkStreamCallback, kNoErr),
    /* 372 */ ROUTINE(SharedVariableDynamicReadWithTimeoutCallback),
    /* 373 */ ROUTINE(SharedVariableDynamicWriteWithTimeoutCallback),
    /* 374 */ ROUTINE(WaitUntilLinkedStreamCallback),
    /* 375 */ ANSWERING(VerifyAndLinkStreamCallback, kMemErr),
    /* 376 */ ANSWERING(StartStreamCallback, kNoErr),
    /* 377 */ ANSWERING(StopStreamCallback, kNoErr),
    /* 378 */ ROUTINE(FlushAndWaitUntilEmptyStreamCallback),
    /* 379 */ ANSWERING(WaitForStreamStateCallback, kNoErr),
    /* 380 */ ROUTINE(StreamMultiElementReadWithTimeoutCallback),
    /* 381 */ ROUTINE(StreamMultiElementWriteWithTimeoutCallback),
    /* 382 */ ROUTINE(CreateNetworkEndPointCallback),
    /* 383 */ ROUTINE(LinkTimedOutCallback),
    /* 384 */ ROUTINE(SetFlushStreamCallback),
    /* 385 */ ROUTINE(GMCookieAndClassToSesnExt2),
    /* 386 */ ROUTINE(RefObjNameLength),
    /* 387 */ ANSWERING(gGenCallbackSentinel, 0),
};
GENCODE_MODULE(LegacyGencodeCallbacks, 1, legacy, 388)
