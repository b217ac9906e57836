// For tests in which something happens while a unit gets ready to run.
#pragma once
#include "exec/dataspace/DataSpace.h"
#include "units/Gexon.h"

// Returns whether the unit's code that prepares a run has begun. If it is stopped before, it never begins.
inline bool HasBegunToPrepare(const Gexon* unit)
{
    const DSHeader* const header = unit->m_execution.dataBlock->Header();
    return header->entry.caller == &header->invariantElement;
}
