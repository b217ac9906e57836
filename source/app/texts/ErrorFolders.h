// Where programs and libraries keep the texts of their own error codes: in "errors" below the standard folders.
#pragma once
#include "context/IPaths.h"
#include "platform/OutsideApi.h"

MgErr StartErrorFolders();  // only while the standard folders are up
void StopErrorFolders();

// Replaces *folders, which may be null, by ErrorFolders of diagnostics/errors/ErrorTexts.h. After an error it is null.
OUTSIDE_API extern "C" [[nodiscard]] MgErr GetErrorPaths(PathArrayHandle* folders);
