#include "app/callbacks/CallbackTable.h"
#include "services/strings/FormatNodes.h"
#include "services/strings/MatchPattern.h"
#include "services/strings/NumberStrings.h"
#include "services/strings/StringPieces.h"
#include "services/strings/Tokenizer.h"
#include "text/strings/CString.h"
#include "text/numbers/TextToNum.h"
#include "text/strings/LString.h"
#include "text/strings/SearchReplace.h"

const RTRoutine gencode::string::kRoutines[] = {
    /*   0 */ ROUTINE_OR(SubStrCmp, 1),
    /*   1 */ ROUTINE_OR(LHStrCmp, 1),
    /*   2 */ ROUTINE_OR(LHStrCaseCmp, 1),
    /*   3 */ ROUTINE_OR(PtrLenStrCmp, 1),
    /*   4 */ ROUTINE_OR(PtrLenStrCaseCmp, 1),
    /*   5 */ ROUTINE(LStrToUpper),
    /*   6 */ ROUTINE(LStrToLower),
    /*   7 */ ROUTINE(StrToUpper),
    /*   8 */ ROUTINE(StrToLower),
    /*   9 */ ROUTINE_OR(ToUpper, 0),
    /*  10 */ ROUTINE_OR(ToLower, 0),
    /*  11 */ ROUTINE_OR(LexClass, kNoClass),
    /*  12 */ ERR_ROUTINE(DoStrScanfNode),
    /*  13 */ ERR_ROUTINE(DoStrPrintfNode),
    /*  14 */ ERR_ROUTINE(ReplaceSubString),
    /*  15 */ ERR_ROUTINE(SearchReplaceString),
    /*  16 */ ERR_ROUTINE(TokenizeString),
    /*  17 */ ERR_ROUTINE(MatchPattern),
    /*  18 */ ERR_ROUTINE(MakePattern),
    /*  19 */ ERR_ROUTINE(FormatConcat),
    /*  20 */ ERR_ROUTINE(FormatStrip),
    /*  21 */ ERR_ROUTINE(IndexLineConcat),
    /*  22 */ ERR_ROUTINE(IndexStrip),
    /*  23 */ ERR_ROUTINE(SelectStrip),
    /*  24 */ ERR_ROUTINE(RTMakeIntStr),
    /*  25 */ ERR_ROUTINE(RTMakeExpStr),
    /*  26 */ ERR_ROUTINE(RTMakeFraStr),
    /*  27 */ ERR_ROUTINE(RTMakeEngStr),
    /*  28 */ ROUTINE_OR(DecStrToNum, 0),
    /*  29 */ ROUTINE(UDecStrToNum),
    /*  30 */ ROUTINE_OR(HexStrToNum, 0),
    /*  31 */ ROUTINE_OR(OctStrToNum, 0),
    /*  32 */ ROUTINE(RTSciStrToNum),
    /*  33 */ ROUTINE(RTStrToNum64),
};
GENCODE_MODULE(StringCallbacks, 24, string, 34)
