/*
 * Uses Clones as the TARGET for AdjustByRef.h when Get_target() is nonzero, otherwise Plain.
 */
#include "unitfile/References.h"
#include "adjustsown.h"
#define TARGET (Get_target() ? Clones : Plain)
#include "AdjustByRef.h"
