#include "app/callbacks/CallbackTable.h"
#include "text/strings/CString.h"
#include "text/numbers/TextToNum.h"
#include "text/strings/LString.h"
#include "text/strings/SearchReplace.h"

static const RTRoutine kRoutines[] = {
    /*   0 */ TO_COME(SubStrCmp),
    /*   1 */ ROUTINE(LHStrCmp),
    /*   2 */ ROUTINE(LHStrCaseCmp),
    /*   3 */ ROUTINE(PtrLenStrCmp),
    /*   4 */ ROUTINE(PtrLenStrCaseCmp),
    /*   5 */ ROUTINE(LStrToUpper),
    /*   6 */ ROUTINE(LStrToLower),
    /*   7 */ ROUTINE(StrToUpper),
    /*   8 */ ROUTINE(StrToLower),
    /*   9 */ ROUTINE(ToUpper),
    /*  10 */ ROUTINE(ToLower),
    /*  11 */ TO_COME(LexClass),
    /*  12 */ TO_COME(DoStrScanfNode),
    /*  13 */ TO_COME(DoStrPrintfNode),
    /*  14 */ ROUTINE(ReplaceSubString),
    /*  15 */ ROUTINE(SearchReplaceString),
    /*  16 */ TO_COME(TokenizeString),
    /*  17 */ TO_COME(MatchPattern),
    /*  18 */ TO_COME(MakePattern),
    /*  19 */ TO_COME(FormatConcat),
    /*  20 */ TO_COME(FormatStrip),
    /*  21 */ TO_COME(IndexLineConcat),
    /*  22 */ TO_COME(IndexStrip),
    /*  23 */ TO_COME(SelectStrip),
    /*  24 */ TO_COME(RTMakeIntStr),
    /*  25 */ TO_COME(RTMakeExpStr),
    /*  26 */ TO_COME(RTMakeFraStr),
    /*  27 */ TO_COME(RTMakeEngStr),
    /*  28 */ ROUTINE(DecStrToNum),
    /*  29 */ ROUTINE(UDecStrToNum),
    /*  30 */ ROUTINE(HexStrToNum),
    /*  31 */ ROUTINE(OctStrToNum),
    /*  32 */ ROUTINE(RTSciStrToNum),
    /*  33 */ ROUTINE(RTStrToNum64),
};
GENCODE_MODULE(StringCallbacks, 24, string, 34)
