// Writes type descriptors in their flat form (FlatWalk.h), as external code, peers and older data hold them.
#pragma once
#include "types/core/descriptors/TDR.h"
#include "types/core/variants/DataVersion.h"

// version is the reader's: some refnums and tags said less in older ones.
namespace TDIterReadWrite {
// The bytes that the record takes. 0: a null descriptor, or one that has no flat form. A record of more than
// kMaxFlatSize bytes cannot be written.
uint32_t FlatTDSize(const TDR& td, uint32_t version = gJQAPIVersion);
// A new block, which DSDisposePtr releases; null when there is nothing to write or no memory.
int16_t* FlattenTD(const TDR& td, uint32_t version = gJQAPIVersion);
// Into a buffer of FlatTDSize bytes. False, and only part of the record may be there: as above.
bool FlattenTDInto(OrNull<void*> buffer, const TDR& td, uint32_t version = gJQAPIVersion);  // buffer: FlatTDSize bytes
}  // namespace TDIterReadWrite
