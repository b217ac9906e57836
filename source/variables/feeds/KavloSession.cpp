/*
 * Loads the transport module and shares one session among all who ask for it.
 * FeedlinkTransportInit creates the mutex and loads the module, but the session is made by the
 * first GetKavloSession. FeedlinkTransportUninit ends the session before it unloads the module and
 * destroys the mutex.
 */
#include "variables/feeds/KavloSession.h"
#include "core/DebugStream.h"
#include "core/threads/ThMutex.h"
#include "external/ModuleEntries.h"
#include "variables/feeds/ModuleCalls.h"

namespace {

struct TransportModule {
    int32_t (*newSession)(IKavloSession** session);
    int32_t (*startup)();
    int32_t (*cleanup)();
};
constexpr ModuleEntry kTransportEntries[] = {
    {offsetof(TransportModule, newSession), "NewKavloSession"},
    {offsetof(TransportModule, startup), "KavloSocketStartup"},
    {offsetof(TransportModule, cleanup), "KavloSocketCleanup"},
};

// If both names fail, the caller gets the error of the second one.
MgErr OpenEither(const char* name, ExtLib_t** library) { return LoadExternalLib(name,
    library) ? LoadExternalLib("libkvsock.out", library) : kNoErr; }

constinit ModuleEntries<TransportModule> gTransport("kavlort.out", kTransportEntries, nullptr, OpenEither);
constinit ThMutex gSessionMutex = nullptr;
constinit IKavloSession* gSession = nullptr;
// Also true if the start gave no session: later requests then return null at once instead of
// trying again. As it is set only when the module is loaded, EndSession can rely on the module.
constinit bool gIsStarted = false;

}  // namespace

void FeedlinkTransportInit()
{
    if (!gSessionMutex && ThMutexCreate(&gSessionMutex, "Kavlo session"))
        DBG_REPORT(kDWarn, "Failed to allocate Kavlo Session mutex.");
    MgErr err = kNoErr;
    if (!gTransport.Get(&err) && err != kNotFoundErr)  // few sites have the module
        DBG_REPORT(kDPrintf, "Could not load kavlo DLL.  Error " << err);
}

IUnknown* GetKavloSession()
{
    const TransportModule* const module = gTransport.GetIfLoaded();
    if (!module)
        return nullptr;
    const ThMutexHolder holder(gSessionMutex);
    if (!gIsStarted) {
        (void)CallModule([&] { return module->startup(); }, 0);
        if (CallModule([&] { return module->newSession(&gSession); }, kFailedResult) < 0)
            gSession = nullptr;
        if (gSession)
            (void)CallModule([] { return gSession->Start(); }, 0);
        gIsStarted = true;
    }
    // Still under the mutex, so EndSession can't release the session before the caller has its own
    // reference.
    if (gSession)
        (void)CallModule([] { return gSession->AddRef(); }, 0);
    return gSession;
}

static void EndSession()
{
    const ThMutexHolder holder(gSessionMutex);
    if (IKavloSession* const session = std::exchange(gSession, nullptr))
        (void)CallModule([=] { return session->Release(); }, 0);
    (void)CallModule([] { return gTransport.GetIfLoaded()->cleanup(); }, 0);
    gIsStarted = false;
}

bool FeedlinkTransportUninit()
{
    // Without a start there is nothing to end. After false, a thread may still be in the module or
    // hold the mutex, so both are kept.
    if (gIsStarted && !CallModuleElsewhere(EndSession))
        return false;
    gTransport.Unload();
    ThMutexDestroy(std::exchange(gSessionMutex, nullptr));
    return true;
}
