// The server of references, as the folders below see it, and its start.
#pragma once
#include "components/IAppServerExec.h"
#include "core/ServiceRegistry.h"

IAppServerExec* GetAppServerExecInterface();

// "AppServer": the refnums, their locks, and the procedures that programs post. From its start on contexts have an application
// object; those that are there already get none.
IServiceObject* GetAppServerService();

void HandleDestroyKQRef(const uint32_t args[8]);  // the unit's reference; the others aren't read
