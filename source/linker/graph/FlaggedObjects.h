// Finds the few link objects with certain flags. Making watchers for all of the thousands of loaded objects would be
// too slow.
#pragma once
#include "linker/graph/LinkObj.h"
#include <vector>

std::vector<LinkObjWatcher> WatchFlagged(LinkObjFlags anyOf);  // in all contexts
