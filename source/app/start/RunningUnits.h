// Which program units still run when the engine is asked to end, and which of their clumps wait: who pressed Ctrl-C may wonder why his
// program hangs.
#pragma once

void TellWhichUnitsRun();  // main thread
