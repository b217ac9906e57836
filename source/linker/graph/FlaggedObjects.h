// Few of thousands: a watcher of each one that is loaded would cost more than all the rest.
#pragma once
#include "linker/graph/LinkObj.h"
#include <vector>

std::vector<LinkObjWatcher> WatchFlagged(LinkObjFlags anyOf);  // of all contexts
