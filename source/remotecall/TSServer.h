// The server of remote calls. It has a port for each application context whose settings ask for one. Main loop only.
#pragma once
#include "context/ContextImports.h"
#include "platform/OutsideApi.h"
#include "server/NetworkServers.h"

[[nodiscard]] MgErr InitTCPServer();  // returns kForbiddenErr if this target has no server, or kMemErr
void TSUninit();                      // ends all connections at once

// Clients may connect before this call, but are greeted only after it.
void TSAllowIncomingConnections();
bool TSAllowsIncomingConnections();

// Switches a context's server on or off. When it is on, it listens on the port in the context's settings. If that port has changed, the
// clients remain connected; if the new port can't be opened, the server keeps the old one.
MgErr TSSetServerStatus(JQContext* context, bool on);
// Call after the port in the settings has changed: restarts the server if it runs. Returns kArgErr without a context.
CPP_API MgErr TSRestartServer(JQContext* context);
void TSShutdownServer(OrNull<JQContext*> context);  // says goodbye to its clients; null: of all contexts
// Returns true if the server listens. `text`, which may be null, gets a message that tells where it listens, or why it doesn't.
CPP_API bool TSGetServerStatusText(const JQContext* context, OrNull<PStr> text);

IRemoteCallServer* GetRemoteCallServer();
IServer* GetServerNames();  // gives services names of their own in each context
