// Starts and stops everything that data feeds need. If that fails, the engine runs without feeds.
#pragma once
#include "core/ServiceRegistry.h"

IServiceObject* GetFeedlinkService();
