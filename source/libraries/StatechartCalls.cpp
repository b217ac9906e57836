#include "libraries/StatechartCalls.h"

#define STATECHART_CALL(name) \
    MgErr name(...) { return kNoStatechartEditorErr; }
STATECHART_CALLS(STATECHART_CALL)
