// Starts and stops what data feeds need. A failure costs the feeds, not the engine.
#pragma once
#include "core/ServiceRegistry.h"

IServiceObject* GetFeedlinkService();
