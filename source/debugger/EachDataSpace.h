// Visits the data spaces of program units. The data spaces of clones are linked to that of their original. Call on the main
// thread.
#pragma once
#include "context/ContextIterators.h"
#include "exec/dataspace/DataSpace.h"
#include "units/Gexon.h"

// Visits those of one application, or of all applications if context is null.
template <class Visit> void ForEachDataSpace(OrNull<const JQContext*> context, const Visit& visitDataSpace)
{
    if (!context) {
        for (ContextListIter all; const JQContext* each = all.GetContext(); all.NextContext())
            ForEachDataSpace(each, visitDataSpace);
        return;
    }
    for (TestSetIterator units(context); units; ++units)
        for (DataSpace* each = (*units)->IsClone() ? nullptr : (*units)->m_execution.dataBlock; each; each = each->Header()->nextClone)
            visitDataSpace(each);
}
