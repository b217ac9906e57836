// The data spaces of one unit: the first is its own, those of its clones are chained behind it.
#pragma once
#include "exec/dataspace/DataSpace.h"

// The one of which that is true; null: none.
template <class Predicate> const DataSpace* FindDataSpace(OrNull<const DataSpace*> first, Predicate testDataSpace)
{
    while (first && !testDataSpace(first))
        first = first->Header()->nextClone;
    return first;
}
// Any pointer may be asked about.
inline bool IsInChain(const DataSpace* dataSpace, OrNull<const DataSpace*> first)
{
    return FindDataSpace(first, [=](const DataSpace* each) { return each == dataSpace; });
}
