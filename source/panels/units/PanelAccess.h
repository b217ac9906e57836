// Which units clients may show. Main loop.
#pragma once
#include "components/Forward.h"
#include "files/paths/PathRef.h"

// By the web server's list of units, in which a unit goes by its name and its file. The path may be null.
bool KQAccessAllowed(std::string_view name, ConstPath path);
uint32_t KQAccessLevel(std::string_view name, ConstPath path);  // the seconds for which somebody may keep control; 0: no entry fits

bool CanPublishKQPanel(const Gexon* unit);  // false for probes, and while there is no web server
