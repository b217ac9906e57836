// Finds the files in which programs and libraries keep texts for their own error codes. They are in the
// subfolder "errors" of the standard folders.
#pragma once
#include "context/IPaths.h"
#include "platform/OutsideApi.h"

MgErr StartErrorFolders();  // call only between InitStandardFolders and DisposeStandardFolders
void StopErrorFolders();

// Replaces *folders, which may be null, by the result of ErrorFolders in diagnostics/errors/ErrorTexts.h.
// *folders is null after an error.
OUTSIDE_API extern "C" [[nodiscard]] MgErr GetErrorPaths(PathArrayHandle* folders);
