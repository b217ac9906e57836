// Which units clients may show. Main loop.
#pragma once
#include "components/Forward.h"
#include <cstdint>

// By the web server's list of units, in which a unit goes by its name and its file.
bool KQAccessAllowed(const LinkIdentity& unit);
uint32_t KQAccessLevel(const Gexon* unit);  // the seconds for which somebody may keep control; 0: no entry fits

bool CanPublishKQPanel(const LinkIdentity& unit);  // false while there is no web server
