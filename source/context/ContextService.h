// Starts the contexts that always exist, and closes all contexts at the end.
#pragma once
#include "context/JQSystem.h"
#include "core/ServiceRegistry.h"

constexpr int32_t kDefaultServerPort = 3363;

// Init makes the default system, this machine's node with its target, the main context, three private contexts,
// and the contexts listed in the setting AutoLaunchApps. After an error none of them remains. Uninit closes all
// contexts, and reports those that should have been closed before.
IServiceObject* GetContextService();

inline constinit JQSystem* gFPJQSystem = nullptr;  // for remote front panels
