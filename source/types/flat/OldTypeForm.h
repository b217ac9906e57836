// Type descriptors in streams of versions up to kLastOldTDVersion. Each one is a flat descriptor (FlatWalk.h), and
// the next item follows without padding. Start-up installs these functions for the streams through TDHooks.h.
#pragma once
#include "types/core/variants/JQDataReader.h"
#include "types/core/variants/JQDataWriter.h"

// Returns null after an error, which is set in the reader. Sets kCorruptErr if there is no record or if it is
// damaged; a damaged record is skipped.
TDR DoReadOldTD(JQDataReader* reader);
// Returns the number of bytes written, or 0 after an error, which is set in the writer. Sets kArgErr if the type has
// no flat form or its flat form is too long.
uint32_t DoWriteOldTD(JQDataWriter* writer, const TDR& type);
