// Type descriptors in streams of versions up to kLastOldTDVersion: each is a flat descriptor (FlatWalk.h), and the next
// item follows at once. The start hands these to the streams (TDHooks.h).
#pragma once
#include "types/core/variants/JQDataReader.h"

// Null after an error, which the reader keeps. kCorruptErr: a damaged record, which has been passed over, or no record.
TDR DoReadOldTD(JQDataReader* reader);
