// The server of references: its start, and its interface for lower layers.
#pragma once
#include "components/IAppServerExec.h"
#include "core/ServiceRegistry.h"

IAppServerExec* GetAppServerExecInterface();

// Returns the service "AppServer". It has the refnums, their locks, and the procedures that
// programs post. Contexts that are created after its start have an application object; earlier ones
// get none.
IServiceObject* GetAppServerService();

void HandleDestroyKQRef(const uint32_t args[8]);  // args[0]: the unit's reference; the others aren't read
