// A unit whose references don't fit what they lead to is marked, and can't run. While its references are being loaded nothing is
// said: they count when all are there. Main thread.
#pragma once
#include "components/Forward.h"
#include "core/Types.h"
#include "linker/graph/KindNames.h"

void MarkBadKQRefs(Gexon* unit, OrNull<LinkObj*> object, KindCode refType);  // by those of the object that are of this type
void MarkBadRefs(Gexon* unit);                                       // by all that count, also those of its data space
void RecheckKQBaseRefs(Gexon* unit, bool quiet);                     // later, when a reference was bound: it may be good again
