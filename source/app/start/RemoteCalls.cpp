#include "app/start/RemoteCalls.h"
#include "remotecall/TSServer.h"

MgErr StartRemoteCalls()
{
    Component<IRemoteCallServer>::Provide(GetRemoteCallServer());
    Component<IServer>::Provide(GetServerNames());
    (void)InitTCPServer();  // it has told what is wrong, and the engine lives on without a server
    return kNoErr;
}

void StopRemoteCalls()
{
    TSUninit();
    Component<IServer>::Provide(nullptr);
    Component<IRemoteCallServer>::Provide(nullptr);
}
