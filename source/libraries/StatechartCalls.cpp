/*
 * Defines the listed functions as stubs that ignore their arguments and return
 * kNotInThisSystemErr.
 */
#include "libraries/StatechartCalls.h"

#define STATECHART_CALL(name) \
    MgErr name(...) { return kNotInThisSystemErr; }
STATECHART_CALLS(STATECHART_CALL)
