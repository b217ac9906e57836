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
    /*   0 */ ROUTINE(SubStrCmp),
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
    /*  11 */ ROUTINE(LexClass),
    /*  12 */ ROUTINE(DoStrScanfNode),
    /*  13 */ ROUTINE(DoStrPrintfNode),
    /*  14 */ ROUTINE(ReplaceSubString),
    /*  15 */ ROUTINE(SearchReplaceString),
    /*  16 */ ROUTINE(TokenizeString),
    /*  17 */ ROUTINE(MatchPattern),
    /*  18 */ ROUTINE(MakePattern),
    /*  19 */ ROUTINE(FormatConcat),
    /*  20 */ ROUTINE(FormatStrip),
    /*  21 */ ROUTINE(IndexLineConcat),
    /*  22 */ ROUTINE(IndexStrip),
    /*  23 */ ROUTINE(SelectStrip),
    /*  24 */ ROUTINE(RTMakeIntStr),
    /*  25 */ ROUTINE(RTMakeExpStr),
    /*  26 */ ROUTINE(RTMakeFraStr),
    /*  27 */ ROUTINE(RTMakeEngStr),
    /*  28 */ ROUTINE(DecStrToNum),
    /*  29 */ ROUTINE(UDecStrToNum),
    /*  30 */ ROUTINE(HexStrToNum),
    /*  31 */ ROUTINE(OctStrToNum),
    /*  32 */ ROUTINE(RTSciStrToNum),
    /*  33 */ ROUTINE(RTStrToNum64),
};
GENCODE_MODULE(StringCallbacks, 24, string, 34)
