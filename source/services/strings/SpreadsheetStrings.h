// Arrays as the text of a table, and back.
//
// Cells are separated by a delimiter, a tab if there is none, and rows end with a line feed. Of more than two dimensions there are pages:
// a line with the indices of the first cell, as in [1, 0, 0], then the rows, then an empty line. The format (FormatLanguage.h) is that of
// each cell.
#pragma once
#include "types/core/DSTM.h"
#include "text/strings/LString.h"

MgErr ArrayToTable(OrNull<UHandle> array, const DSTM* typeMap, int32_t arrayTypeIndex, int32_t formatLength, const uint8_t* formatOrDefault,
                   LStrHandle* result, int32_t delimiterLength, const uint8_t* delimiterOrDefault);

// Lines may also end with CR or CR LF. The longest row says how many columns there are; cells that are missing or hold no value are zero or
// empty. With delimiterIsArray the delimiter is an LStrArrayHandle, and the longest that fits counts.
MgErr TableToArray(int32_t length, const uint8_t* text, int32_t formatLength, const uint8_t* formatOrDefault, const DSTM* typeMap, int32_t arrayTypeIndex,
                   UHandle* array, int32_t delimiterLength, OrNull<const void*> delimiterOrArray, Bool32 delimiterIsArray);  // delimiterOrArray: bytes, or an LStrArrayHandle
