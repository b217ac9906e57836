#pragma once
#include "core/Types.h"

// What a person has to know. The development host shows it, if there is one; during the start there is none, so it stands on the
// console and in the log, too.
void AlertUser(ConstPStr text);
