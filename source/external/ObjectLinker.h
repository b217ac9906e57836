// Links a relocatable object for this processor in memory. Its symbols are resolved from all code that is
// loaded.
#pragma once
#include "external/CodeResource.h"

// On success *header holds the addresses of data and text. After kCodeLinkErr or kMemErr nothing remains
// allocated.
[[nodiscard]] MgErr PrepElfResource(const void* object, uint32_t size, EXT_CODE_HEADER** header);

// Returns the name of a code resource's entry symbol. From header format 4 on, the entry is a table of
// routines. Before, it is the single routine JQSBMain.
inline const char* EntrySymbol(int32_t headerFormat) { return headerFormat > 3 ? "gJQExtCodeDispatchTable" : "JQSBMain"; }
