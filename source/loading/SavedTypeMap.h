// Reads type maps from units' files, and computes their digests.
#pragma once
#include "core/digests/Digest.h"
#include "platform/OutsideApi.h"
#include "types/core/DSTM.h"

struct JQDataOptions;

constexpr QuadChar kTypeMapResource = MakeQuadChar("TM80");

// Fills a new map from a unit's file; `options` has the file's version and types. *headerRepairedInOut is set to 1 if
// the file has a data-space header of another size: its code was compiled for that header and must not be read. Returns
// kFailureErr if the map has no memory or the file is too old, and kCorruptErr if the header is missing or the list
// damaged. After an error the map can't be used.
[[nodiscard]] MgErr LoadDSTMFromResource(DSTM* map, int32_t resFile, int32_t resId, const JQDataOptions& options, Bool32* headerRepairedInOut);

// Computes a digest that identifies a map: maps with equal types and flags have equal digests. withoutTypedefs also
// ignores labels. After an error the digest is clear and stands for no map.
CPP_API [[nodiscard]] MgErr ComputeDSTMDigest(MD5Digest* digest, const DSTM& map, bool withoutTypedefs);
