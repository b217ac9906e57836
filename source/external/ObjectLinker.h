// Links a relocatable object for this processor in memory, against everything that is loaded.
#pragma once
#include "external/CodeResource.h"

// On success the header tells where data and text lie. kCodeLinkErr, kMemErr: nothing is left.
[[nodiscard]] MgErr PrepElfResource(const void* object, uint32_t size, EXT_CODE_HEADER** header);

// The entry that a header of this version has.
// From header format 4 on, a code resource's entry is a table of routines; before, it is the one routine JQSBMain.
inline const char* EntrySymbol(int32_t headerFormat) { return headerFormat > 3 ? "gJQExtCodeDispatchTable" : "JQSBMain"; }
