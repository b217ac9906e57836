// Reports which program unit was running when the engine crashed. Units are machine code, so a unit that
// writes to a wrong address ends the process.
#pragma once

void DescribeCrash();
