// Loads the texts of error codes that the development host sends, because it has the error-code files of the programs that it builds.
#pragma once
#include "core/Types.h"

// Takes a flattened array of clusters, each with a code and its text. Returns kArgErr, and reports it, for null. After
// kFlattenedDataErr nothing has changed.
[[nodiscard]] MgErr LoadErrorCodesFromData(LStrHandle flatErrorTexts);
