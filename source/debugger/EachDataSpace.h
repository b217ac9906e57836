// A walk over the data spaces of program units. Those of clones lie behind their original's. Main thread.
#pragma once
#include "context/ContextIterators.h"
#include "exec/dataspace/DataSpace.h"
#include "units/Gexon.h"

// Of the units of one application; null: of all applications.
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
