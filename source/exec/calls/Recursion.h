/* Tells whether a unit that is about to be called by reference is already one of the callers, and would wait for itself. Program code in C
   includes this file, too. */
#pragma once
#include "exec/dataspace/DSHeader.h"

/* Returns null for a run that has no caller. Then an element of the unit itself begins the run, or prepares it. */
static inline const struct DSHeader* CallerOf(const struct DSHeader* dataSpace)
{
    const struct QElement* const caller = dataSpace->entry.caller;
    return caller && caller->dataSpace != dataSpace ? caller->dataSpace : 0;
}

/* A reentrant unit may call another instance of itself. */
static inline int WouldRecurse(const struct DSHeader* caller, const struct DSHeader* callee)
{
    for (const struct DSHeader* each = caller; each; each = CallerOf(each)) {
        if (!CallerOf(each))
            return each->entry.caller && each == callee;
        if (each->unit == callee->unit)
            return each != caller || each == callee;
    }
    return 0;
}
