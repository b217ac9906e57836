// Tells all who show a unit's panel that the unit has written a value. Development hosts and debuggers follow its changes as methods;
// while panel clients show it, too, everybody gets messages. Never both: chart points would arrive twice.
#pragma once
#include "core/MgErr.h"

[[nodiscard]] MgErr StartMirrorNotices();
void StopMirrorNotices();
