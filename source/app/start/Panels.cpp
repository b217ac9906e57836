/*
 * Connects the panel code to the main loop's timers and events and to the components through which
 * other code reaches it. StartPanels sets up the updates first, then the quit check, the
 * components and the dialog hook, and starts the front panels last. StopPanels takes the same
 * connections away, with the updates at the end.
 */
#include "app/start/Panels.h"
#include "app/events/MainEvents.h"
#include "app/interfaces/JQMainImports.h"
#include "app/start/QuitPath.h"
#include "panels/asking/RemoteDialogs.h"
#include "panels/connection/FPProtocolGlobals.h"
#include "panels/PanelServer.h"
#include "panels/serving/DebuggedUnits.h"
#include "panels/updates/FrontPanelExec.h"
#include "panels/updates/UpdateBatch.h"
#include "panels/updates/UpdateQueue.h"
#include "panels/viewers/PanelControl.h"

// Never refuses the quit. The check serves only to clean up the connections beforehand.
static MgErr SayGoodbyeToPanelClients() { return CleanUpFPPConnections(), kNoErr; }

static void StopUpdates()
{
    // Remove the handlers before the batch goes, so that no timer can flush a batch that has been
    // uninitialised.
    Component<IFrontPanelExec>::Provide(nullptr);
    RegisterTimerHandler(kControlTimer, nullptr);
    RegisterTimerHandler(kUpdateBatchTimer, nullptr);
    RegisterCodeHandler(kUpdateQueueEvent, nullptr);
    UninitUpdateBatch();
}

static MgErr StartUpdates()
{
    // The batch must exist before its timer is registered. If this fails, no handler has been
    // registered yet.
    if (const MgErr err = InitUpdateBatch())
        return err;
    RegisterCodeHandler(kUpdateQueueEvent, HandleUpdateQueueEvent);
    RegisterTimerHandler(kUpdateBatchTimer, FlushUpdateBatch);
    RegisterTimerHandler(kControlTimer, CheckControlTimeouts);
    Component<IFrontPanelExec>::Provide(GetFrontPanelExec());
    return kNoErr;
}

MgErr StartPanels()
{
    if (const MgErr err = StartUpdates())
        return err;
    RegisterQuitCheck(SayGoodbyeToPanelClients);
    Component<IPanelServer>::Provide(GetPanelServer());
    Component<IKQRefOpenHook>::Provide(GetRDKQRefs());
    gJQMainImports.showRemoteDialog = ShowRemoteDialog;
    return StartFrontPanels();
}

void StopPanels()
{
    UnregisterQuitCheck(SayGoodbyeToPanelClients);
    gJQMainImports.showRemoteDialog = nullptr;
    Component<IKQRefOpenHook>::Provide(nullptr);
    Component<IPanelServer>::Provide(nullptr);
    StopFrontPanels();
    StopUpdates();
}
