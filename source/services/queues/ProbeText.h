// What a probe shows of the refnum of a queue or a notifier: its name, or what is wrong with it, and its number.
#pragma once
#include "types/core/descriptors/TDR.h"

MgErr CopyDSMechToStringForProbe(const TDR& type, const JQContext* context, const void* refnum, void* string);
