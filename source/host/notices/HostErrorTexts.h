// The development host has the error-code files of what it builds, and sends their texts to the target.
#pragma once
#include "core/Types.h"

// Flattened, an array of clusters of a code and its text. kArgErr, reported: null. kFlattenedDataErr: nothing changes.
[[nodiscard]] MgErr LoadErrorCodesFromData(LStrHandle flatErrorTexts);
