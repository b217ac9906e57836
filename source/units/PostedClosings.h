// Closings and purges of units that were posted, and wait for their turn.
#pragma once
#include "components/Forward.h"

// For who does at once all that they would. Each holds the unit until its turn. Main thread.
void ForgetClosings(Gexon* unit);
