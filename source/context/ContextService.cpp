#include "context/ContextService.h"
#include "components/PostWork.h"
#include "config/CfgTokens.h"
#include "config/ConfigManager.h"
#include "context/CompNode.h"
#include "context/ContextApi.h"
#include "context/ContextConfig.h"
#include "context/ContextHelpers.h"
#include "context/ContextIterators.h"
#include "context/ContextLists.h"
#include "context/ContextSupport.h"
#include "core/JQExcept.h"
#include "core/MGAppInterface.h"
#include "core/memory/LettingGo.h"
#include "files/manager/FileManager.h"
#include "files/paths/PathFunctions.h"
#include "files/resources/ResourceManager.h"

// -- Start

static void NameMainContext()
{
    constexpr int32_t kContextNames = 10052;
    uint8_t name[256];
    if (gMGApp && !RGetIndString(gMGApp->GetJQRsrcFileRefNum(), name, kContextNames, 1) && name[0])
        PStrCpy(gDEFAULT_JQCONTEXT_NAME, name);
}

static void OpenMainContext()
{
    ConfigManager* const config = GetConfigManager();
    NameMainContext();
    gMyComputerJQContext = gLocalHost->OpenJQContextObj(gDEFAULT_JQCONTEXT_NAME, std::make_unique<LocalHostBinding>(config),
                                                        {.mustBeNew = true, .config = config});
    int32_t port = 0;
    if (gMyComputerJQContext->CfgGetDefault(kCfgI32, CfgToken(kServerPortSetting).c_str(), &port) != kNoErr)
        gMyComputerJQContext->Config().tcpPort = kDefaultServerPort;
    if (gMyComputerJQContext->RemoteDebug()->IsRemoteDebugEnabled())
        OrThrow(PostWork<InitRemoteDebugProtocolProc>({.unique = true}, gMyComputerJQContext));
}

static JQContext* OpenPrivate(const char* name, JQContextFlags flags)
{
    uint8_t pascalName[64];
    CToPStr(name, pascalName);
    MgErr err = kNoErr;
    JQContext* const context = OpenJQContextUnderMyComputer(pascalName, nullptr, &err, flags);
    OrThrow(err);
    return context;
}

static void OpenFixedObjects()
{
    MgErr err = kNoErr;
    gDefaultJQSystem = OpenJQSystem(reinterpret_cast<ConstPStr>("\20Default JQSystem"), true, &err);
    OrThrow(err);
    CreateLocalHostNode(GetConfigManager());
    OpenMainContext();
    gFPJQSystem = OpenJQSystem(reinterpret_cast<ConstPStr>("\20JQ Remote Panels"), true, &err);
    OrThrow(err);
    gNoKQsInThisContext = OpenPrivate("FQ.JQ.NoKQs", kPrivateButAllowSaveChanges);
    gEditorJQContext = OpenPrivate("FQ.JQ.Editor", kPlainContext);
    gAutoLaunchKQsJQContext = OpenPrivate("FQ.JQ.AutoLaunch", kPlainContext);
}

static void OpenAutoLaunchApp(PathRef& settings)
{
    if (!FIsAPathOfType(&settings, kAbsPathCode)) {
        DBG_REPORT(kDWarn, "AutoLaunch KQ " << settings << " has a bad path type");
        return;
    }
    Component<IPaths>::Get().PseudoPathToPath(&settings, nullptr);
    MgErr err = settings.IsFile() ? kNoErr : kNotFoundErr;
    if (!err)
        CreateNewJQContext(gMyComputerJQContext, nullptr, &settings, kPlainContext, kContextOpen, 1, &err);
    if (err && err != kNotFoundErr)
        DBG_REPORT(kDWarn, "AutoLaunch KQ " << settings << " cannot be opened: error " << err);
}

// If one of the applications can't be opened, the engine serves without it.
static void OpenAutoLaunchApps()
{
    std::vector<PathRef> apps;
    if (CfgGetPaths("AutoLaunchApps", &apps))
        return;
    for (auto app = apps.rbegin(); app != apps.rend(); ++app)
        OpenAutoLaunchApp(*app);
}

static MgErr StartContexts()
{
    if (MgErr err = JQContext::InitContextJar())
        return err;
    if (MgErr err = InitTargetDir())
        return err;
    return CodeOf([] {
        gContextConfigDefaults.InitDefaults();
        gContextConfigDefaults.tcpPort = kDefaultServerPort;
        OpenFixedObjects();
        OpenAutoLaunchApps();
    });
}

// -- Stop

// Tells all units to stop, without waiting: the list of units could change during a wait. CleanUpUnits waits for each.
static void ResetAllUnits(const JQContext* context)
{
    IGexon& units = Component<IGexon>::Get();
    for (TestSetIterator unit(context); unit; ++unit)
        if (IKQExecutionState* state = units.GetExecutionInterface(*unit); state && state->CanReset())
            ContextResetKQ(state->DataBlock(), 0);
}

// Returns false if some of the context's units couldn't be closed.
static bool CloseUnits(JQContext* context)
{
    context->Mark(kMarkBoth);
    if (context->NoKQsLoaded())
        return true;
    DBG_REPORT(kDPrintf, "KQs in " << context << " are not disposed during shutdown!");
    ResetAllUnits(context);
    if (context->CleanUpUnits(0) == kNoErr)
        return true;
    DBG_REPORT(kDWarnInternal, "Failed to close all the KQs in " << context);
    return false;
}

static void CloseAllUnits()
{
    bool allGone = true;
    for (ContextListIter context; context.GetContext(); context.NextContext())
        allGone &= CloseUnits(context.GetContext());
    if (!allGone) {
        DBG_REPORT(kDWarnInternal, "global CleanUpTestSet Necessary during shutdown");
        if (Component<IKQStuff>::Get().CleanUpTestSet(0, 0, nullptr) != kNoErr)
            DBG_REPORT(kDWarn, "Could not clean Up test set even when JQ is shutting down and there is no turning back");
    }
    if (Component<ILinker>::Get().CloseAllLinkObjs(nullptr, {}) != kNoErr)
        DBG_REPORT(kDWarn, "Failed to close all linkObjs during shutdown");
}

static void CloseFixedObjects()
{
    CloseCreatedJQContexts();
    for (JQContext** context : {&gEditorJQContext, &gAutoLaunchKQsJQContext, &gNoKQsInThisContext})
        CloseJQContextObj(context);
    ReleaseJQSystemRef(&gFPJQSystem);
    CloseJQContextObj(&gMyComputerJQContext);
    ReleaseCompNode(&gLocalHost);
    ReleaseJQSystemRef(&gDefaultJQSystem);
}

// Closes a context that was not released. If it still has references, it is only taken out of the list: their owners may use it until the
// process ends.
static void DropLeftContext(JQContext* context, uint32_t methods)
{
    const uint32_t total = context->TotalRefCnt();
    if (total)
        DBG_REPORT(kDWarn, "Failed to Release " << context << " (Remaining total RefCount=" << total << ")");
    if (total != methods)
        DBG_REPORT(kDWarn, "Failed to Release " << context << " (cRefCnt=" << total - methods << ")");
    JQContext* closing = context;
    if (total == methods) {
        context->ResetRefCountsForShutdown();
        CloseJQContextObj(&closing);
    }
    std::lock_guard lock(TheContextLists().lock);
    EraseFirst(TheContextLists().contexts, context);
}

static void CloseLeftContexts()
{
    ContextListIter left;
    int32_t count = 0;
    for (; left.GetContext(); left.NextContext())
        count++;
    if (count)
        DBG_REPORT(kDWarn, count << " JQContext(s) leaks");
    while (JQContext* context = left.Reset())
        DropLeftContext(context, context->MethodRefCnt());
}

static void StopContexts()
{
    const LettingGo reserve;  // also needed if the start has failed for want of memory
    CloseAllUnits();
    JQContext::DoPostedCloses();
    CloseFixedObjects();
    CloseLeftContexts();
    gContextConfigDefaults.FreeAll();
    UninitTargetDir();
    JQContext::DisposeContextJar();
}

class ContextService : public BasicService {
public:
    ContextService() : BasicService("Context", {}) {}

    MgErr Init() override
    {
        if (!gMyComputerJQContext)
            if (MgErr err = StartContexts()) {
                StopContexts();
                return err;
            }
        if (!gAppFacts.isBoundApp)
            return kNoErr;
        return gMyComputerJQContext->SetBoundFile(gAppFacts.boundAppPath, gAppFacts.boundAppResourceFile, gAppFacts.boundAppMagicFlags);
    }
    MgErr Uninit() override
    {
        StopContexts();
        return kNoErr;
    }
};

IServiceObject* GetContextService()
{
    static ContextService service;
    return &service;
}
