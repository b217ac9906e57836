// Purges and closes whole test sets: those of one context, or with null of all. Main thread.
#pragma once
#include "context/ContextImports.h"

// The units that nobody holds.
void PurgeTestSet_DEPRECATED(OrNull<JQContext*> context);
void PostPurgeTSEvt();  // the same for all, soon. Any thread

// Every unit, whoever holds it. kArgErr: the linker refused, and they stay.
MgErr CleanUpTestSet(Bool32 quitting, Bool32 direct, OrNull<JQContext*> context, bool shutDownServer);

// The component behind IKQStuff.
IKQStuff* GetKQStuffInterface();
