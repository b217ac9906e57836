#include "variables/UtilityInterface.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "core/MGAppInterface.h"
#include "external/ExtCodeRules.h"
#include "external/ModuleEntries.h"
#include "files/manager/SystemDirs.h"
#include "files/paths/PathFunctions.h"
#include "hyx/Vector.h"

namespace fq::variable {

constinit VariableUtilities gVariableUtilities;

int32_t UtilityInterface::RecreateVariableFromAssemblyResource(unsigned long unused, void*, uint32_t, hyx::Guid& typeGuid, hyx::WString& name)
{
    return kNotSupportedErr;
}


int32_t UtilityInterface::DiffAgainstAssemblyResource(unsigned long unused, hyx::WString& name, IjqProjectItem* item, void*, uint32_t, hyx::WString*)
{
    return kNotSupportedErr;
}

int32_t UtilityInterface::GetVariableFixedPointSignature(IjqProjectItem* item, hyx::WString*) { return kNotSupportedErr; }

// -- Deployment

namespace {

struct TargetEntries {
    int32_t (*createDeploymentTarget)(const hyx::Vector<hyx::WString>& handlerFolders, const char16_t* configFile);
    void (*releaseDeploymentTarget)();
};
constexpr ModuleEntry kEntries[] = {
    {offsetof(TargetEntries, createDeploymentTarget), "CreateDeploymentTarget"},
    {offsetof(TargetEntries, releaseDeploymentTarget), "ReleaseDeploymentTarget"},
};

hyx::WString TextOf(const PathRef& path) { return hyx::WString(path.ToString(PathRef::kStringCommandLine).c_str()); }

PathRef FolderFrom(MgErr (*getFolder)(Path*))
{
    Path folder = nullptr;
    const MgErr err = getFolder(&folder);
    const PathRef found(folder);
    FDestroyPath(&folder);
    OrThrow(err);
    return found;
}

PathRef FileIn(PathRef folder, const char* name)
{
    if (!IsBareFileName(name))  // checked because the name comes from outside the engine
        OrThrow(kArgErr);
    folder.Append(name);
    return folder;
}

MgErr OpenTargetModule(const char* name, ExtLib_t** library)
{
    const PathRef* const shared = gMGApp ? gMGApp->GetSharedDirectory() : nullptr;
    if (!shared)
        return kNotFoundErr;
    PathRef file = *shared;
    file.Append("DeploymentFramework");
    file.Append(name);
    return LoadExternalLib(&file, library);
}

constinit ModuleEntries<TargetEntries> gTargetModule("fqdp_target_end.dll", kEntries, nullptr, OpenTargetModule);
bool gTargetRuns = false;

void StartTarget(OrNull<const char*> configFileName)
{
    hyx::Vector<hyx::WString> handlerFolders;
    handlerFolders.push_back(TextOf(FileIn(FolderFrom(FResDir), "ScanEngineHandlers")));
    const PathRef application = FolderFrom(FAppPath);
    const hyx::WString config = configFileName ? TextOf(FileIn(application, configFileName)) : hyx::WString();
    MgErr err;
    const TargetEntries* const module = gTargetModule.Get(&err);
    OrThrow(err);
    OrThrow(CallModule([&] { return module->createDeploymentTarget(handlerFolders, configFileName ? config.c_str() : nullptr); }, int32_t(kFailureErr)));
}

}  // namespace

int32_t UtilityInterface::Start_fqdp_target_end(OrNull<const char*> configFileName)
{
    constexpr int32_t kFailed = 0, kStarted = 1, kRunsAlready = 2, kHasStartedErr = int32_t(0x80DF000B), kHasStartedTooErr = int32_t(0x80DF001F);
    if (gTargetRuns)
        return kRunsAlready;
    const MgErr err = CodeOf([=] { StartTarget(configFileName); });
    gTargetRuns = !err;
    if (!err)
        return kStarted;
    DBG_REPORT(kDPrintf, "Failed to start fqdp_target_end or failed to apply config. Error code was " << err);
    return err == kHasStartedErr || err == kHasStartedTooErr ? kRunsAlready : kFailed;
}

void UtilityInterface::Stop_fqdp_target_end()
{
    if (!std::exchange(gTargetRuns, false))
        return;
    (void)CallModule([] { return gTargetModule.GetIfLoaded()->releaseDeploymentTarget(), 0; }, 0);
    gTargetModule.Unload();
}

bool UtilityInterface::fqdp_target_end_started() { return gTargetRuns; }

}  // namespace fq::variable
