/*
 * Connects the host protocol to the main loop and the component registry. Starting registers the
 * event and timer handlers, provides the interfaces and sets the dialog function, and only then
 * starts the protocol service. Stopping undoes these steps in exactly the reverse order.
 */
#include "app/start/HostProtocol.h"
#include "app/events/MainEvents.h"
#include "app/interfaces/JQMainImports.h"
#include "host/RTEmbEditor.h"
#include "host/RTProtocolInterface.h"
#include "host/connection/RTConnection.h"
#include "host/connection/RTProtocol.h"
#include "host/notices/Notifications.h"
#include "host/notices/StatechartDebug.h"

MgErr StartHostProtocol()
{
    RegisterCodeHandler(kBuildKQHierEvent, HandleBuildKQHier);
    RegisterTimerHandler(kHostPingTimer, PingHostsForValues);
    RegisterTimerHandler(kHostListenTimer, ListenForHostsAgain);
    Component<IEditor>::Provide(GetRTEmbEditorInterface());
    Component<IRTProtocol>::Provide(GetRTProtocolInterface());
    Component<IStatechartHost>::Provide(GetStatechartHost());
    gJQMainImports.showDialogOnHost = ShowDialogOnHost;
    // Comes last, so the handlers and interfaces are in place when the service starts. If it
    // fails, they stay registered until StopHostProtocol removes them.
    return GetRTProtocolService()->Init();
}

void StopHostProtocol()
{
    (void)GetRTProtocolService()->Uninit();
    // Null again means that there is no host to show dialogs on, as before the start.
    gJQMainImports.showDialogOnHost = nullptr;
    Component<IStatechartHost>::Provide(nullptr);
    Component<IRTProtocol>::Provide(nullptr);
    Component<IEditor>::Provide(nullptr);
    // A null handler removes the registration.
    RegisterTimerHandler(kHostListenTimer, nullptr);
    RegisterTimerHandler(kHostPingTimer, nullptr);
    RegisterCodeHandler(kBuildKQHierEvent, nullptr);
}
