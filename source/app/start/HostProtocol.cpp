#include "app/start/HostProtocol.h"
#include "app/events/MainEvents.h"
#include "app/events/PendingWork.h"
#include "core/MGAppInterface.h"
#include "host/RTEmbEditor.h"
#include "host/RTProtocolInterface.h"
#include "host/connection/RTConnection.h"
#include "host/notices/StatechartDebug.h"

static int32_t Importance() { return RJQReadIsDue() ? kWakeAtOnce : kWakeLazily; }
static constexpr PendingWork kMessages = {
    .anyPending = RJQAnyContextHasPendingMsgs, .doPending = RJQProcessPendingMsgs, .importance = Importance};

MgErr StartHostProtocol()
{
    RegisterPendingWork(&kMessages);
    RegisterCodeHandler(kBuildKQHierEvent, HandleBuildKQHier);
    Component<IEditor>::Provide(GetRTEmbEditorInterface());
    Component<IRTProtocol>::Provide(GetRTProtocolInterface());
    Component<IStatechartHost>::Provide(GetStatechartHost());
    return GetRTProtocolService()->Init();
}

void StopHostProtocol()
{
    (void)GetRTProtocolService()->Uninit();
    Component<IStatechartHost>::Provide(nullptr);
    Component<IRTProtocol>::Provide(nullptr);
    Component<IEditor>::Provide(nullptr);
    RegisterCodeHandler(kBuildKQHierEvent, nullptr);
    UnregisterPendingWork(&kMessages);
}
