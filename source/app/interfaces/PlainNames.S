# What outside libraries and loaded code call by its plain name, though it is no extern "C" for the engine itself. The symbols on the
# right are the compiler's names of the same routines: where one changes, the engine doesn't link until it is changed here, too.

    .machine ppc
    .text

    .macro plain name, routine
    .globl \name
    .type \name, @function
\name:
    b \routine
    .size \name, . - \name
    .endm

# Texts that end with a 0
    plain StrLen, _Z6StrLenPKc
    plain StrCpy, _Z6StrCpyPcPKc
    plain StrCat, _Z6StrCatPcPKc
    plain StrNCpy, _Z7StrNCpyPcPKci
    plain StrCmp, _Z6StrCmpPKcS0_
    plain StrCaseCmp, _Z10StrCaseCmpPKcS0_
    plain StrNCmp, _Z7StrNCmpPKcS0_i
    plain StrNCaseCmp, _Z11StrNCaseCmpPKcS0_i
    plain StrToUpper, _Z10StrToUpperPvi
    plain StrToLower, _Z10StrToLowerPvi

# Texts behind a length byte
    plain PStrCpy, _Z7PStrCpyPhPKh
    plain PStrNCpy, _Z8PStrNCpyPhPKhi
    plain PStrCat, _Z7PStrCatPhPKh
    plain PStrCmp, _Z7PStrCmpPKhS0_
    plain PPStrCmp, _Z8PPStrCmpPKvS0_
    plain PStrCaseCmp, _Z11PStrCaseCmpPKhS0_
    plain PPStrCaseCmp, _Z12PPStrCaseCmpPKvS0_
    plain PStrEqual, _Z9PStrEqualPKhS0_
    plain PStrCaseEqual, _Z13PStrCaseEqualPKhS0_
    plain PStrTerminate, _Z13PStrTerminatePh
    plain PStrTerminateIfRoom, _Z19PStrTerminateIfRoomPh
    plain PToCStr, _Z7PToCStrPKhPc
    plain CToPStr, _Z7CToPStrPKcPh
    plain PStrCaseSearch, _Z14PStrCaseSearchPKhiS0_
    plain PStrReplaceAll, _Z14PStrReplaceAllPhPKhPKcS3_
    plain PStrHash, _Z8PStrHashPKhi
    plain PStrDup, _Z7PStrDupPKh

# Lists of them
    plain CPStrSize, _Z9CPStrSizePK5CPStr
    plain CPStrCmp, _Z8CPStrCmpPK5CPStrS1_
    plain CPStrEqual, _Z10CPStrEqualPK5CPStrS1_
    plain CPStrIndex, _Z10CPStrIndexPP5CPStri
    plain CPStrInsert, _Z11CPStrInsertPP5CPStrPKhi
    plain CPStrRemove, _Z11CPStrRemovePP5CPStri
    plain CPStrReplace, _Z12CPStrReplacePP5CPStrPKhi
    plain CPStrClear, _Z10CPStrClearPP5CPStr
    plain CPStrSearch, _Z11CPStrSearchPP5CPStrPKvPFiS3_PKhE

# Long texts
    plain LStrCmp, _Z7LStrCmpPK4LStrS1_
    plain LStrCaseCmp, _Z11LStrCaseCmpPK4LStrS1_
    plain LHStrCmp, _Z8LHStrCmpPP4LStrS1_
    plain LHStrCaseCmp, _Z12LHStrCaseCmpPP4LStrS1_
    plain LHStrEqual, _Z10LHStrEqualPP4LStrS1_
    plain PtrLenStrCmp, _Z12PtrLenStrCmpPKviS0_i
    plain PtrLenStrCaseCmp, _Z16PtrLenStrCaseCmpPKviS0_i
    plain PStrLStrCaseCmp, _Z15PStrLStrCaseCmpPKhPK4LStr
    plain LToCStr, _Z7LToCStrPK4LStrPc
    plain LToCStrN, _Z8LToCStrNPK4LStrPci
    plain LToPStr, _Z7LToPStrPK4LStrPh
    plain LToCStrNCheckNul, _Z16LToCStrNCheckNulPK4LStrPciPi
    plain PToLStr, _Z7PToLStrPKhP4LStr
    plain LStrFromPtr, _Z11LStrFromPtrPPP4LStriPKv
    plain CToLHStr, _Z8CToLHStrPKcPPP4LStr
    plain PToLHStr, _Z8PToLHStrPKhPPP4LStr
    plain SetLStrHandleSize, _Z17SetLStrHandleSizePPP4LStri
    plain SetLStrHandleText, _Z17SetLStrHandleTextPPP4LStrPKvi
    plain LStrAppendCStr, _Z14LStrAppendCStrPPP4LStrPKc
    plain LStrAppendLStr, _Z14LStrAppendLStrPP4LStrPKS_
    plain LStrAppendNulChar, _Z17LStrAppendNulCharPP4LStr
    plain LStrToLower, _Z11LStrToLowerPP4LStr
    plain LStrToUpper, _Z11LStrToUpperPP4LStr

# Printing
    plain SPrintf, _Z7SPrintfPcPKcz
    plain SPrintfp, _Z8SPrintfpPcPKhz
    plain SPrintfv, _Z8SPrintfvPviPKviP13__va_list_tag
    plain SNPrintf, _Z8SNPrintfPciPKcz
    plain HPrintf, _Z7HPrintfPPcPKcz
    plain PPrintf, _Z7PPrintfPhPKcz
    plain PPrintfp, _Z8PPrintfpPhPKhz
    plain LStrPrintf, _Z10LStrPrintfPP4LStrPKcz
    plain LStrAppendPrintf, _Z16LStrAppendPrintfPP4LStrPKcz

# Numbers
    plain NumToText, _Z9NumToTextPKvisPci
    plain NumToTextEx, _Z11NumToTextExPKviPKsPcihPi
    plain IntToStr, _Z8IntToStrPKvPciiii
    plain MakeIntStr, _Z10MakeIntStrPKvPciiii
    plain Int32ToDecStr, _Z13Int32ToDecStriPci
    plain UInt32ToDecStr, _Z14UInt32ToDecStrjPci
    plain ConvertNum, _Z10ConvertNumiPKviPv
    plain DecStrToNum, _Z11DecStrToNumPPKhii
    plain UDecStrToNum, _Z12UDecStrToNumPPKhii
    plain HexStrToNum, _Z11HexStrToNumPPKhii
    plain OctStrToNum, _Z11OctStrToNumPPKhii
    plain BinStrToNum, _Z11BinStrToNumPPKhii
    plain StrToNum64, _Z10StrToNum64PPKhiiii
    plain RTStrToNum64, _Z12RTStrToNum64PPKhiiiiPx
    plain CStrToNum32, _Z11CStrToNum32PKviiPiii
    plain CStrToNum64, _Z11CStrToNum64PKviiPiii
    plain ScanNumberSyntax, _Z16ScanNumberSyntaxPKvih
    plain TextToFloat64, _Z13TextToFloat64PKvih
    plain SciTextToFloat64, _Z16SciTextToFloat64PPKhihi
    plain SciStrToNum, _Z11SciStrToNumPPKhiiPvh
    plain RTSciStrToNum, _Z13RTSciStrToNumPPKhiiiPv
    plain NarrowStringToNumCore, _Z21NarrowStringToNumCorePKviiPvPsh
    plain TextToNum, _Z9TextToNumPKviiPvs
    plain TextToNumWithMode, _Z17TextToNumWithModePKviiPvsih

# Sorting, searching, random numbers, identifiers and versions
    plain QSort, _Z5QSortPviiPFiPKvS1_E
    plain QSort2, _Z6QSort2PviiiPFiPKvS1_E
    plain QSortEx, _Z7QSortExPviiPFiPKvS1_S_ES_
    plain QSort2Ex, _Z8QSort2ExPviiiPFiPKvS1_S_ES_
    plain BinSearch, _Z9BinSearchPKviiS0_PFiS0_S0_E
    plain BinSearchEx, _Z11BinSearchExPKviiS0_PFiS0_S0_PvES1_
    plain CompareInt32s, _Z13CompareInt32sPKvS0_
    plain RandomGen, _Z9RandomGenPd
    plain RandomGenWithState, _Z18RandomGenWithStatePdP14RandomGenState
    plain RandomGenInitState, _Z18RandomGenInitStateP14RandomGenState
    plain MakeRandomGUID, _Z14MakeRandomGUIDP10JQGuidType
    plain ParseGUIDText, _Z13ParseGUIDTextPKcP10JQGuidType
    plain GUIDToText, _Z10GUIDToTextPK10JQGuidTypePc
    plain GuidEquals, _Z10GuidEqualsPK10JQGuidTypeS1_
    plain VersionToPStr, _Z13VersionToPStrjPh
    plain VersionToPStrEx, _Z15VersionToPStrExjPhi
    plain BuildVersionString, _Z18BuildVersionStringjiPci

# The end of the engine
    plain JQShutDown, _Z10JQShutDownP8DSHeader
    plain InstallQuitNotification, _Z23InstallQuitNotificationjbPj

# Events, windows and timers
    plain WPostEvent, _Z10WPostEvent6WEventbi
    plain WQueueEvent, _Z11WQueueEvent6WEventbi
    plain WPostQuitEvent, _Z14WPostQuitEventv
    plain WPostProcEvent, _Z14WPostProcEventPFvPvS_S_S_EbiiPKS_PFiS_S_S_S_EPFvS_S_ES_S_
    plain WEventAvail, _Z11WEventAvailv
    plain WPurgeEvents, _Z12WPurgeEventsPFiPK6WEventPvES2_
    plain WPurgeWindowEvents, _Z18WPurgeWindowEventsPP6Wind_t
    plain WPurgeEventsOfType, _Z18WPurgeEventsOfTypei
    plain WPurgePostedProcEvents, _Z22WPurgePostedProcEventsPFvPvS_S_S_EPKS_
    plain WMainLoop, _Z9WMainLoopii
    plain WQuitNestedMainLoop, _Z19WQuitNestedMainLoopv
    plain WCreate, _Z7WCreateiPKhPFiP6WEventiEPK4Rectiii
    plain WDestroy, _Z8WDestroyPP6Wind_t
    plain WSendEvent, _Z10WSendEvent6WEvent
    plain WRealWind, _Z9WRealWindPP6Wind_ti
    plain WSetEventProc, _Z13WSetEventProcPP6Wind_tPFiP6WEventiE
    plain WGetStyle, _Z9WGetStylePP6Wind_t
    plain WGetHostPort, _Z12WGetHostPortPP6Wind_t
    plain WBackgroundFlag, _Z15WBackgroundFlagv
    plain WFirstSubWindow, _Z15WFirstSubWindowPP6Wind_t
    plain WAlert, _Z6WAlertPKhi
    plain WSleep, _Z6WSleepj
    plain WStartTimer, _Z11WStartTimerPP6Wind_tji
    plain WStartTimerEx, _Z13WStartTimerExPP6Wind_tjii
    plain WKillTimer, _Z10WKillTimerPP6Wind_ti

    .section .note.GNU-stack, "", @progbits
