#include "app/start/HostProtocol.h"
#include "app/events/PendingWork.h"
#include "host/RTConnection.h"
#include "host/RTProtocolInterface.h"
#include "host/StatechartDebug.h"

static constexpr PendingWork kMessages = {.anyPending = RJQAnyContextHasPendingMsgs, .doPending = RJQProcessPendingMsgs};

MgErr StartHostProtocol()
{
    RegisterPendingWork(&kMessages);
    Component<IRTProtocol>::Provide(GetRTProtocolInterface());
    Component<IStatechartHost>::Provide(GetStatechartHost());
    return GetRTProtocolService()->Init();
}

void StopHostProtocol()
{
    (void)GetRTProtocolService()->Uninit();
    Component<IStatechartHost>::Provide(nullptr);
    Component<IRTProtocol>::Provide(nullptr);
    UnregisterPendingWork(&kMessages);
}
