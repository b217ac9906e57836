/*
 * Gives compiled programs their way into the engine: a program calls by slot number, and the table
 * leads from there to routines for running units, copying and resizing data, events, references,
 * errors, sessions, matrices and streams. Most entries pass through Guarded, which decides what
 * the program sees when a routine throws. Small adapters before the table turn the programs'
 * numeric truth values into bool for the routines that compare or measure object names. The module
 * made at the end carries the table to the registry, which must have it before the first unit is
 * loaded.
 */
#include "app/callbacks/CallbackTable.h"
#include "app/events/EventLoop.h"
#include "app/start/QuitPath.h"
#include "classes/callbacks/ClassCallbacks.h"
#include "classes/dispatch/DispatchTables.h"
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
static int32_t CompareRefObjNames(const RefObject* a, const RefObject* b, Bool32 caseSensitive, Bool32 reverse)
{
    // The test against 0 makes each non-zero number count as true, also one such as 256, whose
    // lowest byte is 0. If the table led straight to a routine with bool parameters, the program's
    // 32-bit number would be read as a bool, and the result would not be defined. The order of a
    // and b must stay, because the result is that of the comparison in this direction.
    return ResourceObjNameCmp(a, b, caseSensitive != 0, reverse != 0);
}
// Slot 17 holds this adapter. Its parameters must keep their number, order and widths, because
// compiled programs pass their arguments by this layout and the compiler can't check them against
// it: AsRTRoutine turns each entry into the same type.
static int32_t CompareRefObjNameWithText(const RefObject* object, LStrHandle text, Bool32 caseSensitive, Bool32 reverse)
{
    // The object's name is the left side and the text the right one, as in the other adapters;
    // exchanging them would turn the order round for programs that sort by the result.
    return ResourceObjNameStrCmp(object, text, caseSensitive != 0, reverse != 0);
}
// Slot 18 holds this adapter, for text that comes as a ConstPStr instead of a string handle. The
// type says that the text may be null.
static int32_t CompareRefObjNameWithPStr(const RefObject* object, OrNull<ConstPStr> text, Bool32 caseSensitive, Bool32 reverse)
{
    // A null text is passed on as it is, so ResourceObjNameSubStrCmp has to deal with it; nothing
    // is tested here.
    return ResourceObjNameSubStrCmp(object, text, caseSensitive != 0, reverse != 0);
}
// Slot 386 holds this adapter, which gives 0 as the length if the routine throws. Slot 355 is the
// older form without the flag and needs no adapter, as it has no truth value to convert. Programs
// may contain either number, so both entries stay.
static int32_t RefObjNameLength(const RefObject* object, Bool32 reallyUnnamedOnly) { return ResourceObjNameLengthEx(object, reallyUnnamedOnly != 0); }

// The macro of a slot decides how a program goes on after an exception. Comparisons such as slots
// 16 to 18, 99 and 180 then answer 1, where ROUTINE would give null; slot 162 answers that an
// error occurred, and slots 364 and 365 give -1, which isn't mistaken for index 0. In slots 153,
// 154, 156 and 231 the macro's & cancels the *, so the table holds the function that the pointer
// leads to, not the pointer's own address. Stream slots 371, 376, 377 and 379 report kNoErr
// without doing anything, but slot 375 reports kMemErr.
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
    /*  10 */ ERR_ROUTINE(CopyRsrcObjNameToStr),
    /*  11 */ ERR_ROUTINE(FindRefObj),
    /*  12 */ ERR_ROUTINE(CpyCvtSessionArrayToUDRefnumArrayDSTM),
    /*  13 */ ERR_ROUTINE(CpyCvtUDRefnumArrayToSessionArrayDSTM),
    /*  14 */ ERR_ROUTINE(CpyCvtStrArrayToUDRefnumArrayDSTM),
    /*  15 */ ERR_ROUTINE(CpyCvtUDRefnumArrayToStrArrayDSTM),
    /*  16 */ ROUTINE_OR(CompareRefObjNames, 1),
    /*  17 */ ROUTINE_OR(CompareRefObjNameWithText, 1),
    /*  18 */ ROUTINE_OR(CompareRefObjNameWithPStr, 1),
    /*  19 */ ROUTINE(OculGetAttribute),
    /*  20 */ ROUTINE(OculSetAttribute),
    /*  21 */ ANSWERING(ProgRetrieveRun, 0),
    /*  22 */ ROUTINE_OR(KQEntrance, 0),
    /*  23 */ ROUTINE(PooledKQEntrance),
    /*  24 */ BARE_ROUTINE(EnQRunQ),
    /*  25 */ BARE_ROUTINE(CondSchedClmp),
    /*  26 */ ROUTINE(KQExit),
    /*  27 */ ERR_ROUTINE(WriteDCOTransferData),
    /*  28 */ BARE_ROUTINE(EnqPrRunQ),
    /*  29 */ ROUTINE(RemQEKQEntry),
    /*  30 */ ROUTINE(UnitAccess),
    /*  31 */ ROUTINE_OR(ExecPostedProcRecPost, 0),
    /*  32 */ ERR_ROUTINE(InitAllocProfStats),
    /*  33 */ ROUTINE(GetSetJQInfo),
    /*  34 */ ERR_ROUTINE(QueueUpdate),
    /*  35 */ ROUTINE(SubrKQEntrance),
    /*  36 */ ROUTINE(SubrKQExit),
    /*  37 */ ROUTINE_OR(RealWait, 0),
    /*  38 */ ROUTINE(KQNormalInitCProcsHelper),
    /*  39 */ ERR_ROUTINE(WriteFlatTransferData),
    /*  40 */ ERR_ROUTINE(WriteFlatHandleTransferData),
    /*  41 */ ERR_ROUTINE(ReadFlatTransferData),
    /*  42 */ ERR_ROUTINE(ReadFlatHandleTransferData),
    /*  43 */ ROUTINE(KQCodeFailure),
    /*  44 */ ERR_ROUTINE(NormalKQInitProc),
    /*  45 */ ROUTINE_OR(NormalKQDisposeProc, 0),
    /*  46 */ ERR_ROUTINE(NormalKQLoadProc),
    /*  47 */ ROUTINE(KQEnt),
    /*  48 */ ROUTINE_OR(RTSetCleanupProc, 0),
    /*  49 */ ROUTINE(FlagAnxiousDeallocVarProc),
    /*  50 */ ANSWERING(OpenSubWindow, 0),
    /*  51 */ ERR_ROUTINE(Write2DStripChartHistoryData),
    /*  52 */ ERR_ROUTINE(WriteNonFlatVectChartHistoryData),
    /*  53 */ ERR_ROUTINE(WriteVectStripChartHistoryDataUID),
    /*  54 */ ERR_ROUTINE(ReadDCOTransferData),
    /*  55 */ ERR_ROUTINE(LatchedBoolTxDataHasBeenRead),
    /*  56 */ ERR_ROUTINE(InitDisposeProtectedStripChartRec),
    /*  57 */ ERR_ROUTINE(WriteJQGlobal),
    /*  58 */ ERR_ROUTINE(ResetToDefaultDataDSTM),
    /*  59 */ ERR_ROUTINE(GetCallChain),
    /*  60 */ ERR_ROUTINE(SetErrorIOClust),
    /*  61 */ ERR_ROUTINE(SetErrorIOClustFromRsrc),
    /*  62 */ ERR_ROUTINE(SetErrorIOClustWithArg),
    /*  63 */ BARE_ROUTINE(DBPrintf),
    /*  64 */ ROUTINE_OR(StopHere, 0),
    /*  65 */ ROUTINE(DevOpen),
    /*  66 */ ERR_ROUTINE(DevWrtRd),
    /*  67 */ ERR_ROUTINE(DevCtrlStat),
    /*  68 */ ERR_ROUTINE(DevAbort),
    /*  69 */ ROUTINE(LockFlat),
    /*  70 */ ROUTINE(UnlockUnflat),
    /*  71 */ ROUTINE_OR(CountDSHandlesDSTM, 1),
    /*  72 */ ERR_ROUTINE(FlattenInLStrDSTM),
    /*  73 */ ERR_ROUTINE(UnFlattenFromLStrDSTM),
    /*  74 */ ERR_ROUTINE(TypeCast),
    /*  75 */ ERR_ROUTINE(FlatArrayResize),
    /*  76 */ ERR_ROUTINE(FlatVectorResize),
    /*  77 */ ERR_ROUTINE(FlatHandleResize),
    /*  78 */ ERR_ROUTINE(ArrayResizeDSTM),
    /*  79 */ ERR_ROUTINE(VectorResizeRT),
    /*  80 */ ERR_ROUTINE(SetArraySizeDSTM),
    /*  81 */ ROUTINE_OR(DeflateDataDSTM, 0),
    /*  82 */ ROUTINE_OR(DeflateSubDataDSTM, 0),
    /*  83 */ ERR_ROUTINE(InflateDefDataDSTM),
    /*  84 */ ROUTINE(ConvertNum),
    /*  85 */ ERR_ROUTINE(LStrToXStr),
    /*  86 */ ERR_ROUTINE(XStrToLStr),
    /*  87 */ ERR_ROUTINE(LStrToInnerLStrXStr),
    /*  88 */ ERR_ROUTINE(InnerLStrXStrToLStr),
    /*  89 */ ERR_ROUTINE(CopyDataDSTM),
    /*  90 */ ERR_ROUTINE(CopyLStr),
    /*  91 */ ERR_ROUTINE(CopySString),
    /*  92 */ ERR_ROUTINE(CopyPath),
    /*  93 */ ERR_ROUTINE(CopyFlatArray),
    /*  94 */ ERR_ROUTINE(CopyFlatPreallocArray),
    /*  95 */ ERR_ROUTINE(CopyBndFixString),
    /*  96 */ ERR_ROUTINE(CopySBndFixString),
    /*  97 */ ERR_ROUTINE(CopyConvertMeasureData),
    /*  98 */ ROUTINE(GetComVTable),
    /*  99 */ ROUTINE_OR(JqVariantCompare, 1),
    /* 100 */ ERR_ROUTINE(JqVariantCopy),
    /* 101 */ ROUTINE_OR(JqVariantIsEmpty, 1),
    /* 102 */ ERR_ROUTINE(JqVariantSetToEmpty),
    /* 103 */ ERR_ROUTINE(ConvertFlatGDataToJqVariant),
    /* 104 */ ERR_ROUTINE(ConvertJqVariantToFlatGData),
    /* 105 */ ERR_ROUTINE(ConvertGDataToJqVariantExec),
    /* 106 */ ERR_ROUTINE(SwapGDataWithJqVariant),
    /* 107 */ ERR_ROUTINE(ConvertJqVariantToGDataExec),
    /* 108 */ ERR_ROUTINE(SwapJqVariantWithGData),
    /* 109 */ ERR_ROUTINE(JqVariantSetAttribute),
    /* 110 */ ERR_ROUTINE(JqVariantGetAttribute),
    /* 111 */ ERR_ROUTINE(JqVariantAttributeDestroy),
    /* 112 */ ERR_ROUTINE(JqVariantGetAllAttributes),
    /* 113 */ ROUTINE(QSort2),
    /* 114 */ ROUTINE_OR(NArrayElts, 0),
    /* 115 */ ROUTINE_OR(NSubArrayElts, 0),
    /* 116 */ ROUTINE(RotateArray),
    /* 117 */ ROUTINE(RotateSubArray),
    /* 118 */ ERR_ROUTINE(ReshapeArray),
    /* 119 */ ERR_ROUTINE(ReshapeSubArray),
    /* 120 */ ERR_ROUTINE(TransposeArray),
    /* 121 */ ROUTINE(ReverseArray),
    /* 122 */ ERR_ROUTINE(ArrayToTable),
    /* 123 */ ERR_ROUTINE(TableToArray),
    /* 124 */ ERR_ROUTINE(InitArray),
    /* 125 */ ERR_ROUTINE(InsertIntoArray),
    /* 126 */ ERR_ROUTINE(DeleteFromArray),
    /* 127 */ ROUTINE(MilliSecs),
    /* 128 */ ROUTINE(TimeInSecs),
    /* 129 */ ERR_ROUTINE(ATime128ToJQDateRec),
    /* 130 */ ERR_ROUTINE(JQDateRecToATime128),
    /* 131 */ ERR_ROUTINE(DateLStr),
    /* 132 */ ERR_ROUTINE(TimeLStr),
    /* 133 */ ERR_ROUTINE(FormatDateTimeString),
    /* 134 */ ANSWERING(StringInBVTagList, 0),
    /* 135 */ ROUTINE(WIsAtRootLevel),
    /* 136 */ ERR_ROUTINE(InflateDefDataForCINDSTM),
    /* 137 */ ROUTINE(RandomGen),
    /* 138 */ ROUTINE(RandomGenWithState),
    /* 139 */ ROUTINE(RandomGenInitState),
    /* 140 */ ROUTINE(JQShutDown),
    /* 141 */ ERR_ROUTINE(ScriptNodeExec),
    /* 142 */ ROUTINE(ScriptNodeCleanup),
    /* 143 */ ROUTINE(ScriptNodeInitServer),
    /* 144 */ ERR_ROUTINE(RTFeedlinkRefOpen),
    /* 145 */ ERR_ROUTINE(RTFeedlinkRefClose),
    /* 146 */ ERR_ROUTINE(RTFeedlinkRefRead),
    /* 147 */ ERR_ROUTINE(RTFeedlinkRefWrite),
    /* 148 */ ERR_ROUTINE(JQObjUIDGetImplicitControlRef),
    /* 149 */ ERR_ROUTINE(KQRefPrepNativeCall),
    /* 150 */ ERR_ROUTINE(CBRPrepareCall),
    /* 151 */ ERR_ROUTINE(CBRHandleNonStomperCallingStomper),
    /* 152 */ ERR_ROUTINE(KQRefFinishNativeCall),
    /* 153 */ BARE_ROUTINE(*kReleaseJQAppRef),
    /* 154 */ BARE_ROUTINE(*kReleaseKQRef),
    /* 155 */ ERR_ROUTINE(KQRefPtrRelease),
    /* 156 */ BARE_ROUTINE(*kReleaseJQObjRef),
    /* 157 */ ERR_ROUTINE(KillJQObjAsyncRef),
    /* 158 */ ERR_ROUTINE(PostKQRefRelease),
    /* 159 */ ERR_ROUTINE(SetArraySzAndInflateNewEltDSTM),
    /* 160 */ ROUTINE(GetDSFromRef),
    /* 161 */ ROUTINE(SignalFPActivity),
    /* 162 */ ROUTINE_OR(ErrorOutOccurred, 1),
    /* 163 */ ERR_ROUTINE(EventNodeRTInit),
    /* 164 */ ROUTINE_OR(GetEventRTData, kNoEventYetErr),
    /* 165 */ ERR_ROUTINE(EventNodeDoneProcessing),
    /* 166 */ ANSWERING(SetEventNodeVariantData, kNotSupportedErr),
    /* 167 */ ERR_ROUTINE(FlattenJQXMLDSTM),
    /* 168 */ ERR_ROUTINE(UnFlattenJQXMLDSTM),
    /* 169 */ ROUTINE(KillFPAsyncRef),
    /* 170 */ ERR_ROUTINE(ExtFuncWrapper),
    /* 171 */ ROUTINE(VectorSwapReplaceElt),
    /* 172 */ ERR_ROUTINE(GMCookieToSesn),
    /* 173 */ ERR_ROUTINE(GMRegisterSesn),
    /* 174 */ ERR_ROUTINE(MergeSignalsRT),
    /* 175 */ ERR_ROUTINE(SplitSignalsRT),
    /* 176 */ ERR_ROUTINE(GMRegisterRCGenSessionInfoViaClassDef),
    /* 177 */ ERR_ROUTINE(GMOpenSesn),
    /* 178 */ ERR_ROUTINE(GMAddRCGenEventInfo),
    /* 179 */ ROUTINE(ConvertTime),
    /* 180 */ ROUTINE_OR(CmpTime, 1),
    /* 181 */ ROUTINE(AddAbsTime),
    /* 182 */ ROUTINE(SubAbsTime),
    /* 183 */ ROUTINE(GetCurrentATime128),
    /* 184 */ ERR_ROUTINE(SetErrorIOClustWithArgAndSrc),
    /* 185 */ ROUTINE_OR(CmpDigitalTableData, 1),
    /* 186 */ ERR_ROUTINE(CopyConvertDynamicData),
    /* 187 */ ERR_ROUTINE(FeedlinkGetProperty),
    /* 188 */ ERR_ROUTINE(FeedlinkSetProperty),
    /* 189 */ ROUTINE_OR(GetPendingEventRTInfo, 0),
    /* 190 */ ROUTINE(DynEventAllocRegInfo),
    /* 191 */ ERR_ROUTINE(DynEventCheckRegInfo),
    /* 192 */ ERR_ROUTINE(DynEventFreeRegInfo),
    /* 193 */ ERR_ROUTINE(DynEventRegister),
    /* 194 */ ROUTINE(UserEventCreate),
    /* 195 */ ERR_ROUTINE(UserEventDestroy),
    /* 196 */ ERR_ROUTINE(UserEventPost),
    /* 197 */ ERR_ROUTINE(PrimitiveDDTFixup),
    /* 198 */ ROUTINE(StartNewExtraESystem),
    /* 199 */ ROUTINE(StopExtraESystem),
    /* 200 */ ERR_ROUTINE(GetKQRefForStatKQRef),
    /* 201 */ ERR_ROUTINE(KQRefDestroyMessage),
    /* 202 */ ROUTINE(DynEventAllocGUIDInfo),
    /* 203 */ ROUTINE(EventToEventTypeEnum),
    /* 204 */ ERR_ROUTINE(PlugInDDOGenCodeCallBack),
    /* 205 */ ERR_ROUTINE(ScheduleWait),
    /* 206 */ ERR_ROUTINE(TimedLoopReserveUnreserveProc),
    /* 207 */ ERR_ROUTINE(TimedLoopActivateAlarm),
    /* 208 */ ERR_ROUTINE(TimedLoopDeActivateAlarm),
    /* 209 */ ERR_ROUTINE(TimedLoopAbortAlarm),
    /* 210 */ ERR_ROUTINE(TimedLoopIOScanUpdate),
    /* 211 */ ROUTINE(CompareJQObjRefs),
    /* 212 */ ROUTINE(CompareKQRefs),
    /* 213 */ ROUTINE(CompareJQAppRefs),
    /* 214 */ ERR_ROUTINE(JQObjGetThisAppRef),
    /* 215 */ ERR_ROUTINE(JQObjGetThisKQRef),
    /* 216 */ ERR_ROUTINE(UDClassInstCopy),
    /* 217 */ ERR_ROUTINE(UDClassInstSeparateFromDefaultDefault),
    /* 218 */ ERR_ROUTINE(DataContainingUDClassInstSeparateFromDefaultDefault),
    /* 219 */ ERR_ROUTINE(UDClassInstCompareDowncast),
    /* 220 */ ERR_ROUTINE(UDClassInstDeflate),
    /* 221 */ ERR_ROUTINE(UDClassInstResetForZeroIteration),
    /* 222 */ ROUTINE(UDClassInstNotEqualTest),
    /* 223 */ ROUTINE_OR(UDClassInstCompare, 1),
    /* 224 */ ROUTINE_OR(UDClassInstGetDispatchIndex, DispatchTable::kNoIndex),
    /* 225 */ ERR_ROUTINE(UDClassInstGetDispatchReservedDSH),
    /* 226 */ ROUTINE(GetOfstOfOneLvlDataOfstForOMUDClass),
    /* 227 */ ROUTINE_OR(RTSetCleanupProcForKQRefs, 0),
    /* 228 */ ROUTINE(MakeTDRFromDSTM),
    /* 229 */ ROUTINE(ClearTDR),
    /* 230 */ RESERVED,
    /* 231 */ BARE_ROUTINE(*kReleaseProjRef),
    /* 232 */ ERR_ROUTINE(SetErrorIOClustWithRsrcAndParamBlock),
    /* 233 */ ERR_ROUTINE(SetErrorIOClustWithRsrcAndErrString),
    /* 234 */ ERR_ROUTINE(SetErrorIOClustForPropNode),
    /* 235 */ ROUTINE(CompareProjRefs),
    /* 236 */ ERR_ROUTINE(RegExpReplace),
    /* 237 */ ROUTINE_OR(DataNodeSpecialCopy, 0),
    /* 238 */ ERR_ROUTINE(LocaleAwareStringArraySort),
    /* 239 */ RESERVED,
    /* 240 */ ERR_ROUTINE(ConvertSystemStringToUTF8),
    /* 241 */ ERR_ROUTINE(ConvertUTF8StringToSystem),
    /* 242 */ ERR_ROUTINE(GMDisposeSesnInternal),
    /* 243 */ ERR_ROUTINE(GMDisposeSesnPrivate),
    /* 244 */ ERR_ROUTINE(StatKQRefReserve),
    /* 245 */ ERR_ROUTINE(ExtFuncCBWrapper),
    /* 246 */ ERR_ROUTINE(ExtFuncDynLibWrapper),
    /* 247 */ ERR_ROUTINE(ExtFuncParamSizeWrapper),
    /* 248 */ ERR_ROUTINE(ExtFuncParamCheckGuardWrapper),
    /* 249 */ ERR_ROUTINE(ExtFuncParamSrcGuardWrapper),
    /* 250 */ ERR_ROUTINE(ExtFuncParamSrcCheckGuardWrapper),
    /* 251 */ ERR_ROUTINE(RTFIFOSysInit),
    /* 252 */ ERR_ROUTINE(RTFIFOReset),
    /* 253 */ ERR_ROUTINE(RTFIFOUnreserve),
    /* 254 */ ERR_ROUTINE(RTFIFOCreate),
    /* 255 */ ERR_ROUTINE(RTFIFORead),
    /* 256 */ ERR_ROUTINE(RTFIFOWrite),
    /* 257 */ ERR_ROUTINE(RTFIFODelete),
    /* 258 */ ERR_ROUTINE(RTFIFOReadArray),
    /* 259 */ ERR_ROUTINE(RTFIFOWriteArray),
    /* 260 */ ERR_ROUTINE(RTFIFOReadWaveform),
    /* 261 */ ERR_ROUTINE(RTFIFOWriteWaveform),
    /* 262 */ ANSWERING(SceneGraphProcessUpdateQueue, 0),
    /* 263 */ ROUTINE_OR(CompareSceneRefs, 0),
    /* 264 */ ERR_ROUTINE(GetVariantPtrIfValid),
    /* 265 */ ERR_ROUTINE(IndexArrayInterface),
    /* 266 */ ERR_ROUTINE(InsertIntoArrayInterface),
    /* 267 */ ERR_ROUTINE(CopyArrayInterfaceToInterface),
    /* 268 */ ERR_ROUTINE(CopyArrayInterfaceToHandle),
    /* 269 */ ERR_ROUTINE(CopyArrayHandleToInterface),
    /* 270 */ ERR_ROUTINE(ResizeArrayInterface),
    /* 271 */ ERR_ROUTINE(GetArrayInterfaceDataPtr),
    /* 272 */ ERR_ROUTINE(GetArrayInterfaceDimSize),
    /* 273 */ ERR_ROUTINE(SetFileIOErrorText),
    /* 274 */ ERR_ROUTINE(NewDataValueReference),
    /* 275 */ ERR_ROUTINE(DeleteDataValueReference),
    /* 276 */ ROUTINE_OR(DataValueReferenceLock, 1),
    /* 277 */ ROUTINE(DataValueReferenceUnlock),
    /* 278 */ ROUTINE(DataValueReferenceCancelLock),
    /* 279 */ ROUTINE(DataValueStoreDSInit),
    /* 280 */ ERR_ROUTINE(DataValueReferenceCheckValidityOfDowncast),
    /* 281 */ ERR_ROUTINE(FlatArrayInterfaceResize),
    /* 282 */ ERR_ROUTINE(ArrayInterfaceResizeDSTM),
    /* 283 */ ERR_ROUTINE(GetArraySpecifier),
    /* 284 */ ERR_ROUTINE(RTBuildMatrixAppendElem_Real),
    /* 285 */ ERR_ROUTINE(RTBuildMatrixAppendElem_Complex),
    /* 286 */ ERR_ROUTINE(RTBuildMatrixAppendVector_Real),
    /* 287 */ ERR_ROUTINE(RTBuildMatrixAppendVector_Complex),
    /* 288 */ ERR_ROUTINE(RTBuildMatrixAppendMatrix_Real),
    /* 289 */ ERR_ROUTINE(RTBuildMatrixAppendMatrix_Complex),
    /* 290 */ ERR_ROUTINE(RTGetMatrixDiagonal_Real),
    /* 291 */ ERR_ROUTINE(RTGetMatrixDiagonal_Complex),
    /* 292 */ ERR_ROUTINE(RTGetMatrixElement_Real),
    /* 293 */ ERR_ROUTINE(RTGetMatrixElement_Complex),
    /* 294 */ ERR_ROUTINE(RTGetMatrixElements_Real),
    /* 295 */ ERR_ROUTINE(RTGetMatrixElements_Complex),
    /* 296 */ ERR_ROUTINE(RTGetSubmatrix_Real),
    /* 297 */ ERR_ROUTINE(RTGetSubmatrix_Complex),
    /* 298 */ ERR_ROUTINE(RTSetMatrixDiagonal_Real),
    /* 299 */ ERR_ROUTINE(RTSetMatrixDiagonal_Complex),
    /* 300 */ ERR_ROUTINE(RTSetMatrixDiagonalVector_Real),
    /* 301 */ ERR_ROUTINE(RTSetMatrixDiagonalVector_Complex),
    /* 302 */ ERR_ROUTINE(RTSetMatrixDiagonalScalar_Real),
    /* 303 */ ERR_ROUTINE(RTSetMatrixDiagonalScalar_Complex),
    /* 304 */ ERR_ROUTINE(RTSetMatrixElement_Real),
    /* 305 */ ERR_ROUTINE(RTSetMatrixElement_Complex),
    /* 306 */ ERR_ROUTINE(RTSetMatrixElements_Real),
    /* 307 */ ERR_ROUTINE(RTSetMatrixElements_Complex),
    /* 308 */ ERR_ROUTINE(RTSetSubmatrixScalar_Real),
    /* 309 */ ERR_ROUTINE(RTSetSubmatrixScalar_Complex),
    /* 310 */ ERR_ROUTINE(RTSetSubmatrix_Real),
    /* 311 */ ERR_ROUTINE(RTSetSubmatrix_Complex),
    /* 312 */ ERR_ROUTINE(RTResizeMatrix_Real),
    /* 313 */ ERR_ROUTINE(RTResizeMatrix_Complex),
    /* 314 */ ERR_ROUTINE(RTTransposeMatrix_Real),
    /* 315 */ ERR_ROUTINE(RTTransposeMatrix_Complex),
    /* 316 */ ROUTINE(RTFXPDiv32by16),
    /* 317 */ ROUTINE(RTFXPDiv64by32),
    /* 318 */ ROUTINE(RTFXPDiv64by64),
    /* 319 */ ERR_ROUTINE(RTMakeStrTDR),
    /* 320 */ ERR_ROUTINE(RTStrToNumTDR),
    /* 321 */ ROUTINE(RTFXPFloat32ToFXP),
    /* 322 */ ROUTINE(RTFXPFloat64ToFXP),
    /* 323 */ ROUTINE(RTFXPFloatExtToFXP),
    /* 324 */ ERR_ROUTINE(ConvertJQDataToInterface),
    /* 325 */ ERR_ROUTINE(ConvertInterfaceToJQData),
    /* 326 */ ROUTINE_OR(ReleaseInterfaceToData, 0),
    /* 327 */ ERR_ROUTINE(SetInterfaceDataPtr),
    /* 328 */ ROUTINE(RTFXPSqrt),
    /* 329 */ ANSWERING(DTT_TraceUserString, kNotInThisSystemErr),
    /* 330 */ ROUTINE(GlobalVariableRTGlobalReserve),
    /* 331 */ ROUTINE(GlobalVariableRTGlobalUnreserve),
    /* 332 */ ERR_ROUTINE(SharedVariableDynamicReadCallback),
    /* 333 */ ERR_ROUTINE(SharedVariableDynamicWriteCallback),
    /* 334 */ ERR_ROUTINE(SharedVariableDynamicOpenCallback),
    /* 335 */ ERR_ROUTINE(SharedVariableDynamicFinishSyncOpenCallback),
    /* 336 */ ERR_ROUTINE(CopyArrayFixedSizeDSTM),
    /* 337 */ RESERVED,
    /* 338 */ RESERVED,
    /* 339 */ RESERVED,
    /* 340 */ RESERVED,
    /* 341 */ RESERVED,
    /* 342 */ ERR_ROUTINE(GMCookieAndClassToSesn),
    /* 343 */ ERR_ROUTINE(GMRegisterRCGenSessionInfoWithParent),
    /* 344 */ ERR_ROUTINE(NewUniquifiedRefObj),
    /* 345 */ ERR_ROUTINE(GMCloseSesn),
    /* 346 */ ERR_ROUTINE(GetToProbeString),
    /* 347 */ ERR_ROUTINE(GMOpenSesnWithClassDef),
    /* 348 */ ERR_ROUTINE(GMRegisterCleanupForCleanOnIdleWithKQ),
    /* 349 */ ROUTINE_OR(NormalKQReserveUnReserveProc, 0),
    /* 350 */ ERR_ROUTINE(RTBuildMatrixAppendElem_ComplexReal),
    /* 351 */ ERR_ROUTINE(RTBuildMatrixAppendVector_ComplexReal),
    /* 352 */ ERR_ROUTINE(RTBuildMatrixAppendMatrix_ComplexReal),
    /* 353 */ RESERVED,
    /* 354 */ ERR_ROUTINE(GetVariableObjRef),
    /* 355 */ ROUTINE_OR(ResourceObjNameLength, 0),
    /* 356 */ ROUTINE(GeneratedCodeProfiler::InitCallback),
    /* 357 */ ROUTINE(GeneratedCodeProfiler::BeginCallback),
    /* 358 */ ROUTINE(GeneratedCodeProfiler::EndCallback),
    /* 359 */ ROUTINE_OR(IsAdaptiveInplaceness, 0),
    /* 360 */ ROUTINE_OR(GetSubKQCallClass, kCallOther),
    /* 361 */ ROUTINE(AcquireDSStaticProc),
    /* 362 */ ROUTINE_OR(ReleaseDSStaticProc, 0),
    /* 363 */ ERR_ROUTINE(GMCookieAndClassToSesnExt),
    /* 364 */ ROUTINE_OR(GetResourceIndex, -1),
    /* 365 */ ROUTINE_OR(ReleaseResourceIndex, -1),
    /* 366 */ ERR_ROUTINE(SharedVariableDynamicSearchCallback),
    /* 367 */ ROUTINE(TimedLoopLoadLibrary),
    /* 368 */ ROUTINE(TimedLoopUnloadLibrary),
    /* 369 */ ERR_ROUTINE(LinkStreamCallback),
    /* 370 */ ERR_ROUTINE(CreateStreamCallback),
    /* 371 */ ANSWERING(UnlinkStreamCallback, kNoErr),
    /* 372 */ ERR_ROUTINE(SharedVariableDynamicReadWithTimeoutCallback),
    /* 373 */ ERR_ROUTINE(SharedVariableDynamicWriteWithTimeoutCallback),
    /* 374 */ ERR_ROUTINE(WaitUntilLinkedStreamCallback),
    /* 375 */ ANSWERING(VerifyAndLinkStreamCallback, kMemErr),
    /* 376 */ ANSWERING(StartStreamCallback, kNoErr),
    /* 377 */ ANSWERING(StopStreamCallback, kNoErr),
    /* 378 */ ERR_ROUTINE(FlushAndWaitUntilEmptyStreamCallback),
    /* 379 */ ANSWERING(WaitForStreamStateCallback, kNoErr),
    /* 380 */ ERR_ROUTINE(StreamMultiElementReadWithTimeoutCallback),
    /* 381 */ ERR_ROUTINE(StreamMultiElementWriteWithTimeoutCallback),
    /* 382 */ ERR_ROUTINE(CreateNetworkEndPointCallback),
    /* 383 */ ERR_ROUTINE(LinkTimedOutCallback),
    /* 384 */ ERR_ROUTINE(SetFlushStreamCallback),
    /* 385 */ ERR_ROUTINE(GMCookieAndClassToSesnExt2),
    /* 386 */ ROUTINE_OR(RefObjNameLength, 0),
    /* 387 */ ANSWERING(gGenCallbackSentinel, 0),
};
// The count is the last slot number plus one: 387 + 1 = 388. If a line is lost, the table has 387
// entries and the static_assert stops the build, before programs could reach wrong routines. It
// can't notice two lines that have changed places, or one line removed and another added, since
// the size stays the same. A new routine goes after slot 387, as slot 388, and the count becomes
// 389; the sentinel keeps its number like each other entry. The module object is made on the first
// call of Module(), and later calls return the same one.
GENCODE_MODULE(LegacyGencodeCallbacks, 1, legacy, 388)
