// Purges and closes all units of a context, or of all contexts if the context is null. Main thread.
#pragma once
#include "context/ContextImports.h"

// Purges the units that have no holds.
void PurgeTestSet_DEPRECATED(OrNull<JQContext*> context);
void PostPurgeTSEvt();  // posts a purge of all contexts; any thread

// Closes all units, even those with holds. Returns kArgErr if the linker refused; the units remain then.
MgErr CleanUpTestSet(Bool32 quitting, Bool32 direct, OrNull<JQContext*> context, bool shutDownServer);

IKQStuff* GetKQStuffInterface();
