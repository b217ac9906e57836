// Decides which units clients may show. Main loop only.
#pragma once
#include "components/Forward.h"
#include <cstdint>

// Checks the web server's list of units, whose patterns match names and files.
bool KQAccessAllowed(const LinkIdentity& unit);
uint32_t KQAccessLevel(const Gexon* unit);  // seconds for which a client may keep control; 0: no entry matches

bool CanPublishKQPanel(const LinkIdentity& unit);  // false while there is no web server
