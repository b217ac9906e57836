// Brings up the contexts that are always there, and takes all down again.
#pragma once
#include "context/JQSystem.h"
#include "core/ServiceRegistry.h"

constexpr int32_t kDefaultServerPort = 3363;

// Init makes the default system, this machine's node with its target, the main context, three private contexts and those
// that the setting AutoLaunchApps names; after an error nothing of them is left. Uninit ends every context, also those
// that somebody forgot, which it reports.
IServiceObject* GetContextService();

inline constinit JQSystem* gFPJQSystem = nullptr;  // of remote front panels
