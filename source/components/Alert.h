#pragma once
#include "core/Types.h"

// Shows a message that a person has to read. The development host displays it, if one is connected. During the
// start none is, so the message also goes to the console and the log.
void AlertUser(ConstPStr text);
