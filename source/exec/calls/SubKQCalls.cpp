/*
 * Defines the table of call functions, with every entry null.
 */
#include "exec/calls/SubKQCalls.h"

const SubKQCallProcs gSubKQCallProcs[kCallOther] = {};
