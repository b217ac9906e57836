#pragma once

class Gexon;

// Soon, unless somebody has it: whoever wanted to open the unit was refused, and it may have been loaded only for him. Main thread.
void CloseUnopened(Gexon* unit);
