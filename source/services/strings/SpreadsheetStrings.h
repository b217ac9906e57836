// Converts arrays to the text of a table, and back.
//
// Cells are separated by a delimiter, by default a tab, and rows end with a line feed. Arrays of more than two dimensions
// are written as pages: a line with the indices of the first cell, as in [1, 0, 0], then the rows, then an empty line. The
// format (FormatLanguage.h) applies to each cell.
#pragma once
#include "types/core/DSTM.h"
#include "text/strings/LString.h"

MgErr ArrayToTable(OrNull<UHandle> array, const DSTM* typeMap, int32_t arrayTypeIndex, int32_t formatLength, const uint8_t* formatOrDefault,
                   LStrHandle* result, int32_t delimiterLength, const uint8_t* delimiterOrDefault);

// Lines may also end with CR or CR LF. The longest row determines the number of columns; cells that are missing or hold no
// value become zero or empty. With delimiterIsArray, delimiterOrArray is an LStrArrayHandle of several delimiters, of which
// the longest match counts; else it points to the bytes of one.
MgErr TableToArray(int32_t length, const uint8_t* text, int32_t formatLength, const uint8_t* formatOrDefault, const DSTM* typeMap, int32_t arrayTypeIndex,
                   UHandle* array, int32_t delimiterLength, OrNull<const void*> delimiterOrArray, Bool32 delimiterIsArray);
