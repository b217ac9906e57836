/*
 * Prepares the application facts, the linker and the classes that contexts rely on. ReadAppFacts
 * copies what is known about the bound application into gAppFacts. The start functions register
 * link kinds and hand interfaces to the component registry, and the stop functions withdraw them.
 * The interface objects are static, so stopping only removes the access to them and doesn't
 * destroy them.
 */
#include "app/start/ContextStart.h"
#include "app/AppInfo.h"
#include "app/AppState.h"
#include "classes/api/KQToUDClassAPILinkRef.h"
#include "classes/dispatch/DispatchTables.h"
#include "classes/objects/ClassInterfaces.h"
#include "classes/objects/OMUDClassMgr.h"
#include "context/ContextImports.h"
#include "libraries/LibraryComponent.h"
#include "libraries/LibraryRefs.h"
#include "linker/graph/LinkerInterface.h"
#include "links/items/ItemKinds.h"
#include "links/StandardKinds.h"
#include "loading/KQLoadingCallbacks.h"
#include "variables/links/VariableRecords.h"

MgErr ReadAppFacts()
{
    // This is a single bit of the trailer's flags: flags of 12 (8 + 4) contain it, flags of 4
    // don't.
    constexpr uint32_t kWantsRemoteDebug = 8;
    AppFilesTrailer trailer = {};
    const bool hasTrailer = GetRunTimeAppFilesInfo(&trailer) == kNoErr;
    gAppFacts.isBoundApp = IsBoundApp();
    gAppFacts.boundAppPath = GetAppState()->BoundAppPath();
    gAppFacts.boundAppResourceFile = GetAppState()->AppRSRefnum();
    gAppFacts.boundAppMagicFlags = GetAppState()->BoundAppMagicFlags();
    // Without a readable trailer the answer is false, whatever flags holds.
    gAppFacts.boundAppWantsRemoteDebug = hasTrailer && (trailer.flags & kWantsRemoteDebug);
    return kNoErr;
}

MgErr StartLinker()
{
    static LinkerInterface linker;
    static KQLoadingCallbacks units;
    // The kinds are registered before the linker is provided, so whoever obtains the linker finds
    // them complete.
    RegisterLinkRefKinds(StandardLinkRefKinds());
    RegisterItemLinkRefKinds();
    RegisterLinkRefKinds(LibraryLinkRefKinds());
    RegisterLinkRefKinds(ClassLinkRefKinds());
    RegisterLinkRefKinds(VariableLinkRefKinds());
    Component<IJQLibrary>::Provide(GetJQLibraryInterface());
    Component<ILinker>::Provide(&linker);
    Component<IKQLinkerCallbacks>::Provide(&units);
    return kNoErr;
}

void StopLinker()
{
    // The interfaces go first and the kinds last, so the linker can't be obtained through the
    // registry while its kinds are being removed.
    Component<IJQLibrary>::Provide(nullptr);
    Component<IKQLinkerCallbacks>::Provide(nullptr);
    Component<ILinker>::Provide(nullptr);
    UnregisterLinkRefKinds();
}

MgErr StartClasses()
{
    // The mutex has to exist before the class manager starts and before others can reach the
    // classes.
    InitDispatchTableMutex();
    // If this fails, the classes aren't provided and the caller gets the error.
    const MgErr err = InitUDClassObjMgr();
    if (!err)
        ProvideClasses(true);
    return err;
}

void StopClasses()
{
    // The classes are withdrawn before their mutex goes, the reverse of the order in StartClasses.
    ProvideClasses(false);
    UninitDispatchTableMutex();
}
