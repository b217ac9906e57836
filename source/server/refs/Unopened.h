#pragma once

class Gexon;

// Closes a unit for which opening a reference was refused, unless something else uses it: it may
// have been loaded only for that reference. Main thread.
void CloseUnopened(Gexon* unit);
