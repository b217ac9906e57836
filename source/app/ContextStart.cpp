/*
 * Copies what is known about the application to gAppFacts, and starts and stops the linker.
 */
#include "app/ContextStart.h"
#include "app/AppInfo.h"
#include "app/AppState.h"
#include "context/ContextImports.h"
#include "linker/graph/LinkerInterface.h"

MgErr ReadAppFacts()
{
    constexpr uint32_t kWantsRemoteDebug = 8;
    AppFilesTrailer trailer = {};
    // A missing trailer is no error here; it only leaves remote debugging off.
    const bool hasTrailer = GetRunTimeAppFilesInfo(&trailer) == kNoErr;
    gAppFacts.isBoundApp = IsBoundApp();
    gAppFacts.boundAppPath = GetAppState()->BoundAppPath();
    gAppFacts.boundAppResourceFile = GetAppState()->AppRSRefnum();
    gAppFacts.boundAppMagicFlags = GetAppState()->BoundAppMagicFlags();
    gAppFacts.boundAppWantsRemoteDebug = hasTrailer && (trailer.flags & kWantsRemoteDebug);
    return kNoErr;
}

MgErr StartLinker()
{
    static LinkerInterface linker;
    InitLinker();
    // Provided only after InitLinker and withdrawn before UninitLinker, so nobody gets a linker
    // from the component that isn't running.
    Component<ILinker>::Provide(&linker);
    return kNoErr;
}

void StopLinker()
{
    Component<ILinker>::Provide(nullptr);
    UninitLinker();
}
