// Type maps out of units' files, and what identifies one.
#pragma once
#include "core/digests/Digest.h"
#include "platform/OutsideApi.h"
#include "types/core/DSTM.h"

struct JQDataOptions;

constexpr QuadChar kTypeMapResource = MakeQuadChar("TM80");

// Fills a new map from a unit's file, whose version and types the options have. *headerRepairedInOut becomes 1 when the file
// has a data-space header of another size, which no code in it can know: then its code must not be read.
// kFailureErr: a map without memory, or a file too old; kCorruptErr: no header, or a damaged list. After an error the
// map is of no use.
[[nodiscard]] MgErr LoadDSTMFromResource(DSTM* map, int32_t resFile, int32_t resId, const JQDataOptions& options, Bool32* headerRepairedInOut);  // map: a new one

// What identifies a map: equal types and flags give equal digests. Without typedefs, labels don't count either. After an
// error, which is returned, the digest is clear and stands for no map.
OUTSIDE_API [[nodiscard]] MgErr ComputeDSTMDigest(MD5Digest* digest, const DSTM& map, bool withoutTypedefs);
