// Posted closings and purges of units that haven't been done yet.
#pragma once
#include "components/Forward.h"

// Drops the posted closings of a unit and releases their holds. Returns whether there were any. For callers that close the unit right
// away. Main thread.
bool ForgetClosings(Gexon* unit);
