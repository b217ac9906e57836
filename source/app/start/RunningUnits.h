// Lists the program units that are still running when the engine is asked to end, and which of their clumps work or
// wait. This helps a user who pressed Ctrl-C and wonders why the program hangs.
#pragma once

void TellWhichUnitsRun();  // call on the main thread, after all programs were stopped
