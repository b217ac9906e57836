// Marks units whose references don't fit their targets; such a unit can't run. While a unit's references are being
// loaded, none of these functions does anything: the references are checked when all are there. Main thread.
#pragma once
#include "components/Forward.h"
#include "core/Types.h"
#include "linker/graph/KindNames.h"

// Marks the unit if one of the object's references of this type is bad.
void MarkBadKQRefs(Gexon* unit, OrNull<LinkObj*> object, KindCode refType);
// Marks the unit if any reference that counts is bad, including those of its data space.
void MarkBadRefs(Gexon* unit);
// Checks the marks again after a reference was bound: the unit may be good now.
void RecheckKQBaseRefs(Gexon* unit, bool quiet);
