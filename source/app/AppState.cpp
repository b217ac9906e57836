/*
 * Gets the application state from the service registry, and holds the flag for quitting and the
 * state shared by running units.
 */
#include "app/AppState.h"
#include "core/ServiceRegistry.h"
#include <utility>

AppState* GetAppState() { return GetModularizationInterface<AppState>(); }

static constinit int32_t gAppExiting = 0;
constinit JQInternals gJQInternals{};

// Returns the old value, so a caller can put it back.
int32_t SetAppExiting(bool exiting) { return std::exchange(gAppExiting, exiting); }
int32_t IsAppExiting() { return gAppExiting; }
