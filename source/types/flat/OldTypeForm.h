// Type descriptors in streams of versions up to kLastOldTDVersion: each is a flat descriptor (FlatWalk.h), and the next
// item follows at once. The start hands these to the streams (TDHooks.h).
#pragma once
#include "types/core/variants/JQDataReader.h"
#include "types/core/variants/JQDataWriter.h"

// Null after an error, which the reader keeps. kCorruptErr: a damaged record, which has been passed over, or no record.
TDR DoReadOldTD(JQDataReader* reader);
// The bytes written, or 0 after an error, which the writer keeps. kArgErr: the type has no flat form, or one that is too long.
uint32_t DoWriteOldTD(JQDataWriter* writer, const TDR& type);
