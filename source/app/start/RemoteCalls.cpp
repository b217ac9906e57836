/*
 * Makes the engine reachable for calls from other engines, and able to open references to them by
 * TCP. The components, the hook and the listen timer are in place before the TCP server starts,
 * because requests may need them from then on. StopRemoteCalls undoes this in reverse order.
 */
#include "app/start/RemoteCalls.h"
#include "app/events/MainEvents.h"
#include "remotecall/client/CallUnit.h"
#include "remotecall/client/OpenApp.h"
#include "remotecall/ServerPort.h"
#include "remotecall/TSServer.h"
#include "server/posted/PostedRefs.h"

MgErr StartRemoteCalls()
{
    Component<IRemoteCallServer>::Provide(GetRemoteCallServer());
    Component<IServer>::Provide(GetServerNames());
    Component<IRemoteKQCalls>::Provide(GetRemoteKQCalls());
    gJQAppRefGetByTCP = NewAppRefObjByTCP;
    RegisterTimerHandler(kServerListenTimer, TSListenAgain);
    (void)InitTCPServer();  // the server has reported the error, and the engine runs without it
    // Start-up doesn't depend on the server, so this function reports success in every case.
    return kNoErr;
}

void StopRemoteCalls()
{
    gJQAppRefGetByTCP = nullptr;
    TSUninit();
    RegisterTimerHandler(kServerListenTimer, nullptr);
    Component<IRemoteKQCalls>::Provide(nullptr);
    Component<IServer>::Provide(nullptr);
    Component<IRemoteCallServer>::Provide(nullptr);
}
