#include "app/clients/FunctionTables.h"
#include "app/clients/ClientExports.h"
#include "app/clients/JQClient.h"
#include "app/clients/SessionCookies.h"
#include "app/interfaces/JQClassInstance.h"
#include "core/memory/MemoryManager.h"
#include "data/xml/XMLDataWriter.h"
#include "diagnostics/errors/ErrorTexts.h"
#include "exec/running/ExternalCallers.h"
#include "exec/systems/ESystem.h"
#include "files/paths/PathFunctions.h"
#include "server/cinterface/Calls.h"
#include "server/cinterface/DataWalk.h"
#include "server/cinterface/Members.h"
#include "server/cinterface/References.h"
#include "server/refs/KQRef.h"
#include "text/numbers/NumericSupport.h"
#include <iterator>

MgErr JQAppGetAppServices(...) { return kNotSupportedErr; }

// -- Values of user-defined classes, passed as cookies

static MgErr GetCookieFromJQClassInstance(const void* value, uint32_t* cookie)
{
    return value && cookie ? CommonCreateCookieForJQClassInstance(value, cookie) : kArgErr;
}

static MgErr ReplaceCookieWithJQClassInstance(uint32_t kqRef, void* value)
{
    if (!value)
        return kArgErr;
    return KQRefIsARefNum(kqRef) ? CommonReplaceCookieWithJQClassInstance(value) : kBadKQRefErr;
}

static MgErr ValidateJQClassInstance(const void* value, TypeDesc type) { return CommonValidateJQClassInstance(value, type); }

// -- The tables

static MgErr NotHere(...) { return kNotSupportedErr; }

namespace {

struct Entry {
    const void* function;
    const void* oldForm;  // types as flat records
};

template <class Function> Entry One(Function* function) { return {reinterpret_cast<const void*>(function), reinterpret_cast<const void*>(function)}; }
template <class Function, class OldForm> Entry Both(Function* function, OldForm* oldForm)
{
    return {reinterpret_cast<const void*>(function), reinterpret_cast<const void*>(oldForm)};
}
// Functions that only other systems have: objects of managed code and automation, and pictures as files.
Entry Absent(const char*) { return One(NotHere); }

struct Tables {
    CInterfaceFunctions current{37, {}}, old{17, {}};
};

// Outside code finds functions by their position in these tables: never move one, and add new ones at the
// end.
Tables MakeTables()
{
    const Entry entries[] = {
        /*   1 */ One(InitJQClient), One(UninitJQClient), One(WaitJQClientReady), One(OpenAppRef),
                  Both(OpenKQRefTypeDesc, OpenKQRefTDP),
        /*   6 */ One(SetParamTableFlags), Both(ReserveKQForCallTypeDesc, ReserveKQForCallTDP), One(UnReserveKQ), One(JQCallEx),
                  One(CloseAppRef),
        /*  11 */ One(CloseKQRef), One(GetEntryPointECWrapper), One(ReleaseEntryPointEC),
                  Both(GetAppPropertyTypeDesc, GetAppPropertyTDP), Both(GetKQPropertyTypeDesc, GetKQPropertyTDP),
        /*  16 */ Both(GetAppMethParamTypeDesc, GetAppMethParamTDP), Both(GetKQMethParamTypeDesc, GetKQMethParamTDP),
                  One(JQGetAppProperty), One(JQGetKQProperty), One(JQSetAppProperty),
        /*  21 */ One(JQSetKQProperty), One(AppInvokeMeth), One(KQInvokeMeth), Both(TypeDescNFromCPTM, TDPNFromCPTM),
                  One(CreateJQClassInstance),
        /*  26 */ Both(JQAllocateArrayTypeDesc, JQAllocateArrayTDP), Both(JQResizeArrayTypeDesc, JQResizeArrayTDP),
                  Both(JQArrayFirstEltTypeDesc, JQArrayFirstEltTDP), Both(JQArrayNextEltTypeDesc, JQArrayNextEltTDP),
                  Both(JQAllocateClusterTypeDesc, JQAllocateClusterTDP),
        /*  31 */ One(JQDisposeCluster), Both(JQClustGetFirstEltTypeDesc, JQClustGetFirstEltTDP),
                  Both(JQClustNextEltTypeDesc, JQClustNextEltTDP), One(LStrFromPtr), One(FTextToPath),
        /*  36 */ One(FSetPathType), One(FPathToDSString), One(FIsAPath), One(GetErrorStringC), One(FileInArchiveWrapper),
        /*  41 */ One(DSNewHClr), One(DSSetHandleSizeOrNewHandle), One(DSDisposeHandle), One(FDestroyPath), One(MoveBlock),
        /*  46 */ Both(DeflateDataWrapperTypeDesc, DeflateDataWrapperTDP), Absent("ConvertToJQAutoRefnumTypeDesc"),
                  Absent("ConvertToAXDispatchPtrTypeDesc"), Absent("OleFreeInterfaceFromCookieWrapper"), One(ConvertNum),
        /*  51 */ Absent("BldDllConvertToJQDataWrapperTypeDesc"), Absent("BldDllConvertToAXVariantWrapperTypeDesc"),
                  Absent("BldDllConvertJQDataToFQCOMWrapperTypeDesc"), Absent("BldDllConvertFQCOMToJQDataWrapperTypeDesc"),
                  One(TSCookieToName),
        /*  56 */ Both(TSNameToCookieTypeDesc, TSNameToCookie), Both(TSSesnToCookieTypeDesc, TSSesnToCookie),
                  Both(TSCookieToSesnTypeDesc, TSCookieToSesn), Both(TSCleanCookieTypeDesc, TSCleanCookieTDP),
                  One(JQAppGetAppServices),
        /*  61 */ One(JQArrayGetNthElt), One(JQClustGetNthElt), One(GetScalarTypeFromTypeDesc), One(OpenKQRefByName),
                  One(OpenKQRefByPath),
        /*  66 */ One(CopyDataTypeDesc), Absent("InitDotNETFrameworkWrapper"), One(GGetOneErrorCode), One(OccurrenceSet),
                  Absent("JQImageSaveAsBMP"),
        /*  71 */ One(JqVariantOutputXMLString), One(RunFuncInUIThread), One(ConvertTDRToCInterfaceTypeDesc),
                  One(ConvertCInterfaceTypeDescToTDR), One(ReleaseCInterfaceAllocatedTDR),
        /*  76 */ One(SpecifyNumOfThreadsForExecSystemWrapper), One(FFileSystemCStrToPath), One(FileInContainerWrapper),
                  One(ProjectPropertyTypeDesc), One(ProjectPropertyTypeDesc),
        /*  81 */ One(ProjectMethParamTypeDesc), One(ProjectMethParamTypeDesc), One(OpenProjRef), One(CloseProjRef),
                  One(ProjectInvokeMeth),
        /*  86 */ One(JQProjectProperty), One(JQProjectProperty), One(CloseProjItemRef), One(ProjectInvokeMeth),
                  One(JQProjectProperty),
        /*  91 */ One(JQProjectProperty), One(GetClusterTypeDescFromMeasData), One(IsDigitalTable),
                  One(SetupExternalCallerAbortNotification), One(ClearExternalCallerAbortNotification),
        /*  96 */ One(ProjectPropertyTypeDesc), One(ProjectMethParamTypeDesc), One(ProjectInvokeMeth), One(JQProjectProperty),
                  One(JQProjectProperty),
        /* 101 */ One(GetAllThreadsForExecSystem), Absent("BldDllConvertToAXVariantWrapperTypeDesc2"),
                  One(GetCookieFromJQClassInstance), One(ReplaceCookieWithJQClassInstance), One(ValidateJQClassInstance),
    };
    static_assert(std::size(entries) == kCInterfaceFunctions);
    Tables tables;
    for (int32_t i = 0; i < kCInterfaceFunctions; i++) {
        tables.current.functions[i] = entries[i].function;
        tables.old.functions[i] = i < kOldCInterfaceFunctions ? entries[i].oldForm : nullptr;
    }
    return tables;
}

const Tables& TheTables()
{
    static const Tables tables = MakeTables();
    return tables;
}

}  // namespace

const CInterfaceFunctions* GetCInterfaceFunctionTable() { return &TheTables().current; }
const CInterfaceFunctions* GetCIntKQServerFuncs() { return &TheTables().old; }
