// Which program unit was running when the engine crashed: units are machine code, and one that writes where it may not ends the
// process.
#pragma once

void DescribeCrash();
