// The data spaces of one unit form a chain: first the unit's own, then those of its clones.
#pragma once
#include "exec/dataspace/DataSpace.h"

// Returns the first data space for which testDataSpace returns true, or null if there is none.
template <class Predicate> const DataSpace* FindDataSpace(OrNull<const DataSpace*> first, Predicate testDataSpace)
{
    while (first && !testDataSpace(first))
        first = first->Header()->nextClone;
    return first;
}
// Accepts any pointer as dataSpace, even to a data space that no longer exists.
inline bool IsInChain(const DataSpace* dataSpace, OrNull<const DataSpace*> first)
{
    return FindDataSpace(first, [=](const DataSpace* each) { return each == dataSpace; });
}
