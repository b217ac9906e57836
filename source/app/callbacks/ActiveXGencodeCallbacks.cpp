/*
 * Ties the slot numbers for ActiveX and OLE variant calls in compiled programs to routines. Slots
 * with work to do here lead to AutomationCalls; the others only give a fixed answer, so that a
 * program that contains such a call still gets a result. GENCODE_MODULE wraps the table in the
 * module that StartGencodeCallbacks hands to the registry.
 */
#include "app/callbacks/CallbackTable.h"
#include "services/AutomationCalls.h"

// The position in the list is the slot number; the numbers in the comments are only for the
// reader. ANSWERING ignores its first argument, so no function of that name has to exist, and the
// program's arguments are not looked at. Most of these answers are kNotSupportedErr, but slots 3,
// 4, 23 and 24 answer kNoErr, so a program goes on after them as after a success. If a
// BARE_ROUTINE here is changed so that it can throw, its entry needs one of the guarded forms.
const RTRoutine gencode::activex::kRoutines[] = {
    /*   0 */ ERR_ROUTINE(AutoOpen),
    /*   1 */ ERR_ROUTINE(AutoClose),
    /*   2 */ ANSWERING(ClearVariantCookie, kNotSupportedErr),
    /*   3 */ ANSWERING(IsJqVariantOfOleVariantType, kNoErr),
    /*   4 */ ANSWERING(DoesJqVariantContainOleVariantType, kNoErr),
    /*   5 */ ANSWERING(OleGetDispatchPtrFromAutoRefNum, kNotSupportedErr),
    /*   6 */ ANSWERING(OleGetAutoRefNumFromDispatchPtr, kNotSupportedErr),
    /*   7 */ ANSWERING(OleQueryInterface, kNotSupportedErr),
    /*   8 */ BARE_ROUTINE(DBConvertVarToData),
    /*   9 */ BARE_ROUTINE(ConvertToOLEVariant),
    /*  10 */ BARE_ROUTINE(ConvertToJQDataDSTM),
    /*  11 */ ERR_ROUTINE(SetOLEVariantErrorIOClust),
    /*  12 */ BARE_ROUTINE(OleVariantCreateForAutoCall),
    /*  13 */ ANSWERING(FreeAllocDualArgFunc, kNotSupportedErr),
    /*  14 */ ANSWERING(PopDualArgFunc, kNotSupportedErr),
    /*  15 */ ANSWERING(PropAutoPushArgFunc, kNotSupportedErr),
    /*  16 */ BARE_ROUTINE(AutoPropGet),
    /*  17 */ BARE_ROUTINE(AutoPropSet),
    /*  18 */ ANSWERING(ClearVariantBlock, kNotSupportedErr),
    /*  19 */ ANSWERING(PushDualArgFunc, kNotSupportedErr),
    /*  20 */ ANSWERING(InvokePushArgFunc, kNotSupportedErr),
    /*  21 */ ANSWERING(InvokeFreeAllocArgFunc, kNotSupportedErr),
    /*  22 */ ANSWERING(InvokePopArgFunc, kNotSupportedErr),
    /*  23 */ ANSWERING(TryCatchCOMWrapperFunction, kNoErr),
    /*  24 */ ANSWERING(OleCheckHresultStatus, kNoErr),
    /*  25 */ ANSWERING(OleFreeInterfacePtr, kNotSupportedErr),
    /*  26 */ ANSWERING(OleGetInterfacePtrFromTypeDescriptor, kNotSupportedErr),
    /*  27 */ BARE_ROUTINE(AutoInvoke),
};
GENCODE_MODULE(ActiveXGencodeCallbacks, 32, activex, 28)
