/*
 * Hands the result of Get_target() straight to AdjustByRef.h as its TARGET.
 */
#include "unitfile/References.h"
#include "adjustsref.h"
#define TARGET Get_target()
#include "AdjustByRef.h"
