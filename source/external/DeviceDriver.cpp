#include "external/DeviceDriver.h"
#include "config/ConfigManager.h"
#include "core/memory/AutoDeletor.h"
#include "core/DebugStream.h"
#include "external/ExtCodeRules.h"
#include "external/OutsideCode.h"
#include "files/paths/PathFunctions.h"
#include "files/resources/ResourceManager.h"
#include "files/manager/SystemDirs.h"
#include "text/strings/StringUtils.h"

static constexpr QuadChar kCodeType = MakeQuadChar("JQSB"), kDriverKind = MakeQuadChar("DRVR");

static MgErr OpenIn(const PathRef& folder, ConstPStr name, OrNull<int32_t*> file, OrNull<QuadChar*> type)
{
    PathRef path(folder);
    MgErr err = path.TryAppend(StdStringFromPStr(name));
    return err ? err : ROpenFile(&path, kFMReadOnly, file, type, nullptr);
}

static MgErr OpenDriverFile(ConstPStr name, OrNull<int32_t*> file, OrNull<QuadChar*> type)
{
    Path system = nullptr;
    MgErr err = FSystemDir(&system);
    if (!err)
        err = OpenIn(*system, name, file, type);
    FDestroyPath(&system);
    PathRef other;
    if (err && CfgGetDefault(kCfgPath, "QUORMEXRTDir", &other) == kNoErr)
        err = OpenIn(other, name, file, type);
    return err;
}

// Each of these functions returns what went wrong, or null.

static const char* TakeCode(int32_t file, QuadChar type, ConstPStr name, UHandle* code)
{
    UHandle resource;
    if (type != kCodeType)
        return "file type mismatch in LoadDRVR";
    if (RGetNamed(file, kCodeType, name, &resource) || RDetach(resource))
        return "resource not found in LoadDRVR";
    *code = resource;
    return nullptr;
}

static const char* ReadDriver(ConstPStr name, UHandle* code)
{
    int32_t file = 0;
    QuadChar type = 0;
    if (!IsBareFileName(StdStringFromPStr(name)) || OpenDriverFile(name, &file, &type))
        return "ROpenFile failed in LoadDRVR";
    const char* problem = TakeCode(file, type, name, code);
    RCloseFile(file);
    return problem;
}

// Calls the code's first routine, which returns its table of functions.
static const DriverFunctions* AskForFunctions(const EXT_CODE_HEADER& driver)
{
    using TableProc = const DriverFunctions* (*)();
    const auto entry = driver.version > 3 ? *static_cast<TableProc*>(driver.entry) : reinterpret_cast<TableProc>(driver.entry);
    int32_t functions = 0;
    (void)CallOutside([&] { return functions = CallLoaded(entry), kNoErr; });
    return reinterpret_cast<const DriverFunctions*>(functions);
}

static const char* PrepareDriver(OrNull<ConstPStr> name, UHandle code, EXT_CODE_HEADER** driver)
{
    if (PrepExternalCode(*code, int32_t(DSGetHandleSize(code)), driver, name, GetAppRTTable(), 1))
        return "PrepExternalCode error in LoadDRVR";
    if ((*driver)->kind != kDriverKind)
        return "magic ID mismatch in LoadDRVR";
    (*driver)->driver = {AskForFunctions(**driver), 0};
    return (*driver)->driver.functions ? nullptr : "no functions in LoadDRVR";
}

EXT_CODE_HEADER* LoadDRVR(ConstPStr deviceName)
{
    AutoDSHandle<UHandle> code;
    EXT_CODE_HEADER* driver = nullptr;
    const char* problem = ReadDriver(deviceName, code.Slot());
    if (!problem)
        problem = PrepareDriver(deviceName, code, &driver);
    if (!problem)
        return driver;
    DBG_REPORT(kDPrintf, problem);
    ReleaseExternalCode(driver);
    return nullptr;
}
