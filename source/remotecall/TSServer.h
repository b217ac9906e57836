// The server of remote calls: a port for each application context whose settings ask for one. Main loop.
#pragma once
#include "context/ContextImports.h"
#include "platform/OutsideApi.h"
#include "server/NetworkServers.h"

[[nodiscard]] MgErr InitTCPServer();  // kForbiddenErr: this target has none. kMemErr
void TSUninit();                      // all connections end at once

// Clients may connect before, but are greeted only from then on.
void TSAllowIncomingConnections();
bool TSAllowsIncomingConnections();

// On: at the port of the context's settings, also if it has listened at another one. Then its clients stay connected, and after an
// error it stays where it was.
MgErr TSSetServerStatus(JQContext* context, bool on);
OUTSIDE_API MgErr TSRestartServer(JQContext* context);  // after a change of its port, if it runs. kArgErr: no context
void TSShutdownServer(OrNull<JQContext*> context);  // says goodbye to its clients; null: of all contexts
// Whether it listens. The text, which may be null, tells people where, or why not.
OUTSIDE_API bool TSGetServerStatusText(const JQContext* context, OrNull<PStr> text);

IRemoteCallServer* GetRemoteCallServer();
IServer* GetServerNames();  // for the contexts, whose services get other names
