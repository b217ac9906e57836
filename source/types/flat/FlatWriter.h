// Writes type descriptors in their flat form (FlatWalk.h), which external code, peers and older data use.
#pragma once
#include "types/core/descriptors/TDR.h"
#include "types/core/variants/DataVersion.h"

// `version` is the version of the reader. For old versions, some refnums and tags are written with fewer details.
namespace TDIterReadWrite {
// Returns the size of the record in bytes. Returns 0 if the descriptor is null, has no flat form or would take more
// than kMaxFlatSize bytes.
uint32_t FlatTDSize(const TDR& td, uint32_t version = gJQAPIVersion);
// Returns a new block, which the caller releases with DSDisposePtr. Returns null if there is nothing to write or no
// memory.
int16_t* FlattenTD(const TDR& td, uint32_t version = gJQAPIVersion);
// `buffer` must have FlatTDSize bytes. Returns false if the descriptor can't be written; the buffer may then contain
// part of the record.
bool FlattenTDInto(OrNull<void*> buffer, const TDR& td, uint32_t version = gJQAPIVersion);
}  // namespace TDIterReadWrite
