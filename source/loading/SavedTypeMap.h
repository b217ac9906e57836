// Type maps from outside: out of a unit's file, for a call, and what identifies one.
#pragma once
#include "core/Types.h"
#include "types/core/DSTM.h"

class TDRCluster;
class TDRFunction;
struct JQDataOptions;

constexpr QuadChar kTypeMapResource = MakeQuadChar("TM80");

// Fills a new map from a unit's file, whose version and types the options have. *headerRepaired becomes 1 when the file
// has a data-space header of another size, which no code in it can know: then its code must not be read.
// kFailureErr: a map without memory, or a file too old; kCorruptErr: no header, or a damaged list. After an error the
// map is of no use.
[[nodiscard]] MgErr LoadDSTMFromResource(DSTM* map, int32_t resFile, int32_t resID, const JQDataOptions& options, int32_t* headerRepaired);

// The map for a call of a unit with that connector pane: header, table of parameters, parameters. Null: the parameters
// cannot be put together. Throws std::bad_alloc, and an MgErr that AddEntry gave.
DSTM* CreateCallDSTM(const TDRFunction& connectorPane);

const TDR& GetRepeatedBlockDSHeaderTD();  // the 516 bytes at the start of every data space
TDRCluster MakeParamTableClusterTD(uint32_t parameters);
